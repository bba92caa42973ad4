// A mapping to the bypass switch of a plug-in. The engine treats it as a value of the channel strip, so slot() is -1
// and the index is BaseplateParameter::Bypass plus the plug-in's slot.
#pragma once

#include "corvina/Source/Mappings/Channel/WsPlugInParameterMapping.h"

class WsMutableBypassParameterMapping;

class WsBypassParameterMapping : public WsPlugInParameterMapping {
public:
    static std::shared_ptr<WsBypassParameterMapping> mappingWithChannelSlot(
        const std::shared_ptr<WsAbstractChannel>& channel, int slot);

    WsBypassParameterMapping() = default;
    WsBypassParameterMapping(const std::shared_ptr<WsAbstractChannel>& channel, int slot);

    Kind kind() const override { return Kind::Bypass; }
    int bypassSlot() const { return plugInSlot(); }
    int32_t slot() const override { return -1; }
    int32_t midiStatus() const override;
    bool supportsMappingRelation() const override { return false; }
    uint32_t controlFlags() const override { return 0; }

    int32_t longValue() const override;
    int32_t currentValueToSave() const override { return heldValueReturnsTo().value_or(longValue()); }
    int32_t maxLongValue() const override { return 1; }
    float floatValue() const override { return float(longValue()); }

    QString name() const override { return tr("Bypass"); }
    QString stringForLongValue(int32_t value) const override { return value != 0 ? tr("Bypassed") : tr("---"); }
    QString stringValue() const override { return stringForLongValue(longValue()); }
    bool canConvertStringValue() const override { return false; }
    int32_t defaultLongValue() const override { return 0; }

    std::shared_ptr<WsMapping> distinctCopy() const override { return construct<WsBypassParameterMapping>(*this); }
    bool isEqual(const Object& other) const override;
    // Repairs mappings whose slot and index contradict each other.
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

    // ---- Offered: Corvina does not call these ----

    std::shared_ptr<WsMutableBypassParameterMapping> mutableCopy() const;

protected:
    void storeSlot(int slot) override;
    void readPlugIn(DfPlugIn& /*plugIn*/) override {}
};

class WsMutableBypassParameterMapping : public WsMutableAbstractChannelParameterMapping<WsBypassParameterMapping> {
public:
    using WsMutableAbstractChannelParameterMapping::WsMutableAbstractChannelParameterMapping;

    void setBypassSlot(int slot) { storeSlot(slot); }
    // The same as setBypassSlot(), but logs a warning.
    void setSlot(int slot);
    void setPlugIn(const std::shared_ptr<DfPlugIn>& plugIn) { storePlugIn(plugIn); }
    // Also valid while the mapping sleeps.
    std::shared_ptr<DfPlugIn> plugIn() const override { return storedPlugIn(); }
};
