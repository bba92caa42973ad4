// An open concert with screen controls that have controllers and mappings.
#pragma once

#include "corvina/Source/Engine/WsNodeEngine.h"
#include "corvina/Source/Foundation/WsPluginIdentity.h"
#include "corvina/Source/Mappings/Channel/WsBaseplateParameterMapping.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Models/Dictionaries/WsMaskedDictionary.h"
#include "corvina/tests/Engine/EngineOnThisThread.h"

inline namespace corvina_tests {

// A new screen control, assigned to a controller at any port and channel.
inline Key addScreenControl(WsDocument& document, int32_t controllerID, int32_t type = WsController::Absolute)
{
    const Key identity = std::make_shared<WsPluginIdentity>();
    document.hardwareSetup()->addPluginIdentity(identity);
    document.hardwareSetup()->setPluginIdentityForController(
        identity, WsController(WsMIDIPortReference::all(), 0, controllerID, type));
    return identity;
}

// Appends a mapping to those of the screen control, and returns the one that the node keeps.
inline std::shared_ptr<WsParameterMapping> addMapping(
    WsAbstractNode& node, const Key& identity, const std::shared_ptr<WsMapping>& mapping)
{
    node.setMappingAtIndexForPluginIdentity(
        mapping, node.parameterMappingsForPluginIdentity(identity).size(), identity);
    return node.parameterMappingsForPluginIdentity(identity).last()->parameterMapping();
}

inline std::shared_ptr<WsParameterMapping> valueOf(const std::shared_ptr<WsAbstractChannel>& channel, int32_t index)
{
    return WsBaseplateParameterMapping::mappingWithChannelParameterIndex(channel, index);
}

// The concert is the first base, so its document exists when the engine is built on it.
struct MappedConcert : OpenConcert, EngineOnThisThread {
    MappedConcert() : EngineOnThisThread(document)
    {
        // addScreenControl() uses the hardware setup without asking whether there is one.
        if (!document.hardwareSetup())
            document.setHardwareSetup(make<WsHardwareSetup>(&document));
        configuration.update(WsCorvinaConfiguration::PatchChange);
    }

    Key addControl(int32_t controllerID, int32_t type = WsController::Absolute)
    {
        return addScreenControl(document, controllerID, type);
    }
    // Stores a setting of the control in the node's own dictionary. The second call marks the key
    // as one that this node has itself, beside the value. The tests follow this with rebuild() or
    // a patch change, so that the engine takes it up.
    static void choose(WsAbstractNode& node, const Key& identity, const char* setting, auto behavior)
    {
        const auto settings = node.engineNode()->dictForIdentity(identity);
        settings->setObjectForKey(int(behavior), setting);
        settings->setContainsForKey(true, setting);
    }

    // Initialised after both bases and before the constructor's body, so the first update already
    // finds the strip in the patch.
    std::shared_ptr<WsAbstractChannel> piano = add(WsChannelType::Instrument, patch);
};

}  // namespace corvina_tests
