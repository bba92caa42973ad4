// A mapping that drives a value: an integer in the range that its class defines. The user can narrow or invert this
// range, and shape the response from input to output with a graph.
//
// The engine finds the target by destination, status, slot and index.
#pragma once

#include <atomic>

#include "corvina/Source/Mappings/MappingEvents.h"
#include "corvina/Source/Mappings/WsMapping.h"
#include "corvina/Source/Mixer/Models/TransformGraph.h"

class WsParameterMapping : public WsMapping {
    Q_GADGET
    Q_PROPERTY(int rangeLow READ rangeLow WRITE setRangeLow)
    Q_PROPERTY(int rangeHigh READ rangeHigh WRITE setRangeHigh)
    Q_PROPERTY(bool rangeIsFlipped READ rangeIsFlipped WRITE setRangeIsFlipped)
    Q_PROPERTY(bool momentaryType READ momentaryType WRITE setMomentaryType)
    Q_PROPERTY(int relationType READ relationType WRITE setRelationType)
    Q_PROPERTY(QString graphPresetPath READ graphPresetPath WRITE setGraphPresetPath)
    Q_PROPERTY(QString name READ name)
    Q_PROPERTY(QString targetName READ targetName)
    Q_PROPERTY(QString channelStripName READ channelStripName)
public:
    void init() override;
    std::shared_ptr<WsParameterMapping> parameterMapping() override { return self(this); }
    const QMetaObject& keys() const override { return staticMetaObject; }

    // The target: the engine's number of the channel or -1; a status as in CEv; the plug-in's slot, or -1 for the
    // channel strip; and index().
    virtual int32_t destination() const { return -1; }
    virtual int32_t midiStatus() const = 0;
    virtual int32_t slot() const { return -1; }

    // If the target is a MIDI message, that message with its last value. Otherwise empty, and the setter has no effect.
    virtual std::optional<WsController> controller() const { return {}; }
    virtual void setController(const std::optional<WsController>& /*controller*/) {}

    // The target's value and its limits.
    virtual int32_t longValue() const { return 0; }
    virtual int32_t defaultLongValue() const { return longValue(); }
    virtual int32_t minLongValue() const { return 0; }
    virtual int32_t maxLongValue() const { return 0; }
    // The value that is restored with the patch. Only mappings to channels store one. currentValueToSave() leaves out
    // what a pedal has changed only temporarily.
    virtual int32_t currentValueToSave() const { return longValue(); }
    virtual void setSavedValue(int32_t /*value*/) {}
    virtual bool hasSavedValue() const { return false; }
    virtual int32_t savedValue() const { return -1; }

    // The user's range, limited to that of the target. Unset bounds default to the target's; -1 unsets a bound. Setting
    // one bound beyond the other moves both.
    virtual int32_t rangeLow() const;
    virtual int32_t rangeHigh() const;
    void setRangeLow(int32_t low);
    void setRangeHigh(int32_t high);
    // As they were set, even beyond what the target allows now; -1 if unset.
    int32_t storedRangeLow() const { return m_rangeLow; }
    int32_t storedRangeHigh() const { return m_rangeHigh; }
    bool isRangeLowSet() const { return m_rangeLow != unset; }
    bool isRangeHighSet() const { return m_rangeHigh != unset; }
    bool rangeIsFlipped() const { return m_rangeIsFlipped; }
    void setRangeIsFlipped(bool isFlipped);

    // The value as a fraction of the user's range.
    virtual float floatValue() const;
    virtual bool boolValue() const;
    // The input from 0 to 1 that yields the current value.
    float inverseFloatValue() const;

    // The response from input to output, both from 0 to 1; empty for none. While the mapping is flipped this is the
    // default graph of its class; its own graph is kept for when it is flipped back.
    TransformGraph scalingGraph() const;
    TransformGraph storedGraph() const;  // its own, whether flipped or not
    void setScalingGraph(const TransformGraph& graph);
    virtual TransformGraph defaultGraph() const { return {}; }
    // The preset file that the graph was loaded from.
    QString graphPresetPath() const;
    void setGraphPresetPath(const QString& path);

    // While set, the screen control lights up for a moment.
    bool momentaryFeedback() const { return m_momentaryFeedback; }
    void setMomentaryFeedback(bool isDue) { m_momentaryFeedback = isDue; }
    // True if a button or note holds the value only while it is pressed.
    virtual bool momentaryType() const { return m_momentaryType; }
    void setMomentaryType(bool isMomentary);
    // True if the program chose the mapping when the control was assigned.
    bool wasAutoset() const { return m_wasAutoset; }
    void setWasAutoset(bool wasAutoset) { m_wasAutoset = wasAutoset; }
    // True if the program made the graph, with which the target follows the first one of its screen control.
    bool graphFollowsFirstTarget() const { return m_graphFollowsFirstTarget; }
    void setGraphFollowsFirstTarget(bool follows) { m_graphFollowsFirstTarget = follows; }
    // Stored for the inspector that edits the graph: relative graphs in a row are undone in one step.
    bool graphIsRelative() const { return m_graphIsRelative; }
    void setGraphIsRelative(bool isRelative) { m_graphIsRelative = isRelative; }
    int32_t relationType() const { return m_relationType; }
    void setRelationType(int32_t type);

    virtual bool usePopupRange() const { return maxLongValue() - minLongValue() < 12; }
    virtual bool supportsMappingRelation() const { return rangeHigh() - rangeLow() > 0; }
    virtual bool isBinary() const { return rangeHigh() - rangeLow() == 1; }
    // Values of ControlFlag.
    virtual uint32_t controlFlags() const { return 0; }
    virtual bool readOnly() const { return false; }
    virtual bool filterMapping() const { return false; }
    virtual bool wantsFastUpdate() const { return false; }
    virtual bool needsMomentaryFeedback() const { return false; }
    virtual bool isMIDIMapping() const { return false; }
    virtual bool isNoteMapping() const { return false; }

    // For actions. The engine calls these instead of sending a value, on the process thread or that of the screen
    // control: activateMappingWithInfo() with one of the MappingEvent names; shouldSetInputValue() tells whether the
    // input controller follows the hardware; and the third runs the action, without a controller if the screen has
    // triggered it. `value` runs from 0 to 0x7F000000, which stands for maxLongValue(); a script gets the value itself.
    virtual void activateMappingWithInfo(const QString& /*event*/, const MappingEventInfo& /*info*/) {}
    virtual bool shouldSetInputValue() const { return true; }
    virtual void executeActionFromControllerWithValue(const std::optional<WsController>& /*from*/, int32_t /*value*/) {}
    // Main thread: see WsCorvinaEngine::setupActionParameterMapping().
    virtual void setupObject() {}
    // For preset numbers.
    virtual void loadPlugInSettingFromControllerWithIndex(
        const std::optional<WsController>& /*from*/, int32_t /*index*/)
    {
    }

    std::optional<WsController> generateController() const override;

    // Texts for the user.
    virtual QString stringForLongValue(int32_t value) const;
    virtual QString editingStringForLongValue(int32_t value) const { return stringForLongValue(value); }
    virtual QString stringValue() const;
    // Whether the user can type a value. longValueForString() returns nullopt for a text that is not a value.
    virtual bool canConvertStringValue() const { return false; }
    virtual std::optional<int32_t> longValueForString(const QString& string) const;
    virtual QString targetName() const;
    virtual QString name() const;
    // Shown instead of the name if the target no longer exists.
    virtual QString missingName() const;
    virtual QString channelStripName() const { return name(); }
    QString description() const override;
    QString accessibilityDescription() const;

    // Mappings of the same class are equal if their targets are.
    bool isEqual(const Object& other) const override;
    size_t hash() const override { return static_cast<size_t>(index()); }

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

    // ---- Offered: Corvina does not call these ----

    // The bounds of the user's range as fractions of the target's.
    float floatRangeLow() const;
    float floatRangeHigh() const;

protected:
    WsParameterMapping() = default;
    // Copies how the target is driven, but not what is stored for the inspector.
    WsParameterMapping(const WsParameterMapping& other);

private:
    static constexpr int32_t unset = -1;

    float positionInTarget(int32_t bound) const;

    std::atomic<int32_t> m_rangeLow = unset;
    std::atomic<int32_t> m_rangeHigh = unset;
    std::atomic<bool> m_rangeIsFlipped = false;
    std::atomic<bool> m_momentaryFeedback = false;
    std::atomic<bool> m_momentaryType = false;
    std::atomic<bool> m_wasAutoset = false;
    std::atomic<bool> m_graphFollowsFirstTarget = false;
    std::atomic<bool> m_graphIsRelative = false;
    std::atomic<int32_t> m_relationType = 0;
    TransformGraph m_scalingGraph;  // guarded by m_valueLock
    QString m_graphPresetPath;
};
