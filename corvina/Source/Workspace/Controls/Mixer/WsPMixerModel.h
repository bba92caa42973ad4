// The model of a mixer control. It stores what the label shows, which is the same on all nodes; registers undo for the
// settings that each node has; and edits the mappings of the current node.
//
// Main thread. The getters are thread-safe, but not real-time safe.
#pragma once

#include "corvina/Source/Mixer/Models/TransformGraph.h"
#include "corvina/Source/Workspace/Controls/Base/WsPAttributesModel.h"
#include "platform/base/NotificationName.h"

class WsParameterMapping;
class WsPMixerPlugin;

enum class WsLabelAlignment : int { Left = 0, Right = 1, Center = 2, Justified = 3, Natural = 4 };

class WsPMixerModel : public WsPAttributesModel {
    Q_DECLARE_TR_FUNCTIONS(WsPMixerModel)
public:
    // The label or colour that the control has on the current node has changed. The sender is the model.
    static constexpr NotificationName<> linkPropertyUpdatedNotification {
        "WsParameterMappingLinkPropertyUpdatedNotification"};
    // Undo is about to change this mapping of the control. The sender is the node.
    struct MappingSelection {
        int mappingIndex = 0;
    };
    static constexpr NotificationName<MappingSelection> selectMappingIndexForUndoNotification {
        "Node Select Mapping Index for Undo Notification"};

    // ---- The same on all nodes. The control's setters call these. --------------------------------------------------

    // The hardware label; null until one was set.
    QString objectName() const { return m_objectName; }
    void setObjectName(const QString& name);
    bool showObjectName() const { return m_showObjectName; }
    void setShowObjectName(bool shows);
    bool showPluginName() const { return m_showPluginName; }
    void setShowPluginName(bool shows);
    bool showParameterName() const { return m_showParameterName; }
    void setShowParameterName(bool shows);
    bool showParameterValue() const { return m_showParameterValue; }
    void setShowParameterValue(bool shows);
    bool showChannelStripName() const { return m_showChannelStripName; }
    void setShowChannelStripName(bool shows);
    bool combineParameterAndValue() const { return m_combineParameterAndValue; }
    void setCombineParameterAndValue(bool combines);
    bool showTextFrame() const { return m_showTextFrame; }
    void setShowTextFrame(bool shows);
    bool invertDisplay() const { return m_invertDisplay; }
    void setInvertDisplay(bool inverts);
    WsLabelAlignment textAlignment() const { return m_textAlignment; }
    void setTextAlignment(WsLabelAlignment alignment);
    // The label's height in stage units. Does not register undo. Thread-safe, but not real-time safe.
    float labelLocation() const { return m_labelLocation; }
    void setLabelLocation(float location) { m_labelLocation = location; }

    // ---- Called by the control before it makes the change, to register undo. ---------------------------------------

    void setUseCustomLabel(bool uses);
    void setCustomLabel(const QString& label);
    void setOverrideLabelColor(bool overrides);
    void setLabelColor(const QColor& color);
    void setShowInputValue(bool shows);
    void setControllerBehavior(int behavior);
    void setPatchChangeBehavior(int behavior);
    void convertPluginToType(const QString& type);
    // To be called after the custom label or the object colour has changed, when observers can read the new value.
    void postLinkPropertyUpdated();

    // ---- The control's mappings on the current node, by their slots. An empty slot changes nothing. ----------------

    void setRangeLowForMappingIndex(int32_t low, int index);
    void setRangeHighForMappingIndex(int32_t high, int index);
    void setRangeIsFlippedForMappingIndex(bool isFlipped, int index);
    // See WsParameterMapping::momentaryType().
    void setMomentaryTypeForMappingIndex(bool isMomentary, int index);
    // Several relative graphs in a row, as during a drag, are one undo step.
    void setGraphWithPresetIsRelativeGraphForMappingIndex(
        const TransformGraph& graph, const QString& presetPath, bool isRelative, int index);
    // Stored as the range: +20 is 20 to 127, -20 is 0 to 107. Actions have no offset.
    int32_t velocityOffsetForMappingIndex(int index) const;
    void setVelocityOffsetForMappingIndex(int32_t offset, int index);
    bool isNotAnActionMappingForMappingIndex(int index) const;
    // Shows the user which mapping is being undone.
    void performBothModeActionForMappingIndex(const std::shared_ptr<WsAbstractNode>& node, int index);

    void copyAttributesTo(WsPluginModel& other) const override;
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    struct MappingPlace;
    using MappingEdit = std::function<void(WsParameterMapping&)>;
    // Returns an edit that restores the mapping's present values.
    using MappingMemory = MappingEdit (*)(const WsParameterMapping&);

    template <typename Value, typename Parameter>
    void registerUndoOf(
        Value (WsPMixerPlugin::*getter)() const, void (WsPMixerPlugin::*setter)(Parameter), const QString& actionName);
    MappingPlace currentPlace(int index) const;
    // Without a memory no undo is registered.
    void editMapping(const MappingPlace& place, const MappingEdit& edit, MappingMemory memory, const QString& name);

    Guarded<QString> m_objectName;
    std::atomic<float> m_labelLocation = 0;
    std::atomic<bool> m_showObjectName = false;
    std::atomic<bool> m_showPluginName = false;
    std::atomic<bool> m_showParameterName = true;
    std::atomic<bool> m_showParameterValue = true;
    std::atomic<bool> m_showChannelStripName = false;
    std::atomic<bool> m_combineParameterAndValue = false;
    std::atomic<bool> m_showTextFrame = true;
    std::atomic<bool> m_invertDisplay = false;
    std::atomic<WsLabelAlignment> m_textAlignment = WsLabelAlignment::Center;
};
