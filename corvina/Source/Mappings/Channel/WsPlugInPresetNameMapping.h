// Shows the name of a plug-in's setting on a screen control.
#pragma once

#include "corvina/Source/Mappings/Channel/WsPlugInParameterMapping.h"

// Carries only a text: value, limit and flags are fixed at 0. Slot, plug-in lookup and change
// notifications are inherited.
class WsPlugInPresetNameMapping : public WsPlugInParameterMapping {
public:
    static std::shared_ptr<WsPlugInPresetNameMapping> mappingWithChannelSlot(
        const std::shared_ptr<WsAbstractChannel>& channel, int slot)
    {
        // The index 0 selects nothing; the base class merely needs one.
        return make<WsPlugInPresetNameMapping>(channel, slot, 0);
    }
    static std::shared_ptr<WsPlugInPresetNameMapping> mappingWithChannelPlugIn(
        const std::shared_ptr<WsAbstractChannel>& channel, const std::shared_ptr<DfPlugIn>& plugIn)
    {
        return make<WsPlugInPresetNameMapping>(channel, plugIn, 0);
    }
    using WsPlugInParameterMapping::WsPlugInParameterMapping;

    Kind kind() const override { return Kind::PlugInPresetName; }
    int32_t midiStatus() const override { return 0; }
    // The inherited method would return the flags of the plug-in's parameter 0.
    uint32_t controlFlags() const override { return 0; }
    // Has to be overridden, since flags of 0 would make the mapping writable.
    bool readOnly() const override { return true; }
    int32_t longValue() const override { return 0; }
    int32_t maxLongValue() const override { return 0; }

    QString name() const override { return tr("Preset name"); }
    QString stringForLongValue(int32_t value) const override;
    // The inherited version would first ask the plug-in for the value of parameter 0.
    QString stringValue() const override { return stringForLongValue(0); }
    bool canConvertStringValue() const override { return false; }

    std::shared_ptr<WsMapping> distinctCopy() const override { return construct<WsPlugInPresetNameMapping>(*this); }
};
