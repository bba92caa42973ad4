// An open concert with screen controls that have controllers and mappings. The test's thread takes the place of the
// MIDI and process threads, so that everything has happened when a call returns.
#pragma once

#include "corvina/Source/Engine/Mapping/MappingEngine.h"
#include "corvina/Source/Engine/PartPlayer.h"
#include "corvina/Source/Engine/WsMIDILayer.h"
#include "corvina/Source/Engine/WsNodeEngine.h"
#include "corvina/Source/Mappings/Channel/WsBaseplateParameterMapping.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Patchlist/Models/WsMaskedDictionary.h"
#include "corvina/Source/UI/Foundation/WsPluginIdentity.h"
#include "corvina/tests/Mixer/OpenConcert.h"
#include "platform/midi/MidiMessage.h"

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

struct MappedConcert : OpenConcert {
    MappedConcert()
    {
        UserSettings::standard().registerDefaults({{"AutoCenterMIDIControllers", QVariantList {-1}}});
        if (!document.hardwareSetup())
            document.setHardwareSetup(make<WsHardwareSetup>(&document));
        configuration.update(WsCorvinaConfiguration::PatchChange);
    }

    Key addControl(int32_t controllerID, int32_t type = WsController::Absolute)
    {
        return addScreenControl(document, controllerID, type);
    }
    static void choose(WsAbstractNode& node, const Key& identity, const char* setting, auto behavior)
    {
        const auto settings = node.engineNode()->dictForIdentity(identity);
        settings->setObjectForKey(int(behavior), setting);
        settings->setContainsForKey(true, setting);
    }

    void rebuild() { configuration.update(WsCorvinaConfiguration::Ordinary); }
    void changeTo(const std::shared_ptr<WsAbstractNode>& node)
    {
        select(node);
        configuration.update(WsCorvinaConfiguration::PatchChange);
    }
    // Only what the MIDI thread does.
    void receive(const CEv& event)
    {
        const Pass pass(reader);
        engine->partPlayer().play({WsMIDIPortReference::Hardware, 1}, event);
    }
    void play(uint8_t status, int first, int second)
    {
        receive(eventFromMessage(status, uint8_t(first), uint8_t(second)));
        engine->mappingEngine().attend();
    }
    void turn(int controller, int value) { play(midi::ControlChange, controller, value); }

    const std::shared_ptr<WsCorvinaEngine> engine = document.corvinaEngine();
    WsCorvinaConfiguration& configuration = engine->corvinaConfiguration();
    std::shared_ptr<WsAbstractChannel> piano = add(WsChannelType::Instrument, patch);
    Reader reader {WsMIDIEvents()};
};

}  // namespace corvina_tests
