// The groups of a stage: each is a background plate with the screen controls that stand on it. A plate has exactly one
// group, and a control belongs to one at most. The stage's regroupBackgroundObjects() updates them after changes of the
// layout.
//
// Changed only on the main thread; reading is thread-safe, but not real-time safe, and returns copies.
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

    // All background plates.
    Controls backgroundObjectsSet() const;
    // Whether the control stands on a plate.
    bool containsPlugin(const WsPluginFactory& control) const;
    // The group and the plate of a control. A plate counts as its own plate. nullopt or null if there is none.
    Group groupForPlugin(const WsPluginFactory& control) const;
    Control backgroundObjectForPlugin(const WsPluginFactory& control) const;
    // The controls on a plate.
    Controls pluginSetForBackgroundPlugin(const WsPluginFactory& plate) const;

    // The area that a plate needs for a control, with a margin of one block; and for several controls, within their
    // shelf.
    static QRectF backgroundRectForPlugin(const WsPluginFactory& control);
    static QRectF rectContainingPlugins(const Controls& controls);

    // A plate that already has a group keeps it, and the controls are added.
    void addNewGroupWithBackgroundPlugin(const Controls& controls, const Control& plate);
    void removePluginGroup(const WsPluginGroup& group);
    // Removes the control from any other plate.
    void addPluginToBackground(const Control& control, const WsPluginFactory& plate);
    void removePluginFromBackground(const WsPluginFactory& control);

    // Creates a plate under the controls, and removes their former groups. Returns nullopt if some of them sit on
    // shelves and some do not.
    Group createNewGroupWithPluginSet(const Controls& controls);
    Group createMergeSetWithPluginSet(const Controls& controls);
    Group addNewGroupWithSet(const Controls& controls);
    // Removes the groups of these controls and plates. The caller must tear down the plates.
    void removeGroup(const Controls& controls);

    // Archives contain only the plates. Which controls stand on them follows from the places of the controls.
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

    // ---- Offered: Corvina does not call these ----

    void addPluginGroup(const WsPluginGroup& group);

private:
    // Call it with the lock held, which the result needs, too.
    const WsPluginGroup* find(const WsPluginFactory& control) const;

    mutable std::recursive_mutex m_lock;  // no other lock is taken while it is held
    std::vector<WsPluginGroup> m_pluginGroups;
};
