// Stands for the first mapping that the layout itself has for a screen control, or for a pass-through mapping until the
// engine has found that.
#pragma once

#include "corvina/Source/Mappings/WsMapping.h"
#include "platform/model/values/Key.h"

class WsSameAsInputMIDIParameterMapping : public WsMapping {
public:
    static std::shared_ptr<WsSameAsInputMIDIParameterMapping> midiMappingWithIdentity(const Key& identity);

    explicit WsSameAsInputMIDIParameterMapping(const Key& identity = {});

    Kind kind() const override { return Kind::SameAsInput; }
    // The screen control's.
    const Key& identity() const { return m_identity; }

    // The mapping that it stands for; never null. Setting null changes nothing. From any thread but those that play.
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

    std::shared_ptr<WsParameterMapping> m_proxiedMapping;  // with m_valueLock
    Key m_identity;
};
