// A mapping that drives a value: a whole number in the range that its class gives. The user can narrow that range, turn
// it round, and bend the way from input to output.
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

    // The message that leaves, with its last value, when the target is one; else none, and none can be set.
    virtual std::optional<WsController> controller() const { return {}; }
    virtual void setController(const std::optional<WsController>& /*controller*/) {}

    // The target's value and its limits.
    virtual int32_t longValue() const { return 0; }
    virtual int32_t defaultLongValue() const { return longValue(); }
    virtual int32_t minLongValue() const { return 0; }
    virtual int32_t maxLongValue() const { return 0; }
    // The value that comes back with the patch. Only mappings whose target is a channel's keep one.
    virtual void setSavedValue(int32_t /*value*/) {}
    virtual bool hasSavedValue() const { return false; }
    virtual int32_t savedValue() const { return -1; }

    // The user's range, as far as the target allows it. A bound that is not set is the target's, and -1 takes one back.
    // Setting one bound past the other takes that along.
    virtual int32_t rangeLow() const;
    virtual int32_t rangeHigh() const;
    void setRangeLow(int32_t low);
    void setRangeHigh(int32_t high);
    bool isRangeLowSet() const { return m_rangeLow != unset; }
    bool isRangeHighSet() const { return m_rangeHigh != unset; }
    bool rangeIsFlipped() const { return m_rangeIsFlipped; }
    void setRangeIsFlipped(bool isFlipped);

    // The value from 0 to 1: in the user's range, and the bounds of that in the target's.
    virtual float floatValue() const;
    float floatRangeLow() const;
    float floatRangeHigh() const;
    virtual bool boolValue() const;
    // The input from 0 to 1 that leads to the present value.
    float inverseFloatValue() const;

    // From the input to the output, where both go from 0 to 1; a graph without points is none. A flipped mapping
    // answers its class's graph, and has its own again when it is turned back.
    TransformGraph scalingGraph() const;
    TransformGraph storedGraph() const;  // its own, flipped or not
    void setScalingGraph(const TransformGraph& graph);
    virtual TransformGraph defaultGraph() const { return {}; }
    // The preset that the graph comes from.
    QString graphPresetPath() const;
    void setGraphPresetPath(const QString& path);

    // A screen control lights up for a moment when this is set.
    bool momentaryFeedback() const { return m_momentaryFeedback; }
    void setMomentaryFeedback(bool isDue) { m_momentaryFeedback = isDue; }
    // A button or note holds the value only while it is pressed.
    virtual bool momentaryType() const { return m_momentaryType; }
    void setMomentaryType(bool isMomentary);
    // The program chose the mapping when the control was assigned.
    bool wasAutoset() const { return m_wasAutoset; }
    void setWasAutoset(bool wasAutoset) { m_wasAutoset = wasAutoset; }
    // Kept for the inspector that edits the graph.
    bool graphIsRelative() const { return m_graphIsRelative; }
    void setGraphIsRelative(bool isRelative) { m_graphIsRelative = isRelative; }
    int32_t relationType() const { return m_relationType; }
    void setRelationType(int32_t type);

    virtual bool usePopupRange() const { return maxLongValue() - minLongValue() < 12; }
    virtual bool supportsMappingRelation() const { return rangeHigh() - rangeLow() > 0; }
    virtual bool isBinary() const { return rangeHigh() - rangeLow() == 1; }
    // 0x10: cannot be changed; 0x4000: is drawn from the centre.
    virtual uint32_t controlFlags() const { return 0; }
    virtual bool readOnly() const { return false; }
    virtual bool filterMapping() const { return false; }
    virtual bool wantsFastUpdate() const { return false; }
    virtual bool needsMomentaryFeedback() const { return false; }
    virtual bool isMIDIMapping() const { return false; }
    virtual bool isNoteMapping() const { return false; }

    // What the engine calls in place of sending a value, on the process thread or that of a screen control. Of actions:
    // one of the MappingEvent names; whether the input controller follows the hardware; and the action itself, without
    // a controller when it comes from the screen. `value` runs from 0 to 0x7F000000, which stands for maxLongValue().
    virtual void activateMappingWithInfo(const QString& /*event*/, const MappingEventInfo& /*info*/) {}
    virtual bool shouldSetInputValue() const { return true; }
    virtual void executeActionFromControllerWithValue(const std::optional<WsController>& /*from*/, int32_t /*value*/) {}
    // Main thread: see WsCorvinaEngine::setupActionParameterMapping().
    virtual void setupObject() {}
    // Of preset numbers.
    virtual void loadPlugInSettingFromControllerWithIndex(
        const std::optional<WsController>& /*from*/, int32_t /*index*/)
    {
    }

    std::optional<WsController> generateController() const override;

    // Texts for the user.
    virtual QString stringForLongValue(int32_t value) const;
    virtual QString editingStringForLongValue(int32_t value) const { return stringForLongValue(value); }
    virtual QString stringValue() const;
    // Whether a typed text can be read. One that means no value gives none.
    virtual bool canConvertStringValue() const { return false; }
    virtual std::optional<int32_t> longValueForString(const QString& string) const;
    virtual QString targetName() const;
    virtual QString name() const;
    // In place of the name when the target is gone.
    virtual QString missingName() const;
    virtual QString channelStripName() const { return name(); }
    QString description() const override;
    QString accessibilityDescription() const;

    // Mappings of one class are equal when they have the same target.
    bool isEqual(const Object& other) const override;
    size_t hash() const override { return static_cast<size_t>(index()); }

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

protected:
    WsParameterMapping() = default;
    // Takes over how the target is driven, but not what the inspector keeps.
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
    std::atomic<bool> m_graphIsRelative = false;
    std::atomic<int32_t> m_relationType = 0;
    TransformGraph m_scalingGraph;  // with m_valueLock
    QString m_graphPresetPath;
};
