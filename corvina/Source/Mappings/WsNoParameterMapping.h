// The mapping of a screen control that moves nothing. All of these controls share one instance, so it keeps no state.
#pragma once

#include "corvina/Source/Mappings/WsMIDIParameterMapping.h"

class WsNoParameterMapping : public WsMIDIParameterMapping {
public:
    static const std::shared_ptr<WsNoParameterMapping>& emptyMapping();

    Kind kind() const override { return Kind::None; }
    int32_t midiStatus() const override { return 0; }
    int32_t index() const override { return -1; }
    bool supportsMappingRelation() const override { return false; }
    QString name() const override;

    void setInputController(const std::optional<WsController>& /*controller*/) override {}
    void setController(const std::optional<WsController>& /*controller*/) override {}
    std::shared_ptr<WsMapping> copy() override { return self(this); }
    // Reading from an archive returns the shared instance.
    std::shared_ptr<Object> initWithCoder(Coder& /*coder*/) override { return emptyMapping(); }
};
