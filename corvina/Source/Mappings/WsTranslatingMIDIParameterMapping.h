// A mapping to a MIDI message for all instruments that a keyboard plays.
#pragma once

#include <atomic>

#include "corvina/Source/Mappings/WsMIDIParameterMapping.h"

class WsAbstractChannel;

class WsTranslatingMIDIParameterMapping : public WsMIDIParameterMapping {
public:
    static std::shared_ptr<WsTranslatingMIDIParameterMapping> midiMappingWithIndexAndController(
        uint32_t keyboardIndex, const WsController& controller);

    WsTranslatingMIDIParameterMapping() = default;
    WsTranslatingMIDIParameterMapping(uint32_t keyboardIndex, const WsController& controller);
    WsTranslatingMIDIParameterMapping(const WsTranslatingMIDIParameterMapping& other)
        : WsMIDIParameterMapping(other), m_keyboardIndex(other.m_keyboardIndex)
    {
    }

    Kind kind() const override { return Kind::TranslatingMIDI; }
    int32_t index() const override { return m_keyboardIndex; }
    // For archives that store the mapping without its keyboard.
    void convertToV2MappingWithChannel(const WsAbstractChannel& channel);

    std::shared_ptr<WsMapping> copy() override { return construct<WsTranslatingMIDIParameterMapping>(*this); }
    std::shared_ptr<WsMapping> copyForKeyboard(int32_t keyboardIndex) const;
    // True once after the mapping was read with a value that the instruments need to get again.
    bool takeIsUnsent() { return m_isUnsent.exchange(false); }
    bool isEqual(const Object& other) const override;
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    int32_t m_keyboardIndex = 0;
    std::atomic<bool> m_isUnsent = false;
};
