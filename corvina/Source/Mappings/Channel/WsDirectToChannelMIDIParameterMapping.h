// A mapping to a MIDI message for one channel. The message goes to the channel's instrument; for an external
// instrument, it is sent to that instrument's port and MIDI channel. A WsController describes the message, and holds
// its last value on the message's own scale.
//
// Controllers 7 and 10 are the volume and pan of a built-in strip. The strip has their value, whoever has set it.
#pragma once

#include "corvina/Source/Mappings/Channel/WsAbstractChannelParameterMapping.h"

class WsMutableDirectToChannelMIDIParameterMapping;

class WsDirectToChannelMIDIParameterMapping : public WsAbstractChannelParameterMapping {
public:
    // See WsController::controllerFromStatusData().
    static std::shared_ptr<WsDirectToChannelMIDIParameterMapping> midiMappingWithChannelStatusData(
        const std::shared_ptr<WsAbstractChannel>& channel, int status, int data);
    static std::shared_ptr<WsDirectToChannelMIDIParameterMapping> midiMappingWithChannelAndController(
        const std::shared_ptr<WsAbstractChannel>& channel, const WsController& controller);

    // Whether the message sets the volume or pan of this strip, which is one of the engine's numbers or -1.
    static bool setsStrip(const WsController& message, int32_t strip);

    WsDirectToChannelMIDIParameterMapping() = default;
    WsDirectToChannelMIDIParameterMapping(
        const std::shared_ptr<WsAbstractChannel>& channel, const WsController& controller);
    WsDirectToChannelMIDIParameterMapping(const WsDirectToChannelMIDIParameterMapping& other);

    Kind kind() const override { return Kind::DirectToChannelMIDI; }
    // For an external instrument, with its current port and MIDI channel.
    std::optional<WsController> controller() const override;
    // Only changes the value: a controller with another message is ignored.
    void setController(const std::optional<WsController>& controller) override;
    std::optional<WsController> generateController() const override { return controller(); }
    int32_t midiStatus() const override;
    int32_t midiData() const;
    bool isMIDIMapping() const override { return true; }
    bool isNoteMapping() const override;
    bool supportsMappingRelation() const override { return !isNoteMapping(); }
    uint32_t controlFlags() const override;

    // For a note, its number; the fraction is its velocity.
    int32_t longValue() const override;
    // -1 until a value has been sent: nobody knows that of an instrument.
    int32_t currentValueToSave() const override;
    // Call when the instrument has got another setting, which may have changed the value.
    void forgetValue();
    // Call when a patch comes back without a saved value: a strip then gets back its own expression, which this shows.
    void restoreExpression();
    int32_t defaultLongValue() const override;
    int32_t minLongValue() const override;
    int32_t maxLongValue() const override;
    float floatValue() const override;

    QString name() const override;
    QString description() const override;
    QString stringForLongValue(int32_t value) const override;
    bool canConvertStringValue() const override { return true; }

    std::shared_ptr<WsMapping> distinctCopy() const override;
    // Equal mappings have the same channel identity and message.
    bool isEqual(const Object& other) const override;
    size_t hash() const override;
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

    // ---- Offered: Corvina does not call these ----

    std::shared_ptr<WsMutableDirectToChannelMIDIParameterMapping> mutableCopy() const;

private:
    std::optional<int32_t> valueOfStrip() const;

    Guarded<std::optional<WsController>> m_controller;
    std::atomic<bool> m_wasSent = false;
};

class WsMutableDirectToChannelMIDIParameterMapping
    : public WsMutableAbstractChannelParameterMapping<WsDirectToChannelMIDIParameterMapping> {
public:
    using WsMutableAbstractChannelParameterMapping::WsMutableAbstractChannelParameterMapping;
};
