// Refers to the first mapping that the layout itself has for a screen control, or to a pass-through mapping until the
// engine has found that one.
#pragma once

#include "corvina/Source/Mappings/WsMapping.h"
#include "platform/model/values/Key.h"

class WsSameAsInputMIDIParameterMapping : public WsMapping {
public:
    static std::shared_ptr<WsSameAsInputMIDIParameterMapping> midiMappingWithIdentity(const Key& identity);

    explicit WsSameAsInputMIDIParameterMapping(const Key& identity = {});

    Kind kind() const override { return Kind::SameAsInput; }
    // The identity of the screen control.
    const Key& identity() const { return m_identity; }

    // The mapping that this one refers to; never null. Setting null has no effect. Not real-time safe.
    std::shared_ptr<WsParameterMapping> parameterMapping() override { return proxiedMapping(); }
    void setProxiedMapping(const std::shared_ptr<WsParameterMapping>& mapping);

    std::optional<WsController> inputController() const override;
    void setInputController(const std::optional<WsController>& controller) override;
    std::optional<WsController> generateController() const override;
    int32_t index() const override;

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    std::shared_ptr<WsParameterMapping> proxiedMapping() const;

    std::shared_ptr<WsParameterMapping> m_proxiedMapping;  // guarded by m_valueLock
    Key m_identity;
};
