// Plays two keyboards at random while patches change and strips are edited. When all is let go, each strip must be at
// rest: no note, pedal, wheel or pressure may hang.
//
// To look for faults, play more than the usual rounds. Round N begins with the seed CORVINA_SEED + N:
//
//     CORVINA_ROUNDS=100000 CORVINA_SEED=7000 corvina_source_tests --file=tests/Engine/RandomPlaying.cpp
#include <QString>
#include <map>
#include <random>

#include "corvina/Source/Engine/PartPlayer.h"
#include "corvina/Source/Engine/WsChannelEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Mixer/Models/WsKeyboardLayer.h"
#include "platform/midi/MidiMessage.h"

namespace {

constexpr std::array ports {
    WsMIDIPortReference {WsMIDIPortReference::Hardware, 1}, WsMIDIPortReference {WsMIDIPortReference::Hardware, 2}};
// In MIDI's numbering sustain is 64, so the next two are 66, sostenuto, and 67, the soft pedal.
constexpr std::array<int, 4> controllers {midi::Sustain, midi::Sustain + 2, midi::Sustain + 3, midi::Modulation};
// Four keys, 58 to 61, are few enough that ports and channels often meet on the same one.
constexpr int patchCount = 3, firstKey = 58, keyCount = 4;

// Sends messages into a PartPlayer and keeps count of what comes out for the strips. Since the
// player's callback holds this object's address, an Evening must stay where it was made.
class Evening {
public:
    explicit Evening(unsigned seed) : m_random(seed)
    {
        for (int i = 0; i < patchCount; ++i) {
            m_patches.push_back(make<WsNodeEngine>());
            m_concert->insertChildrenAtIndex({m_patches.back()}, 0);
            // The number of strips, one to three, is drawn once, at the start of the loop.
            for (int strips = 1 + below(3); strips > 0; --strips)
                addStrip(*m_patches.back());
        }
        // The concert's own strip is part of the performance in every patch, so its notes can span
        // a change of patch.
        addStrip(*m_concert);
        goTo(0);
    }

    // Nothing checks what is already down, so keys may be pressed twice or released without a
    // press. A third of the draws are notes.
    void play()
    {
        const auto port = ports[size_t(below(2))];
        const int channel = below(4) ? 0 : 1;
        switch (below(12)) {
        case 0: return goTo(below(patchCount), below(4) == 0);
        // Half of the bends go to 64, the centre, so the wheel often comes to rest in the middle
        // of an evening.
        case 1: return send(port, 0xE0 + channel, 0, below(2) ? 64 : below(128));
        case 2: return send(port, 0xD0 + channel, below(2) ? 0 : below(128));
        case 3:
        case 4:
        case 5: return send(port, 0xB0 + channel, anyController(), below(3) ? below(2) * 127 : below(128));
        case 6: return edit(*m_strips[size_t(below(int(m_strips.size())))]);
        case 7: return m_player.setTransposition(0, below(25) - 12);
        // The velocity is 0, 25, 50, 75 or 100. By MIDI's rule a note-on with velocity 0 is a
        // release.
        default: return send(port, (below(2) ? 0x90 : 0x80) + channel, firstKey + below(keyCount), below(5) * 25);
        }
    }

    // Returns what hangs then, or "".
    QString letGo()
    {
        // Releases everything that play can have pressed, held or not, on both ports and both
        // channels. A key, controller or channel added to play must be released here too.
        for (const auto port : ports) {
            for (const int channel : {0, 1}) {
                for (int key = firstKey; key < firstKey + keyCount; ++key)
                    send(port, 0x80 + channel, key);
                for (const int controller : controllers)
                    send(port, 0xB0 + channel, controller);
                send(port, 0xE0 + channel, 0, 64);
                send(port, 0xD0 + channel, 0);
            }
        }
        // A patch catches up with the wheels when it is played again.
        for (int patch = 0; patch < patchCount; ++patch)
            goTo(patch);
        // Asks twice: the player whether it holds something, and m_values whether the strips were
        // told of every end.
        QString hanging = m_player.isHolding() ? "something is held; " : "";
        for (const auto& [control, value] : m_values) {
            const auto& [strip, channel, message, number] = control;
            // Where expression rests is the strip's own affair.
            if (value != 0 && number != midi::Expression)
                hanging += QString("strip %1, channel %2: %3 %4 at %5; ")
                               .arg(strip)
                               .arg(channel)
                               .arg(message, 0, 16)
                               .arg(number)
                               .arg(value);
        }
        return hanging;
    }

    const QString& log() const { return m_log; }

private:
    // Gives 0 to end - 1; end must be above 0. All chance comes from here, so the seed alone
    // decides the evening.
    int below(int end) { return int(m_random() % unsigned(end)); }
    int anyController() { return controllers[size_t(below(int(controllers.size())))]; }

    void addStrip(WsNodeEngine& node)
    {
        const auto strip =
            make<WsChannelEngine>(std::make_shared<WsChannelID>(WsChannelType::Instrument, int(m_strips.size())));
        // The number is the strip's index in m_strips, so it must be taken before the strip is
        // added. The log and the list of hanging values name strips by it.
        strip->instID = int(m_strips.size());
        node.insertLayerAtIndexOnKeyboardNumber(strip->keyboardLayer(), 0, 0);
        m_strips.push_back(strip);
    }

    // Builds the performance anew from the strips as they are now, and runs the requests before
    // another message can be sent.
    void goTo(int patch, bool endsOthers = false)
    {
        m_log += QString("patch %1%2, ").arg(patch).arg(endsOthers ? " alone" : "");
        m_patch = patch;
        m_player.perform(makePerformance(m_patches[size_t(patch)].get(), m_concert.get(), nullptr), endsOthers);
        m_player.runRequests();
    }

    // Edits strike while keys and pedals may be down, which is when a release could miss its
    // press. The last goTo brings the edited strip into a new performance.
    void edit(WsChannelEngine& strip)
    {
        const int edit = below(8);
        m_log += QString("edit %1 of strip %2, ").arg(edit).arg(strip.instID);
        switch (edit) {
        case 0: strip.keyboardLayer()->setTransposition(below(25) - 12); break;
        case 1: strip.keyboardLayer()->setNoteRange({below(64), 64}); break;
        case 2: strip.shouldFilterSustain = below(2); break;
        case 3: strip.shouldFilterPitchBend = below(2); break;
        case 4: strip.shouldFilterModulation = below(2); break;
        case 5: strip.shouldFilterAftertouch = below(2); break;
        // Both ends of a transform are drawn from the controllers that letGo brings back to 0.
        case 6: strip.controllerTransformIn = anyController(); break;
        default: strip.controllerTransformOut = anyController(); break;
        }
        goTo(m_patch);
    }

    void send(WsMIDIPortReference port, int status, int data1, int data2 = 0)
    {
        m_log += QString("%1: %2 %3 %4, ").arg(port.index).arg(status, 0, 16).arg(data1).arg(data2);
        m_player.play(port, eventFromMessage(uint8_t(status), uint8_t(data1), uint8_t(data2)));
    }

    void note(const PartDestination& to, const CEv& event)
    {
        // A release is booked under the kind of its press, so that both change the same entry.
        const auto kind = event.isNoteOff() ? midi::NoteOn : event.kind();
        const bool hasNumber = kind == midi::NoteOn || kind == midi::ControlChange;
        // A new entry starts at 0. Bend and channel pressure have no number of their own and use
        // 0.
        int& value = m_values[{to.strip, to.channel, kind, hasNumber ? event.data1 : 0}];
        if (kind == midi::NoteOn)
            value += event.isNoteOn() ? 1 : -1;
        else if (kind == midi::PitchBend)
            value = event.value14() - (midi::middleValue << 7);
        else
            value = event.value7();
    }

    std::mt19937 m_random;
    const std::shared_ptr<WsFolderEngine> m_concert = make<WsFolderEngine>();
    std::vector<std::shared_ptr<WsNodeEngine>> m_patches;
    std::vector<std::shared_ptr<WsChannelEngine>> m_strips;
    int m_patch = 0;
    QString m_log;
    // By strip, channel, kind of message and its number. A note's value counts how often it sounds.
    std::map<std::tuple<int, int, int, int>, int> m_values;
    // Stands last, so that it is destroyed first and m_values is there for as long as the player
    // can call note.
    PartPlayer m_player {{[this](const auto& to, const CEv& event) { note(to, event); }, [](auto) {}, [](auto) {},
        [] {}, [](bool) {}, [](const WsController&, const WsController&) {}, [] {}}};
};

}  // namespace

TEST(RandomPlaying, leavesNothingHanging)
{
    const int rounds = qEnvironmentVariable("CORVINA_ROUNDS", "300").toInt();
    const auto firstSeed = qEnvironmentVariable("CORVINA_SEED", "1").toUInt();
    // With CORVINA_SEED at 7000 and three rounds the seeds are 7000, 7001 and 7002. The first that
    // fails ends the test and is printed, so one round with that seed repeats it.
    for (auto seed = firstSeed; seed < firstSeed + unsigned(rounds); ++seed) {
        Evening evening(seed);
        for (int i = 0; i < 50; ++i)
            evening.play();
        const auto hanging = evening.letGo();
        ASSERT_TRUE(hanging.isEmpty()) << "seed " << seed << ": " << hanging.toStdString() << '\n'
                                       << evening.log().toStdString();
    }
}
