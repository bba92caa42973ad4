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
    // Contains each control once, and no background plates.
    const Controls& pluginSet() const { return m_pluginSet; }
    auto begin() const { return m_pluginSet.begin(); }
    auto end() const { return m_pluginSet.end(); }

    void addObject(const Control& control);
    void removeObject(const WsPluginFactory& control);
    bool containsObject(const WsPluginFactory& control) const;

    // ---- Offered: Corvina does not call these ----

    // Convert controls to their identities and back. Back: the first view item with each identity; identities that no
    // view item has are left out.
    static KeySet encodedSetWithSet(const Controls& controls);
    static Controls decodeSetWithSetViewItems(const KeySet& identities, const Controls& viewItems);

private:
    Control m_backgroundPlugin;
    Controls m_pluginSet;
};
