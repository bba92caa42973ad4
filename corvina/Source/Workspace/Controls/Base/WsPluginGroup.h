// A background plate and the screen controls that stand on it, which move and are copied together. Changed on the main
// thread, while the stage's items are locked for writing.
#pragma once

#include <memory>
#include <vector>

#include "platform/model/values/Key.h"

class WsPluginFactory;

class WsPluginGroup {
public:
    using Control = std::shared_ptr<WsPluginFactory>;
    using Controls = std::vector<Control>;

    WsPluginGroup(Control backgroundPlugin, const Controls& controls);

    const Control& backgroundPlugin() const { return m_backgroundPlugin; }
    // Each control once, and never a background object.
    const Controls& pluginSet() const { return m_pluginSet; }
    auto begin() const { return m_pluginSet.begin(); }
    auto end() const { return m_pluginSet.end(); }

    void addObject(const Control& control);
    void removeObject(const WsPluginFactory& control);
    bool containsObject(const WsPluginFactory& control) const;

    // The identities of controls, and back: for each the first of the view items that has it, if any has.
    static KeySet encodedSetWithSet(const Controls& controls);
    static Controls decodeSetWithSetViewItems(const KeySet& identities, const Controls& viewItems);

private:
    Control m_backgroundPlugin;
    Controls m_pluginSet;
};
