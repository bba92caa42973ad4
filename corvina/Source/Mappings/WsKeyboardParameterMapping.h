// Transposes a keyboard by a fixed step. Its value is the keyboard's current transposition; the screen control lights
// up while this has the same direction as the step.
#pragma once

#include "corvina/Source/Mappings/WsMIDIParameterMapping.h"

class WsCorvinaEngine;

class WsKeyboardParameterMapping : public WsMIDIParameterMapping {
public:
    // `offset` is in semitones.
    static std::shared_ptr<WsKeyboardParameterMapping> keyboardMappingWithEngineIndexAndOffset(
        const std::shared_ptr<WsCorvinaEngine>& engine, int32_t keyboardIndex, int32_t offset);

    WsKeyboardParameterMapping() = default;
    WsKeyboardParameterMapping(const std::shared_ptr<WsCorvinaEngine>& engine, int32_t keyboardIndex, int32_t offset);

    Kind kind() const override { return Kind::Keyboard; }
    int32_t index() const override { return m_keyboardIndex; }
    int32_t offset() const { return m_offset; }
    std::shared_ptr<WsCorvinaEngine> corvinaEngine() const { return m_corvinaEngine.lock(); }
    void setCorvinaEngine(const std::shared_ptr<WsCorvinaEngine>& engine) { m_corvinaEngine = engine; }

    // An internal message of the program, with the offset as its number.
    std::optional<WsController> controller() const override;
    void setController(const std::optional<WsController>& /*controller*/) override {}
    bool isMIDIMapping() const override { return false; }
    // Each press is a step, which the release does not take back.
    bool momentaryType() const override { return false; }

    int32_t longValue() const override;
    int32_t minLongValue() const override { return -127; }
    int32_t maxLongValue() const override { return 127; }
    int32_t rangeLow() const override { return m_offset; }
    int32_t rangeHigh() const override { return m_offset; }
    bool boolValue() const override;
    float inputFloatValue() const override { return boolValue(); }
    QString stringForLongValue(int32_t value) const override;
    QString stringValue() const override { return stringForLongValue(longValue()); }
    QString name() const override;

    std::shared_ptr<WsMapping> copy() override { return self(this); }
    // Mappings for the same keyboard are equal, whatever their offsets.
    bool isEqual(const Object& other) const override;
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    std::weak_ptr<WsCorvinaEngine> m_corvinaEngine;
    int32_t m_keyboardIndex = 0;
    int32_t m_offset = 0;
};
