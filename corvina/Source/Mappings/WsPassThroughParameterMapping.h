// Mappings of screen controls whose messages pass on to the instruments, as if there were no screen control.
#pragma once

#include "corvina/Source/Mappings/WsMIDIParameterMapping.h"

class WsPassThroughParameterMapping : public WsMIDIParameterMapping {
public:
    WsPassThroughParameterMapping() = default;
    explicit WsPassThroughParameterMapping(const WsController& controller) : WsMIDIParameterMapping(controller) {}

    Kind kind() const override { return Kind::PassThrough; }
    std::shared_ptr<WsMapping> copy() override { return construct<WsPassThroughParameterMapping>(*this); }
};

// The default mapping when a controller is assigned. It stands for the controller's number on any port.
class WsAutoAssociateParameterMapping : public WsPassThroughParameterMapping {
public:
    using WsPassThroughParameterMapping::WsPassThroughParameterMapping;

    Kind kind() const override { return Kind::AutoAssociate; }
    void setInputController(const std::optional<WsController>& controller) override;
    void setController(const std::optional<WsController>& controller) override;

    std::shared_ptr<WsMapping> copy() override { return construct<WsAutoAssociateParameterMapping>(*this); }
    bool isEqual(const Object& other) const override;
};
