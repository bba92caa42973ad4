// The test's thread takes the place of a concert's MIDI and process threads, so that everything has happened when a
// call returns.
#pragma once

#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/Mapping/MappingEngine.h"
#include "corvina/Source/Engine/PartPlayer.h"
#include "corvina/tests/Mappings/CenteredControllers.h"
#include "corvina/tests/Mixer/OpenConcert.h"
#include "platform/midi/MidiMessage.h"

inline namespace corvina_tests {

struct EngineOnThisThread {
    explicit EngineOnThisThread(const WsDocument& document) : engine(document.corvinaEngine())
    {
        registerCenteredControllers();
    }

    void rebuild() { configuration.update(WsCorvinaConfiguration::Ordinary); }
    void changeTo(const std::shared_ptr<WsAbstractNode>& node)
    {
        engine->setCurrentNode(node->engineNode());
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
        engine->mappingEngine().handleReports();
    }
    void turn(int controller, int value) { play(midi::ControlChange, controller, value); }
    // The next messages are no copies of the last ones, which would come at once.
    void pause()
    {
        for (const auto& control : engine->mappingEngine().table()->controls())
            control->state->lastMessageAt = 0;
    }
    // A button that only sends 127.
    void pressAgain(int controller)
    {
        pause();
        turn(controller, midi::highestValue);
    }
    // Sends what the screen has left to the MIDI thread.
    void deliver()
    {
        const Pass pass(reader);
        engine->partPlayer().runRequests();
    }

    const std::shared_ptr<WsCorvinaEngine> engine;
    WsCorvinaConfiguration& configuration = engine->corvinaConfiguration();
    Reader reader {midiGracePeriod()};
};

}  // namespace corvina_tests
