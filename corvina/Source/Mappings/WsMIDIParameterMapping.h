// A mapping to a MIDI message, which is described by a controller. Its value is that of the controller.
#pragma once

#include "corvina/Source/Mappings/WsParameterMapping.h"

class WsMIDIParameterMapping : public WsParameterMapping {
public:
    void init() override;

    std::optional<WsController> controller() const override;
    void setController(const std::optional<WsController>& controller) override;

    int32_t midiStatus() const override;
    int32_t index() const override { return 0; }
    int32_t longValue() const override;
    int32_t defaultLongValue() const override;
    int32_t minLongValue() const override;
    int32_t maxLongValue() const override;
    uint32_t controlFlags() const override;
    bool momentaryType() const override { return controller().has_value(); }
    bool isMIDIMapping() const override { return true; }
    bool isNoteMapping() const override;

    std::optional<WsController> generateController() const override { return controller(); }
    QString stringForLongValue(int32_t value) const override;
    QString stringValue() const override;
    QString targetName() const override { return "MIDI"; }
    QString name() const override;
    QString description() const override;

    // Mappings of the same class are equal if their messages are.
    bool isEqual(const Object& other) const override;

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

protected:
    // The initial value of the message is the one at which its control rests.
    explicit WsMIDIParameterMapping(const std::optional<WsController>& controller = {}) : m_controller(controller) {}
    WsMIDIParameterMapping(const WsMIDIParameterMapping& other);

private:
    std::optional<WsController> m_controller;  // guarded by m_valueLock
};
