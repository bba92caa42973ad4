// The groups of a stage: each is a background plate with the screen controls that stand on it. A plate has exactly one
// group, and a control belongs to one at most. The stage's regroupBackgroundObjects() keeps them true to the layout.
//
// Changed on the main thread; read from any but those that play. What is returned is a copy.
#pragma once

#include <QRectF>
#include <mutex>
#include <optional>

#include "corvina/Source/Workspace/Controls/Base/WsPluginGroup.h"
#include "platform/model/values/Object.h"

class WsPluginGroups : public Object {
public:
    using Control = WsPluginGroup::Control;
    using Controls = WsPluginGroup::Controls;
    using Group = std::optional<WsPluginGroup>;

    // The plates.
    Controls backgroundObjectsSet() const;
    // Whether the control stands on a plate.
    bool containsPlugin(const WsPluginFactory& control) const;
    // Of a control or of a plate, whose plate is itself; none or null without one.
    Group groupForPlugin(const WsPluginFactory& control) const;
    Control backgroundObjectForPlugin(const WsPluginFactory& control) const;
    // The controls on a plate.
    Controls pluginSetForBackgroundPlugin(const WsPluginFactory& plate) const;

    // The rectangle that a plate needs for a control, with a margin of a block; and for several, within their shelf.
    static QRectF backgroundRectForPlugin(const WsPluginFactory& control);
    static QRectF rectContainingPlugins(const Controls& controls);

    // A plate that has a group already keeps it, and gains the controls.
    void addNewGroupWithBackgroundPlugin(const Controls& controls, const Control& plate);
    void addPluginGroup(const WsPluginGroup& group);
    void removePluginGroup(const WsPluginGroup& group);
    // The control leaves any other plate.
    void addPluginToBackground(const Control& control, const WsPluginFactory& plate);
    void removePluginFromBackground(const WsPluginFactory& control);

    // Puts a new plate under the controls, and forgets the groups that they had. None when some sit on shelves and
    // some do not.
    Group createNewGroupWithPluginSet(const Controls& controls);
    Group createMergeSetWithPluginSet(const Controls& controls);
    Group addNewGroupWithSet(const Controls& controls);
    // Forgets the groups of these controls and plates. Tearing their plates down is up to the caller.
    void removeGroup(const Controls& controls);

    // Archives hold the plates only: what stands on one shows in the places of the controls.
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    mutable std::recursive_mutex m_lock;  // no other lock is taken while it is held
    std::vector<WsPluginGroup> m_pluginGroups;
};
