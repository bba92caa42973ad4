/*
 * Plays raw MIDI messages into a PartPlayer and compares what comes out as text. A message goes in
 * through play(), the player hands each resulting event to the send callback, write() appends it
 * to one string, and take() returns that string and empties it. A patch comes into force through
 * perform(), which makes a performance from a node, the concert and the hardware setup. Whatever a
 * change of patch sends stays in the string until the next take() or play(), so a test that cares
 * about the difference has to call take() in between. The last test drives a player of its own to
 * count events and allocations and to measure time.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <map>
#include <new>
#include <ranges>

#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/Mapping/MappingPlayer.h"
#include "corvina/Source/Engine/Mapping/MappingTable.h"
#include "corvina/Source/Engine/PartPlayer.h"
#include "corvina/Source/Engine/WsChannelEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Foundation/WsPluginIdentity.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mixer/Models/WsKeyboardLayer.h"
#include "corvina/tests/Engine/Allocations.h"
#include "platform/base/Clock.h"
#include "platform/base/Sanitizers.h"
#include "platform/midi/MidiMessage.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Eventually.h"

namespace {

using Message = std::array<uint8_t, 3>;

// The indexes matter to the expected texts. write() prints the port index when a destination has
// no strip, so "2:" stands for strip 2 in one test and for an instrument behind the lower port in
// another.
constexpr WsMIDIPortReference upper {WsMIDIPortReference::Hardware, 1};
constexpr WsMIDIPortReference lower {WsMIDIPortReference::Hardware, 2};

// A concert with two patches, whose parts write down what they are sent: "2:90 60 100" is a note for strip 2. Notes of
// an external instrument stand behind its port.
class Parts : public testing::Test {
protected:
    // Both patches are children of the concert. That is why a layer added to the concert sounds in
    // either of them and plays on across a change of patch.
    Parts() { concert->insertChildrenAtIndex({first, second}, 0); }

    // Adds one layer for the keys low to high, both included, and returns its channel so that a
    // test can alter it. Changes of a layer, such as its range or graphs, are followed by
    // perform() in these tests, while the filters and transforms of a channel also act on the next
    // message without it.
    std::shared_ptr<WsChannelEngine> add(WsNodeEngine& node, int strip, int low = 0, int high = 127,
        WsChannelType type = WsChannelType::Instrument)
    {
        const auto channel = make<WsChannelEngine>(std::make_shared<WsChannelID>(type, strip));
        // This number is what turns up before the colon in the expected texts. Two channels with
        // the same instID play one strip, as the test with the alias shows.
        channel->instID = strip;
        // The range is a first note and a count, not two ends: keys 60 to 127 become {60, 68}, and
        // the default becomes {0, 128}.
        channel->keyboardLayer()->setNoteRange({low, high - low + 1});
        node.insertLayerAtIndexOnKeyboardNumber(channel->keyboardLayer(), 99, 0);
        // Tests reach channels by the order in which they were added: channels[1] is the second
        // call of add(), whatever its strip or patch.
        channels.push_back(channel);
        return channel;
    }

    // With endsOthers, held notes and pedals of layers outside the new performance end at once
    // instead of lasting until they are let go.
    void perform(const WsNodeEngine& node, bool endsOthers = false)
    {
        player.perform(makePerformance(&node, concert.get(), setup.get()), endsOthers);
        // Makes the player carry out the change now, so that take() can show what the change
        // itself sends. Without this call the change is carried out ahead of the next message,
        // which the tests of outside programs make use of.
        player.runRequests();
    }

    // Returns everything since the last take(), so output left over from a perform() comes first.
    // Messages of two bytes are given with a 0 as their third.
    std::string play(const Message& message, WsMIDIPortReference port = upper)
    {
        player.play(port, eventFromMessage(message[0], message[1], message[2]));
        return take();
    }
    // Stands for the host that has finished a change of patch. Call perform() for the new patch
    // first: the messages that waited for the answer are played here, in whatever parts are
    // current by then.
    std::string answer()
    {
        player.didAnswer(lastRequest);
        player.runRequests();
        return take();
    }
    std::string take() { return std::exchange(sent, {}); }

    void write(const PartDestination& destination, const CEv& event)
    {
        // A message has at most three bytes here, but program changes and channel pressure have
        // two. Their missing byte is printed as 0, so a program change to 48 on channel 5 reads
        // "c4 48 0".
        std::array<uint8_t, 3> room {};
        const auto bytes = messageFromEvent(event, room);
        char text[64];
        std::snprintf(text, sizeof text, "%s%d:%x %d %d", sent.empty() ? "" : ", ",
            destination.strip >= 0 ? destination.strip : destination.port.index, bytes[0], bytes[1],
            bytes.size() > 2 ? bytes[2] : 0);
        sent += text;
    }

    // The order of these members matters. The player comes last, so it is built after everything
    // its callbacks touch and destroyed before it.
    const std::shared_ptr<WsFolderEngine> concert = make<WsFolderEngine>();
    const std::shared_ptr<WsNodeEngine> first = make<WsNodeEngine>();
    const std::shared_ptr<WsNodeEngine> second = make<WsNodeEngine>();
    std::vector<std::shared_ptr<WsChannelEngine>> channels;
    // Stays null unless a test makes one. Without a setup the layers of the first keyboard play
    // from both ports and on whichever channel a message has.
    std::shared_ptr<WsHardwareSetup> setup;

    std::string sent;
    std::vector<int> programs;
    PartPlayer::PatchRequest lastRequest;
    // Counts the calls of released, which comes when the last held key or pedal goes, not once for
    // each of them.
    int releases = 0;
    std::vector<std::pair<WsController, WsController>> transformed;
    // A restored expression is written as "b0 11 127" like any other event, so it shows up in the
    // expected texts at its place in the order. As wake does nothing here, no thread runs requests
    // in the background and the tests call runRequests() themselves.
    PartPlayer player {{
        .send = [this](const PartDestination& destination, const CEv& event) { write(destination, event); },
        .restoreExpression = [this](int32_t strip) { write({.strip = strip}, eventFromMessage(0xB0, 11, 127)); },
        .selectPatch =
            [this](PartPlayer::PatchRequest request) {
                programs.push_back(request.program);
                // answer() needs the request itself, not its program number, and a later request
                // replaces an earlier one.
                lastRequest = request;
            },
        .released = [this] { ++releases; },
        .holdOutside = [](bool) {},
        .transformed = [this](const auto& input, const auto& output) { transformed.emplace_back(input, output); },
        .wake = [] {},
    }};
};

}  // namespace

// The sanitizers allocate in their own way.
#if !CORVINA_ADDRESS_SANITIZER && !CORVINA_THREAD_SANITIZER
void* operator new(size_t size)
{
    // Counts the allocations of the whole test program, not only those of the player. A test
    // therefore compares two readings of the counter and does nothing else between them.
    ++g_allocations;
    if (void* memory = std::malloc(size))
        return memory;
    // This form of operator new must never return null, because its callers do not check for it.
    throw std::bad_alloc();
}
// Memory from malloc has to go back through free, so both forms of delete must be replaced
// together with new.
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, size_t) noexcept { std::free(memory); }
#endif

TEST_F(Parts, aSplitAndAConcertWideLayerPlayInEveryPatch)
{
    add(*concert, 0);
    add(*first, 1, 0, 59);
    add(*first, 2, 60, 127);
    add(*second, 3);
    // Until the first perform() there are no parts, and a note goes nowhere.
    EXPECT_EQ(play({0x90, 60, 100}), "") << "no node";
    perform(*first);
    // Key 59 is the last one of the lower half and 60 the first of the upper half. The concert's
    // layer is sent first, then those of the patch.
    EXPECT_EQ(play({0x90, 59, 100}), "0:90 59 100, 1:90 59 100");
    EXPECT_EQ(play({0x90, 60, 101}), "0:90 60 101, 2:90 60 101");
    // A controller has no key, so the split does not hold it back: both halves get it.
    EXPECT_EQ(play({0xB0, 1, 50}), "0:b0 1 50, 1:b0 1 50, 2:b0 1 50");
    EXPECT_EQ(play({0x80, 60, 33}), "0:80 60 33, 2:80 60 33");
    perform(*second);
    // The wheel stands at 50, which the new strip 3 does not know yet. Strip 0 belongs to the
    // concert, has had the value and gets it no second time.
    EXPECT_EQ(take(), "3:b0 1 50");
    EXPECT_EQ(play({0x90, 60, 1}), "0:90 60 1, 3:90 60 1");
    // With the concert itself as the node, only its own layers play.
    perform(*concert);
    EXPECT_EQ(play({0x90, 61, 1}), "0:90 61 1");
}

TEST_F(Parts, transposingWhileAKeyIsHeldLeavesNoNote)
{
    add(*first, 1)->keyboardLayer()->setTransposition(-12);
    perform(*first);
    EXPECT_EQ(play({0x90, 60, 100}), "1:90 48 100");
    // This adds to the transposition of the layer: 12 - 12 = 0, so key 64 now sounds as 64, while
    // the held key 60 keeps the 48 with which it began.
    player.setTransposition(0, 12);
    EXPECT_EQ(play({0xA0, 60, 9}), "1:a0 48 9");
    EXPECT_EQ(play({0x90, 64, 100}), "1:90 64 100");
    EXPECT_EQ(play({0x90, 127, 100}), "1:90 127 100");
    channels[0]->keyboardLayer()->setTransposition(0);
    // The range now covers keys 80 to 127. With the 12 that still apply, key 127 would become 139,
    // which is no MIDI note, so nothing is sent.
    channels[0]->keyboardLayer()->setNoteRange({80, 48});
    perform(*first);
    EXPECT_EQ(play({0x90, 127, 100}), "") << "no such note";
    // A note-off looks up what its key started rather than computing the note anew. Otherwise key
    // 60 would end 72 and leave 48 sounding.
    EXPECT_EQ(play({0x80, 60, 0}), "1:80 48 0");
    // A note-on with velocity 0 ends a note and is passed on in that form. Key 64 now lies outside
    // the range, which must not keep its note from ending.
    EXPECT_EQ(play({0x90, 64, 0}), "1:90 64 0");
    EXPECT_TRUE(player.isHolding());
    EXPECT_EQ(play({0x80, 127, 0}), "1:80 127 0");
    EXPECT_FALSE(player.isHolding());
    // The second note-off finds nothing held and is not passed on.
    EXPECT_EQ(play({0x80, 127, 0}), "");
}

TEST_F(Parts, aHeldChordRingsOnWhileTheNextKeyPlaysTheNewPatch)
{
    // Keys 0 to 10 keep this strip out of the chord, but it still gets pedal and wheel. That shows
    // how a layer of the concert is treated beside the two patches.
    add(*concert, 0, 0, 10);
    add(*first, 1);
    add(*second, 2);
    perform(*first);
    play({0x90, 60, 100});
    play({0x90, 64, 100});
    EXPECT_EQ(play({0xB0, 64, 127}), "0:b0 64 127, 1:b0 64 127");
    // This note rings on by the pedal alone from here, while key 60 is still down.
    play({0x80, 64, 0});
    play({0xE0, 0, 70});
    perform(*second);
    EXPECT_EQ(take(), "2:b0 64 127") << "the pedal holds the new patch's notes, too";
    EXPECT_EQ(play({0x90, 67, 100}), "2:90 67 100");
    EXPECT_EQ(play({0x80, 60, 0}), "1:80 60 0");
    // Strip 1 was left bent at 70, and its notes still ring by the pedal, so it follows the wheel
    // back to the centre. The move to 65 after that is for the current parts only. Former parts
    // come last in the order.
    EXPECT_EQ(play({0xE0, 0, 64}), "0:e0 0 64, 2:e0 0 64, 1:e0 0 64") << "the wheel goes back for all";
    EXPECT_EQ(play({0xE0, 0, 65}), "0:e0 0 65, 2:e0 0 65");
    EXPECT_EQ(play({0x80, 67, 0}), "2:80 67 0");
    EXPECT_TRUE(player.isHolding());
    EXPECT_EQ(play({0xB0, 64, 0}), "0:b0 64 0, 2:b0 64 0, 1:b0 64 0") << "and so does the pedal";
    EXPECT_EQ(play({0xB0, 64, 127}), "0:b0 64 127, 2:b0 64 127");
    // Keys 60 and 67 were let go while the pedal was down, which released nothing. The single call
    // came when the pedal went up.
    EXPECT_EQ(releases, 1);
}

TEST_F(Parts, aHeldChordIsStillShapedByItsKeyboardAfterAPatchChange)
{
    add(*first, 1);
    add(*first, 3)->shouldFilterAftertouch = true;
    add(*second, 2);
    perform(*first);
    play({0x90, 60, 100}, upper);
    play({0x90, 64, 100}, upper);
    perform(*second);
    take();
    // Strip 1 belongs to the former patch but is still held from this port, so pressure reaches
    // it. Strip 3 is held as well and leaves pressure out because of its filter.
    EXPECT_EQ(play({0xD0, 50, 0}, upper), "2:d0 50 0, 1:d0 50 0");
    EXPECT_EQ(play({0xB0, 2, 40}, upper), "2:b0 2 40, 1:b0 2 40, 3:b0 2 40");
    EXPECT_EQ(play({0xB0, 11, 90}, upper), "2:b0 11 90, 1:b0 11 90, 3:b0 11 90");
    EXPECT_EQ(play({0xB0, 11, 80}, upper), "2:b0 11 80, 1:b0 11 80, 3:b0 11 80");
    EXPECT_EQ(play({0xB0, 1, 50}, upper), "2:b0 1 50, 1:b0 1 50, 3:b0 1 50");
    // The keys are held on the upper port. A pedal on the other port belongs to someone else and
    // moves only the current patch.
    EXPECT_EQ(play({0xB0, 11, 70}, lower), "2:b0 11 70") << "it holds no key there";
    play({0x80, 60, 0}, upper);
    play({0x80, 64, 0}, upper);
    EXPECT_EQ(play({0xB0, 11, 60}, upper), "2:b0 11 60") << "released";
    // Strip 1 last got a pressure of 50. Though no key holds it any more, it is brought back to 0
    // once, or its sound would stay pressed. The pressure of 9 further down no longer reaches it.
    EXPECT_EQ(play({0xD0, 0, 0}, upper), "2:d0 0 0, 1:d0 0 0") << "and back to rest";
    EXPECT_EQ(play({0xB0, 2, 0}, upper), "2:b0 2 0, 1:b0 2 0, 3:b0 2 0");
    EXPECT_EQ(play({0xD0, 9, 0}, upper), "2:d0 9 0");
    perform(*first);
    // While they were away, strips 1 and 3 missed 70 from the lower port and 60 from the upper
    // one. Both are sent, oldest first, so that the latest move has the last word. The modulation
    // of 50 is not repeated, since they had it while they were held.
    EXPECT_EQ(take(), "1:d0 9 0, 1:b0 11 70, 3:b0 11 70, 1:b0 11 60, 3:b0 11 60") << "in the order of their moves";
}

TEST_F(Parts, aHeldChordFollowsAPedalWithACableOfItsOwnAfterAPatchChange)
{
    constexpr auto pedal = lower;
    add(*first, 1);
    add(*second, 2);
    perform(*first);
    play({0xB1, 11, 127}, pedal);
    play({0x90, 60, 100}, upper);
    perform(*second);
    take();
    // No key has been played on the pedal's port, so it counts as a pedal for the keyboard that
    // holds the chord, although port and channel both differ.
    EXPECT_EQ(play({0xB1, 11, 50}, pedal), "2:b1 11 50, 1:b1 11 50");
    // One note from the pedal's port is enough to make it a keyboard of its own. From then on its
    // pedal leaves the chord of the other one alone.
    play({0x90, 72, 100}, pedal);
    EXPECT_EQ(play({0xB1, 11, 40}, pedal), "2:b1 11 40") << "it is one of a second keyboard";
    perform(*first);
    EXPECT_EQ(take(), "1:b1 11 40");
}

// Several note-ons of one key retrigger it. Its note-offs wait for the last player, and none is missing.
TEST_F(Parts, aKeyAndAPedalThatTwoKeyboardsHoldLastUntilBothLetGo)
{
    add(*first, 1);
    add(*second, 2);
    perform(*first);
    EXPECT_EQ(play({0x90, 60, 100}, upper), "1:90 60 100");
    EXPECT_EQ(play({0x90, 60, 90}, lower), "1:90 60 90");
    // The note began twice, once for each keyboard. The lower one still holds it, so this note-off
    // is kept back and has to be made up for later.
    EXPECT_EQ(play({0x80, 60, 1}, upper), "");
    EXPECT_EQ(play({0xA0, 60, 5}, upper), "") << "released";
    // Two note-ons are open and there are two players, so a third needs a note-off first. It is
    // made by the player, hence its velocity of 64.
    EXPECT_EQ(play({0x90, 60, 80}, upper), "1:80 60 64, 1:90 60 80") << "never more note-ons than players";
    EXPECT_EQ(play({0x80, 60, 2}, lower), "");
    perform(*second);
    // The last key to go ends both open note-ons, with its own velocity of 3, and on strip 1,
    // where they began, although the second patch is playing.
    EXPECT_EQ(play({0x80, 60, 3}, upper), "1:80 60 3, 1:80 60 3") << "also in the next patch";

    const auto press = [&] {
        play({0x90, 61, 100}, upper);
        play({0x90, 61, 100}, lower);
        take();
    };
    // From here on each round takes the upper keyboard away in a different manner: by all notes
    // off, by a lost port, by its note-off. The note must last for the lower one each time and
    // then end twice.
    press();
    EXPECT_EQ(play({0xB0, 123, 0}, upper), "") << "all notes off, for one keyboard";
    EXPECT_EQ(play({0x80, 61, 3}, lower), "2:80 61 3, 2:80 61 3");
    press();
    player.endPort(upper);
    EXPECT_EQ(take(), "") << "unplugged";
    EXPECT_EQ(play({0x80, 61, 3}, lower), "2:80 61 3, 2:80 61 3");
    press();
    play({0x80, 61, 3}, upper);
    player.endAll();
    player.runRequests();
    EXPECT_EQ(take(), "2:80 61 64, 2:80 61 64") << "panic";
    EXPECT_FALSE(player.isHolding());
    press();
    // The two calls may be evaluated in either order. The first key to go gives an empty text and
    // the second one both note-offs, so the sum is the same.
    EXPECT_EQ(play({0x80, 61, 3}, upper) + play({0x80, 61, 3}, lower), "2:80 61 3, 2:80 61 3") << "counted anew";

    // Unlike note-ons, pedal messages need no matching number: each press is passed on, and a
    // single release follows when the last pedal comes up.
    EXPECT_EQ(play({0xB0, 64, 127}, upper), "2:b0 64 127");
    EXPECT_EQ(play({0xB0, 64, 127}, lower), "2:b0 64 127");
    EXPECT_EQ(play({0xB0, 64, 0}, upper), "");
    EXPECT_EQ(play({0xB0, 64, 0}, lower), "2:b0 64 0");
    play({0xB0, 64, 127}, upper);
    play({0xB0, 64, 127}, lower);
    take();
    player.endPort(lower);
    EXPECT_EQ(take(), "") << "unplugged";
    EXPECT_EQ(play({0xB0, 64, 0}, upper), "2:b0 64 0");
    play({0xB0, 64, 127}, upper);
    play({0xB0, 64, 127}, lower);
    take();
    EXPECT_EQ(play({0xB0, 121, 0}, lower), "") << "reset all controllers, for one keyboard";
    // The reset lifts the pedal explicitly before it is passed on, because now nobody else holds
    // it.
    EXPECT_EQ(play({0xB0, 121, 0}, upper), "2:b0 64 0, 2:b0 121 0");
    play({0xB0, 11, 60}, upper);
    // The strip obeys the reset of one keyboard and would lose the expression that the other one
    // still holds at 60. That value is therefore sent again right after it.
    EXPECT_EQ(play({0xB0, 121, 0}, lower), "2:b0 121 0, 2:b0 11 60");
    EXPECT_EQ(play({0xB0, 121, 0}, upper), "2:b0 121 0");
    EXPECT_FALSE(player.isHolding());
}

// As drum triggers do. Later note-offs, such as those of Panic, end what an instrument may still play.
TEST_F(Parts, aPadThatSendsNoNoteOffsPlaysAllEvening)
{
    add(*first, 1);
    perform(*first);
    // A note-on that arrives while its key is still down gets no note-off in front of it here,
    // because there is just one player. The large number shows that neither the count of open
    // notes nor the output changes with time.
    for (int hit = 0; hit < 20'000; ++hit)
        ASSERT_EQ(play({0x99, 38, 100}), "1:99 38 100") << hit;
    EXPECT_EQ(play({0x90, 60, 100}, lower), "1:90 60 100") << "and so does a keyboard beside it";
    play({0x89, 38, 0});
    EXPECT_EQ(play({0x80, 60, 0}, lower), "1:80 60 0");
    EXPECT_FALSE(player.isHolding());
    for (int hit = 0; hit < 3; ++hit)
        play({0x99, 38, 100});
    EXPECT_EQ(play({0x89, 38, 0}), "1:89 38 0, 1:89 38 0, 1:89 38 0") << "as many as note-ons";
}

// A patch that defers patch changes would otherwise stay for ever.
TEST_F(Parts, aPadThatSendsNoNoteOffsHoldsNothing)
{
    add(*first, 1);
    perform(*first);
    // Two hits without a note-off between them may be one hit sent twice, so both keys still count
    // as held.
    for (const uint8_t key : {49, 49, 38, 38})
        play({0x99, key, 100});
    EXPECT_TRUE(player.isHolding()) << "a wireless link may repeat each message";
    // The third hit of key 38 in a row settles it: this pad sends no note-offs. Key 49, which was
    // hit twice, stops counting as well, and that makes the one release.
    play({0x99, 38, 100});
    EXPECT_FALSE(player.isHolding());
    EXPECT_EQ(releases, 1);
    // What was learned about the pad holds for its own port and channel. A keyboard on the other
    // port defers patch changes as before.
    play({0x90, 60, 100}, lower);
    EXPECT_TRUE(player.isHolding());
    play({0x99, 38, 100});
    play({0x80, 60, 0}, lower);
    EXPECT_FALSE(player.isHolding());
    // A single note-off takes the verdict back. Key 38 ends with it, but key 49 is still open and
    // counts as held again until its own note-off comes.
    play({0x89, 38, 0});
    EXPECT_TRUE(player.isHolding()) << "it sends note-offs after all";
    play({0x89, 49, 0});
    EXPECT_FALSE(player.isHolding());
}

// Both play the same keys of one strip. Aliases filter controllers as they like.
TEST_F(Parts, thePressureOfAKeyReachesAStripWhoseAliasFiltersIt)
{
    add(*first, 1);
    const auto alias = add(*first, 2);
    // Gives the second layer the strip of the first, so each note goes there twice and must end
    // there twice.
    alias->instID = 1;
    alias->shouldFilterAftertouch = true;
    perform(*first);
    EXPECT_EQ(play({0x90, 60, 100}), "1:90 60 100, 1:90 60 100");
    // One of the two layers lets the pressure through, and once is enough. The filter of the other
    // one must not hold it back for the whole strip.
    EXPECT_EQ(play({0xA0, 60, 90}), "1:a0 60 90");
    EXPECT_EQ(play({0x80, 60, 0}), "1:80 60 0, 1:80 60 0");
}

// Drum pads choke a cymbal with the pressure of its key, before or after the note-off.
TEST_F(Parts, thePressureOfAKeyReachesItsSoundAfterTheNoteOff)
{
    add(*first, 1)->keyboardLayer()->setTransposition(-12);
    add(*first, 2)->shouldFilterAftertouch = true;
    add(*second, 3);
    perform(*first);
    const auto hit = [&] {
        // The note-off follows at once, as with a drum pad. The pressure that comes later finds
        // the note by what the key last started, not by what it holds.
        play({0x90, 49, 100});
        play({0x80, 49, 0});
        take();
    };
    hit();
    // Key 49 sounds as 37 through the transposition of -12, and its pressure has to go to the same
    // 37. Strip 2 filters pressure and gets none.
    EXPECT_EQ(play({0xA0, 49, 127}), "1:a0 37 127");
    EXPECT_EQ(play({0xA0, 49, 0}), "1:a0 37 0");
    EXPECT_EQ(play({0xA0, 50, 127}), "") << "it was not played";
    perform(*second);
    EXPECT_EQ(play({0xA0, 49, 127}), "1:a0 37 127") << "the cymbal rings on from the patch before";
    EXPECT_EQ(play({0xA0, 49, 0}), "1:a0 37 0");
    hit();
    EXPECT_EQ(play({0xA0, 49, 127}), "3:a0 49 127");
    perform(*first);
    hit();
    // The pressure of 127 went to strip 3 under the second patch. The 0 now goes to the newest
    // sound on strip 1 and also to strip 3, which would otherwise stay choked.
    EXPECT_EQ(play({0xA0, 49, 0}), "1:a0 37 0, 3:a0 49 0") << "let go where it was pressed";

    play({0x90, 49, 100});
    play({0xA0, 49, 127});
    play({0x80, 49, 0});
    take();
    // The last pressure sent was 127, so a port that goes must bring it back to 0. The sound
    // itself is not forgotten: the next pressure still finds it.
    player.endPort(upper);
    EXPECT_EQ(take(), "1:a0 37 0") << "unplugged";
    EXPECT_EQ(play({0xA0, 49, 90}), "1:a0 37 90");
    player.endAll();
    player.runRequests();
    EXPECT_EQ(take(), "1:a0 37 0") << "panic";

    // This leaves 16 channels with 108 keys each, 1728 in all, at a pressure of 5 that never
    // returns to 0. However many of them are remembered, the wheel must still get through.
    for (uint8_t channel = 0; channel < midi::channelCount; ++channel) {
        for (uint8_t key = 12; key < 120; ++key) {
            play({uint8_t(0x90 | channel), key, 100});
            play({uint8_t(0xA0 | channel), key, 5});
            play({uint8_t(0x80 | channel), key, 0});
        }
    }
    EXPECT_EQ(play({0xE0, 0, 70}), "1:e0 0 70, 2:e0 0 70") << "a keyboard that never ends the pressure";
}

// Two pads that play key 40 of a strip.
class MappedPad : public Parts {
protected:
    // Replaces the mappings with fresh ones whose two pads play the given strip. Each call makes
    // new controls with new states, so what an old pad still holds must end without help from the
    // new table.
    void changeTo(int32_t strip, bool endsOthers = false)
    {
        mapping::Table::Controls pads;
        for (const int key : {49, 51}) {
            const auto pad = std::make_shared<mapping::Control>();
            // Channels count from 1 here, so 10 matches the messages 0x99, 0x89 and 0xA9 of the
            // tests.
            pad->controller = WsController::controllerWithNote(upper, 10, key, 0);
            pad->state = std::make_shared<mapping::ControlState>();
            // Low and high end of the range are both 100, so each hit gives velocity 100 however
            // hard it is. A momentary mapping ends its note when the pad is let go.
            pad->records.push_back({.link = {{}, {}, {}, 0, 0},
                .target = {.kind = mapping::Target::Kind::Channel,
                    .destination = {.strip = strip, .channel = 1},
                    .status = midi::NoteOn,
                    .index = 40},
                .curve = std::make_shared<mapping::Curve>(),
                .rangeLow = 100,
                .rangeHigh = 100,
                .isMomentary = true});
            pads.push_back(pad);
        }
        auto performance = makePerformance(first.get(), concert.get(), setup.get());
        // The table has to be in place before the performance is moved into the player, since the
        // parts and mappings of one patch take effect together.
        performance->mappings = std::make_shared<mapping::Table>(std::move(pads));
        player.perform(std::move(performance), endsOthers);
        player.runRequests();
    }
    // Writes into the same string as the parts, so the expected texts show the true order of both.
    // It is declared in the derived class and therefore destroyed before the player it refers to.
    MappingPlayer mappings {player,
        {.send = [this](const auto& destination, const CEv& event, auto...) { write(destination, event); },
            .report = [] {}}};
};

TEST_F(MappedPad, sharesAKeyWithAKeyboardUntilBothLetGo)
{
    add(*first, 1);
    changeTo(1);
    EXPECT_EQ(play({0x99, 49, 100}), "1:90 40 100");
    EXPECT_FALSE(player.isHolding()) << "a pad defers no patch change";
    EXPECT_EQ(play({0x90, 40, 90}), "1:90 40 90");
    // The keyboard still holds note 40, so the pad's release is only counted. The note-off of the
    // key then stands for both note-ons.
    EXPECT_EQ(play({0x89, 49, 0}), "");
    EXPECT_EQ(play({0x80, 40, 1}), "1:80 40 1, 1:80 40 1");
    play({0x90, 40, 90});
    play({0x99, 49, 100});
    take();
    EXPECT_EQ(play({0x80, 40, 1}), "");
    // Ending the others does not touch a note that a pad holds. It goes on until the pad is let
    // go, on strip 1, where it began, and not on the new strip 2.
    changeTo(2, true);
    EXPECT_EQ(take(), "") << "held by the pad alone";
    // A mapping ends its note with velocity 0 in the status of its target, hence 90 instead of 80.
    // There are two of them because the keyboard's note-on is still open, too.
    EXPECT_EQ(play({0x89, 49, 0}), "1:90 40 0, 1:90 40 0");
}

TEST_F(MappedPad, endsNoNoteThatAnotherPadHasPlayedSince)
{
    changeTo(1);
    play({0x99, 49, 100});
    play({0x99, 51, 100});
    // Pad 51 has played the same note 40 since, so the release of pad 49 must not cut it off.
    // Letting go of 51 ends it with a single message.
    EXPECT_EQ(play({0x89, 49, 0}), "");
    EXPECT_EQ(play({0x89, 51, 0}), "1:90 40 0");
}

TEST_F(MappedPad, sendsItsPressureToItsSoundWhereThatEnds)
{
    changeTo(1);
    EXPECT_EQ(play({0xA9, 50, 127}), "") << "another pad";
    // The pressure of pad 49 becomes that of note 40 on channel 1, the note its mapping plays,
    // even though the pad has not been hit.
    EXPECT_EQ(play({0xA9, 49, 127}), "1:a0 40 127");
    EXPECT_EQ(play({0x89, 49, 0}), "") << "a late note-off does not let go of the cymbal";
    changeTo(2);
    // The pressure was begun on strip 1, so its 0 goes there even though the pads now play strip
    // 2. Only the next press takes the new strip.
    EXPECT_EQ(play({0xA9, 49, 0}), "1:a0 40 0");
    EXPECT_EQ(play({0xA9, 49, 90}), "2:a0 40 90");
    player.endPort(upper);
    EXPECT_EQ(take(), "2:a0 40 0") << "unplugged";
}

// Such as the pedal of a hi-hat, which only tells of its movements.
TEST_F(Parts, everyPatchBeginsWhereTheFootPedalStands)
{
    add(*first, 1);
    add(*second, 2);
    add(*second, 3)->shouldFilterExpression = true;
    perform(*first);
    EXPECT_EQ(play({0xB9, 4, 127}), "1:b9 4 127");
    perform(*second);
    // Strip 3 filters expression, which does not include controller 4, so it gets the position as
    // well.
    EXPECT_EQ(take(), "2:b9 4 127, 3:b9 4 127");
    EXPECT_EQ(play({0xB9, 4, 0}), "2:b9 4 0, 3:b9 4 0");
    perform(*first);
    // Strip 1 last heard 127. The pedal closed while the other patch was playing, and without this
    // message its hi-hat would stay as it was.
    EXPECT_EQ(take(), "1:b9 4 0");
    perform(*second);
    EXPECT_EQ(take(), "") << "they know";
    // Strip 2 now passes the pedal on as controller 74. The position remembered for other patches
    // must be that of the pedal, 30 on controller 4, not that of the transformed output.
    channels[1]->controllerTransformIn = 4;
    channels[1]->controllerTransformOut = 74;
    play({0xB9, 4, 30});
    perform(*first);
    EXPECT_EQ(take(), "1:b9 4 30");
}

TEST_F(Parts, aWheelThatUsesAllItsBitsBendsEachLayerOnce)
{
    add(*first, 1);
    add(*first, 2);
    add(*second, 3);
    perform(*first);
    // Splits 14 bits into two times 7, the lower half first, as the message has them: 8200 = 64 *
    // 128 + 8 becomes the bytes 8 and 64.
    const auto bend = [&](int value) { return play({0xE0, uint8_t(value & 127), uint8_t(value >> 7)}); };
    for (int value = 8192; value < 9000; value += 37) {
        const auto bytes = std::to_string(value & 127) + ' ' + std::to_string(value >> 7);
        ASSERT_EQ(bend(value), "1:e0 " + bytes + ", 2:e0 " + bytes);
    }
    perform(*second);
    // The loop left strips 1 and 2 at 8969. 8200 is nearer to the centre of 8192, so they take it
    // though the patch has changed. Once they are at the centre, the 8201 further down would move
    // them away again and does not reach them.
    EXPECT_EQ(bend(8200), "3:e0 8 64, 1:e0 8 64, 2:e0 8 64");
    EXPECT_EQ(bend(8192), "3:e0 0 64, 1:e0 0 64, 2:e0 0 64");
    EXPECT_EQ(bend(8201), "3:e0 9 64");
}

TEST_F(Parts, aGuitarStringBendsNoFormerChordThatOnlyThePedalHolds)
{
    add(*first, 1);
    add(*second, 2);
    perform(*first);
    play({0xE0, 30, 64});
    play({0x90, 64, 100});
    play({0xB0, 64, 127});
    perform(*second);
    take();
    // Key 64 is still down after the change of patch, so the former strip follows the bend both
    // away from the centre and back.
    EXPECT_EQ(play({0xE0, 0, 70}), "2:e0 0 70, 1:e0 0 70") << "the string still rings";
    EXPECT_EQ(play({0xE0, 40, 64}), "2:e0 40 64, 1:e0 40 64");
    play({0x80, 64, 0});
    play({0x90, 76, 100});
    // Key 64 is up now and only the pedal keeps strip 1 sounding, where it was left at 40 above
    // the centre. Neither 70 * 128 nor 50 above the centre brings it nearer, so only strip 2 gets
    // them. The centre itself goes to both.
    EXPECT_EQ(play({0xE0, 0, 70}), "2:e0 0 70");
    EXPECT_EQ(play({0xE0, 50, 64}), "2:e0 50 64");
    EXPECT_EQ(play({0xE0, 0, 64}), "2:e0 0 64, 1:e0 0 64");
}

// As keyboards with a channel for each finger play them.
TEST_F(Parts, aPedalThatWentDownComesUpHoweverManyChannelsAreBent)
{
    std::map<std::pair<int, int>, int> pedals, wheels;  // by strip and channel
    // These outputs keep just the last pedal and wheel value of each strip and channel. That is
    // enough to see at the end whether something was left down or bent.
    PartPlayer::Outputs outputs {[&](const PartDestination& destination, const CEv& event) {
                                     const std::pair place(destination.strip, destination.channel);
                                     if (event.isController(midi::Sustain))
                                         pedals[place] = event.value7();
                                     if (event.kind() == midi::PitchBend)
                                         wheels[place] = event.value14();
                                 },
        [](auto) {}, [](auto) {}, [] {}, [](bool) {}, [](const WsController&, const WsController&) {}, [] {}};
    PartPlayer hands {outputs};
    const auto playAll = [&](uint8_t kind, uint8_t data1, uint8_t data2) {
        for (uint8_t channel = 0; channel < midi::channelCount; ++channel)
            hands.play(upper, eventFromMessage(kind | channel, data1, data2));
    };
    // In the end 72 strips with 16 channels each make 1152 places, each of them bent and most in
    // patches that are no longer current.
    constexpr int patches = 12, layers = 6;
    for (int patch = 0; patch < patches; ++patch) {
        const auto node = make<WsNodeEngine>();
        for (int layer = 0; layer < layers; ++layer)
            add(*node, patch * layers + layer);
        hands.perform(makePerformance(node.get(), nullptr, nullptr));
        // Sends 99 slightly different bends on each channel and stops away from the centre, so
        // that every channel of every patch is left bent at the next change.
        for (uint8_t low = 1; low < 100; ++low)
            playAll(0xE0, low, 70);
        playAll(0xB0, midi::Sustain, 127);
        if (patch == 1) {
            // The pedal has been down since the first patch. After two patches, 2 * 6 * 16 = 192
            // places must have got it, and all of them must still be at 127.
            EXPECT_EQ(pedals.size(), size_t(2 * layers * midi::channelCount));
            EXPECT_EQ(std::ranges::count(std::views::values(pedals), 127), std::ssize(pedals));
        }
    }
    playAll(0xB0, midi::Sustain, 0);
    playAll(0xE0, 0, 64);
    // Compares with the number of places that ever got a pedal value. A single strip of an earlier
    // patch that was not let go would make the count too small.
    EXPECT_EQ(std::ranges::count(std::views::values(pedals), 0), std::ssize(pedals));
    EXPECT_EQ(std::ranges::count(std::views::values(wheels), 8192), std::ssize(wheels));
    EXPECT_FALSE(hands.isHolding());
}

TEST_F(Parts, fingersThatAreNeverInTuneBendTheHundredthPatchToo)
{
    // Bends channels 2 to 16 by 20 above the centre and never sends them back. A failed ASSERT
    // leaves only this function, so the loop below goes on with the next patch.
    const auto performAndBend = [&](const WsNodeEngine& patch, int strip) {
        perform(patch);
        for (uint8_t channel = 1; channel < midi::channelCount; ++channel) {
            const auto heard = play({uint8_t(0xE0 | channel), 20, 64});
            ASSERT_THAT(heard, testing::HasSubstr(std::to_string(strip) + ":e"));
            ASSERT_TRUE(strip == 1 || !heard.starts_with("1:")) << "fingers of the last patch stay bent";
        }
    };
    add(*first, 1);
    for (int strip = 2; strip <= 100; ++strip) {
        const auto patch = make<WsNodeEngine>();
        add(*patch, strip);
        // Going back to the first patch each time doubles the number of changes and shows that it
        // can still be bent after 98 others have been left behind.
        performAndBend(*first, 1);
        performAndBend(*patch, strip);
    }
}

TEST_F(Parts, whatIsHeldEndsOnDemand)
{
    add(*concert, 0);
    add(*first, 1);
    // Holds three different things: a key and a pedal on the upper port, the pedal on channel 2,
    // and a key on the lower port. The cases below end different parts of them.
    const auto hold = [&] {
        perform(*first);
        play({0x90, 60, 100});
        play({0xB1, 64, 127});
        play({0x90, 62, 100}, lower);
        EXPECT_TRUE(player.isHolding());
    };
    hold();
    perform(*second, true);
    // Strip 0 also plays in the new patch and keeps its notes. Strip 1 does not, so its two notes
    // and its pedal end there, the pedal on its own channel 2.
    EXPECT_EQ(take(), "1:80 60 64, 1:80 62 64, 1:b1 64 0") << "the concert's layer plays on";
    EXPECT_EQ(play({0x80, 60, 0}), "0:80 60 0");
    player.endAll();
    player.runRequests();
    EXPECT_EQ(take(), "0:80 62 64, 0:b1 64 0");
    EXPECT_FALSE(player.isHolding());

    hold();
    player.endPort(upper);
    // Strips 0 and 1 both lose what the upper port held. Key 62 comes from the lower port and
    // stays until that port itself asks for all notes off.
    EXPECT_EQ(take(), "0:80 60 64, 1:80 60 64, 0:b1 64 0, 1:b1 64 0") << "a port has gone";
    EXPECT_EQ(play({0xB0, 123, 0}), "") << "the other keyboard plays on";
    EXPECT_EQ(play({0xB0, 123, 0}, lower), "0:80 62 64, 1:80 62 64");
    // One release came with endAll() and one with the last all notes off. Losing the upper port
    // made none, as key 62 was still held.
    EXPECT_EQ(releases, 2);
}

TEST_F(Parts, velocitiesFollowRangeGraphKeysAndTouch)
{
    const auto identity = std::make_shared<WsPluginIdentity>();
    const auto layer = add(*first, 1)->keyboardLayer();
    const auto velocity = [&](uint8_t key, uint8_t struck) {
        // Each call makes a new performance, so the changes made to the layer and setup since the
        // last one count. The notes are never let go. If a note-off were sent ahead of a note, the
        // search for the last space would still find the velocity of the note.
        perform(*first);
        const auto note = play({0x90, key, struck});
        return note.empty() ? 0 : std::stoi(note.substr(note.rfind(' ')));
    };
    for (int struck = 1; struck < 128; ++struck)
        ASSERT_EQ(velocity(60, uint8_t(struck)), struck);
    layer->setVelocityResponseGraph(defaultTransformGraph());
    // A scaling of 0.5 on each key is the neutral middle: it neither raises nor lowers a velocity.
    layer->setKeyScalingGraph({{0, 0.5}, {1, 0.5}});
    for (int struck = 1; struck < 128; ++struck)
        ASSERT_EQ(velocity(uint8_t(struck), uint8_t(struck)), struck) << "graphs that change nothing";

    layer->setVelocityResponseGraph({{0, 0}, {1, 0}});
    EXPECT_EQ(velocity(60, 127), 1) << "never 0, which would end the note";
    layer->setVelocityResponseGraph({{0, 1}, {1, 0}});
    EXPECT_EQ(velocity(60, 1), 127);
    EXPECT_EQ(velocity(60, 127), 1);
    layer->setVelocityResponseGraph({});

    // Keys 24 to 48. The scaling graph spreads over this range, not over the whole keyboard: key
    // 24 is at its low end and gives 1, key 36 is in the middle and leaves 60 about as it is, and
    // key 48 is at the top and gives 127.
    layer->setNoteRange({24, 25});
    layer->setKeyScalingGraph({{0, 0}, {1, 1}});
    EXPECT_EQ(velocity(24, 100), 1);
    EXPECT_NEAR(velocity(36, 60), 60, 1);
    EXPECT_EQ(velocity(48, 1), 127);
    // Adds five keys above 48, so 53 still plays and 54 does not. The added keys take the scaling
    // of the upper end.
    layer->setHighNoteSmart(5);
    EXPECT_EQ(velocity(53, 1), 127);
    EXPECT_EQ(velocity(54, 1), 0);
    layer->setKeyScalingGraph({});

    // A first velocity and a count again: 64 to 95 play, 63 and 96 do not.
    layer->setVelocityRange({64, 32});
    EXPECT_EQ(velocity(40, 63), 0);
    EXPECT_EQ(velocity(40, 64), 64);
    EXPECT_EQ(velocity(40, 96), 0);
    layer->setVelocityRange({0, 128});
    setup = make<WsHardwareSetup>();
    // The keyboard must be listed and tied to a controller before its sensitivity can have an
    // effect on the layer.
    setup->addKeyboardIdentity(identity);
    setup->setPluginIdentityForController(identity, WsController::keyboardType());
    setup->setGlobalSettingKeyWithValueAndIdentity("keySensitivity", 100, identity);
    // High sensitivity lifts soft notes, low sensitivity lowers them, and the ends stay in place:
    // 127 remains 127 and 1 remains 1.
    EXPECT_GT(velocity(40, 30), 50);
    EXPECT_EQ(velocity(40, 127), 127);
    setup->setGlobalSettingKeyWithValueAndIdentity("keySensitivity", 0, identity);
    EXPECT_LT(velocity(40, 60), 30);
    EXPECT_EQ(velocity(40, 1), 1);
}

TEST_F(Parts, keyboardsPlayByPortAndChannel)
{
    setup = make<WsHardwareSetup>();
    const auto addKeyboard = [&](WsMIDIPortReference port, int channel) {
        const auto identity = std::make_shared<WsPluginIdentity>();
        setup->addKeyboardIdentity(identity);
        setup->setPluginIdentityForController(identity, WsController(port, channel, 0, WsController::KeyboardRange));
    };
    // Channel 0 takes each channel of its port, so 0x95 on the upper port plays the first
    // keyboard. The second one listens to channel 2 of the lower port alone, and the third has no
    // port and plays nothing.
    addKeyboard(upper, 0);
    addKeyboard(lower, 2);
    addKeyboard(WsMIDIPortReference::none(), 0);
    add(*first, 1);
    const auto moveTo = [&](const std::shared_ptr<WsKeyboardLayer>& layer, int keyboard) {
        // The layer has to leave under its old number before it gets the new one, because the node
        // files its layers by keyboard number.
        first->removeLayerOnKeyboardNumber(layer, 0);
        layer->setKeyboardIndex(keyboard);
        first->insertLayerAtIndexOnKeyboardNumber(layer, 0, keyboard);
    };
    moveTo(add(*first, 2)->keyboardLayer(), 1);
    moveTo(add(*first, 3)->keyboardLayer(), 2);
    moveTo(add(*first, 4)->keyboardLayer(), 3);
    const auto workstation = add(*first, 5)->keyboardLayer();
    moveTo(workstation, -2);
    // Pairs of keyboard and output channel. A key of keyboard 0 goes out on channel 10, and one of
    // keyboard 1 goes out twice, on channels 11 and 12.
    workstation->setMultitimbralSettings({{0, 10}, {1, 11}, {1, 12}});
    const auto external = add(*first, -1, 0, 127, WsChannelType::ExternalInstrument);
    perform(*first);
    EXPECT_EQ(play({0x95, 60, 100}), "1:95 60 100, 5:99 60 100") << "the external instrument has no port yet";
    // Port and channel of the external instrument are set after perform() and still count for the
    // next note.
    external->MIDIOutputPort = WsMIDIPortReference {WsMIDIPortReference::Hardware, 9};
    external->MIDIOutputChannel = 16;
    EXPECT_EQ(play({0x90, 60, 100}), "1:90 60 100, 9:9f 60 100, 5:99 60 100");
    EXPECT_EQ(play({0x90, 60, 100}, lower), "");
    EXPECT_EQ(play({0x91, 60, 100}, lower), "2:91 60 100, 5:9a 60 100, 5:9b 60 100");
    EXPECT_EQ(play({0x91, 60, 100}, WsMIDIPortReference::all()), "");
    // The note began on channel 16, so its note-off must go there as well (8f) and not to the new
    // channel 1.
    external->MIDIOutputChannel = 1;
    EXPECT_EQ(play({0x85, 60, 0}), "1:85 60 0") << "the workstation's key is still held on channel 1";
    // Keys on channels 6 and 1 both played the workstation's note on channel 10. The first
    // note-off waited, and now two of them end the two note-ons.
    EXPECT_EQ(play({0x80, 60, 0}), "5:89 60 0, 1:80 60 0, 9:8f 60 0, 5:89 60 0");
}

TEST_F(Parts, playFromAllInputsWhenTheirKeyboardHasGoneAndOnlyLampsAreLeft)
{
    setup = make<WsHardwareSetup>();
    const auto keyboard = std::make_shared<WsPluginIdentity>();
    const auto lamp = std::make_shared<WsPluginIdentity>();
    for (const auto& identity : {keyboard, lamp}) {
        setup->addKeyboardIdentity(identity);
        setup->setPluginIdentityForController(identity, WsController(lower, 3, 0, WsController::KeyboardRange));
    }
    // Both were tied to the same port and channel. The lamp stays in the list, so the setup is not
    // empty and still keeps other ports from playing.
    setup->removeKeyboardIdentity(keyboard);
    add(*first, 1);
    perform(*first);
    EXPECT_EQ(play({0x90, 60, 100}), "") << "there may be another keyboard for other strips";
    setup->setHasOnlyLamps(true);
    // The player works with the performance made earlier, so the changed setup needs a new one
    // before it counts.
    perform(*first);
    EXPECT_EQ(play({0x90, 60, 100}), "1:90 60 100");
}

TEST_F(Parts, anOutsideInstrumentGetsItsProgramOnceAndBeforeItsNotes)
{
    add(*first, 1);
    // Does not run requests, unlike perform(). The next message has to bring the program change
    // out first, or its note would still sound with the old program.
    const auto performWith = [&](std::vector<OutsideInstrument> programs) {
        auto performance = makePerformance(first.get(), concert.get(), nullptr);
        performance->outsideInstruments = std::move(programs);
        player.perform(std::move(performance));
    };
    const OutsideInstrument strings {.channelNumber = 1, .destination = {.port = lower, .channel = 5}, .program = 48};
    const OutsideInstrument organ {.channelNumber = 2, .destination = {.port = lower, .channel = 5}, .program = 19};
    performWith({strings});
    EXPECT_EQ(play({0x90, 60, 100}), "2:c4 48 0, 1:90 60 100");
    // The same instrument with the same program is already set there, so nothing is sent while key
    // 60 is held.
    performWith({strings});
    EXPECT_EQ(play({0x80, 60, 0}), "1:80 60 0") << "a program that is chosen again might end its notes";
    performWith({organ});
    // Two changes follow each other without a message between them. Just one program is sent, and
    // it is 19, not a 48 before it.
    performWith({strings, organ});
    EXPECT_EQ(play({0x90, 60, 100}), "2:c4 19 0, 1:90 60 100");
    // A patch without outside instruments forgets what was set. The program goes out again when
    // the instrument returns, as it may have been changed by then.
    performWith({});
    EXPECT_EQ(play({0x80, 60, 0}), "1:80 60 0");
    performWith({strings});
    EXPECT_EQ(play({0x90, 60, 100}), "2:c4 48 0, 1:90 60 100");
}

// Each patch has a channel strip of its own for the instrument.
TEST_F(Parts, aHeldNoteOfAnOutsideInstrumentIsNotCutOffByItsOwnProgram)
{
    const PartDestination destination {.port = lower, .channel = 5};
    const auto performWith = [&](uint32_t channelNumber, int32_t program, std::vector<OutsideValue> values = {}) {
        auto performance = makePerformance(first.get(), concert.get(), nullptr);
        performance->outsideInstruments = {
            {.channelNumber = channelNumber, .destination = destination, .program = program}};
        performance->outsideValues = std::move(values);
        player.perform(std::move(performance));
        player.runRequests();
        return take();
    };
    const auto synthesizer = add(*first, -1, 0, 127, WsChannelType::ExternalInstrument);
    synthesizer->MIDIOutputPort = destination.port;
    synthesizer->MIDIOutputChannel = destination.channel;
    EXPECT_EQ(performWith(1, 48), "2:c4 48 0");
    for (const auto& [down, up] :
        {std::pair {Message {0x90, 60, 100}, Message {0x80, 60, 0}}, {{0xB0, 64, 127}, {0xB0, 64, 0}}}) {
        play(down);
        // The channel number is another one but destination and program are the same. As long as a
        // key or the pedal holds a note there, the program is kept back, since it could cut the
        // note off.
        EXPECT_EQ(performWith(2, 48), "");
        EXPECT_EQ(performWith(1, 48), "");
        play(up);
        EXPECT_EQ(performWith(2, 48), "2:c4 48 0") << "somebody may have chosen another one by hand";
    }
    play({0x90, 60, 100});
    // A different program is sent even while the key is held, because the new patch could not
    // sound right without it.
    EXPECT_EQ(performWith(1, 19), "2:c4 19 0");
    const std::vector<OutsideValue> bank = {{destination, eventFromMessage(0xB4, 0, 6)}};
    // Bank 6 makes program 19 another sound, so both are sent, the bank first since it takes
    // effect with the program change that follows. With bank and program repeated for the other
    // channel number, the program is left out again.
    EXPECT_EQ(performWith(2, 19, bank), "2:b4 0 6, 2:c4 19 0");
    EXPECT_EQ(performWith(1, 19, bank), "2:b4 0 6") << "the same sound again";
}

TEST_F(Parts, anOutsideInstrumentGetsItsBankFirstAndAllItsValuesWhenItComesBack)
{
    const PartDestination destination {.port = lower, .channel = 5};
    const auto performWith = [&](int32_t connection, bool restoresValues) {
        auto performance = makePerformance(first.get(), concert.get(), nullptr);
        performance->outsideInstruments = {
            {.channelNumber = 1, .destination = destination, .program = 48, .connection = connection}};
        // The volume stands before the bank on purpose. In each expected text the bank comes ahead
        // of the program and the volume after it.
        performance->outsideValues = {
            {destination, eventFromMessage(0xB4, midi::Volume, 90)}, {destination, eventFromMessage(0xB4, 0, 6)}};
        performance->restoresValues = restoresValues;
        player.perform(std::move(performance));
        player.runRequests();
        return take();
    };
    EXPECT_EQ(performWith(1, true), "2:b4 0 6, 2:c4 48 0") << "the mappings send the volume by themselves";
    EXPECT_EQ(performWith(1, false), "");
    // A new connection number means that the instrument was away. It first gets pedal up and all
    // notes off, then everything it should have, although nothing in the patch has changed.
    EXPECT_EQ(performWith(2, false), "2:b4 64 0, 2:b4 123 0, 2:b4 0 6, 2:c4 48 0, 2:b4 7 90")
        << "it may have missed what was let go";
    player.renewOutsideInstruments();
    player.runRequests();
    EXPECT_EQ(take(), "2:b4 0 6, 2:c4 48 0, 2:b4 7 90");

    const auto performWithout = [&](int32_t connection) {
        auto performance = makePerformance(first.get(), concert.get(), nullptr);
        performance->outsidePorts = {{lower, connection}};
        player.perform(std::move(performance));
        player.runRequests();
        return take();
    };
    EXPECT_EQ(performWithout(2), "");
    // The port came back while no instrument of the patch used it. Its old notes end at this
    // point, so the later return to the instrument at 788 brings its values but no second all
    // notes off.
    EXPECT_EQ(performWithout(3), "2:b4 64 0, 2:b4 123 0") << "while a patch without it is played";
    EXPECT_EQ(performWithout(3), "");
    EXPECT_EQ(performWith(3, false), "2:b4 0 6, 2:c4 48 0, 2:b4 7 90");
}

TEST_F(Parts, anOutsideInstrumentGetsThePedalAgainAfterItsProgram)
{
    const auto synthesizer = add(*first, 1, 0, 127, WsChannelType::ExternalInstrument);
    synthesizer->MIDIOutputPort = lower;
    synthesizer->MIDIOutputChannel = 5;
    synthesizer->controllerTransformIn = midi::Expression;
    synthesizer->controllerTransformOut = 74;
    const auto performWith = [&](const WsNodeEngine& node, std::vector<OutsideInstrument> programs) {
        auto performance = makePerformance(&node, concert.get(), nullptr);
        performance->outsideInstruments = std::move(programs);
        player.perform(std::move(performance));
        player.runRequests();
        return take();
    };
    const OutsideInstrument strings {.channelNumber = 1, .destination = {.port = lower, .channel = 5}, .program = 48};
    performWith(*first, {strings});
    // The transform turns the pedal into controller 74, and what is repeated after a program
    // change is this output, not controller 11.
    EXPECT_EQ(play({0xB0, 11, 90}), "2:b4 74 90");
    EXPECT_EQ(performWith(*first, {strings}), "");
    EXPECT_EQ(performWith(*second, {}), "");
    // The instrument was left out for one patch and gets its program again. A program change may
    // reset controllers, so the pedal's value has to follow it.
    EXPECT_EQ(performWith(*first, {strings}), "2:c4 48 0, 2:b4 74 90");
    player.renewOutsideInstruments();
    player.runRequests();
    EXPECT_EQ(take(), "2:c4 48 0, 2:b4 74 90");

    const auto sameSynthesizer = add(*second, 2, 0, 127, WsChannelType::ExternalInstrument);
    sameSynthesizer->MIDIOutputPort = lower;
    sameSynthesizer->MIDIOutputChannel = 5;
    synthesizer->controllerTransformOut = midi::Expression;
    // The program stays, but the pedal now moves controller 11 instead of 74, which has never had
    // its position.
    EXPECT_EQ(performWith(*first, {strings}), "2:b4 11 90");
    const OutsideInstrument organ {.channelNumber = 2, .destination = {.port = lower, .channel = 5}, .program = 19};
    EXPECT_EQ(performWith(*second, {organ}), "2:c4 19 0, 2:b4 11 90") << "another patch has its own channel for it";
    EXPECT_EQ(performWith(*first, {strings}), "2:c4 48 0, 2:b4 11 90");
    sameSynthesizer->shouldFilterExpression = true;
    // Strip 2 filters expression, so the pedal cannot raise what the other patch left at 90. The
    // instrument gets the full 127 instead, after its program.
    EXPECT_EQ(performWith(*second, {organ}), "2:c4 19 0, 2:b4 11 127") << "the pedal could not bring it back";
    EXPECT_EQ(performWith(*first, {strings}), "2:c4 48 0, 2:b4 11 90");
}

// They all send to one port and channel, each of them all values.
TEST_F(Parts, aPatchWithThousandsOfValuesForOutsideInstrumentsDoesNotFloodThem)
{
    auto performance = makePerformance(first.get(), concert.get(), nullptr);
    const PartDestination destination {.port = lower, .channel = 5};
    constexpr uint32_t numInstruments = 100;
    // Each instrument has a number and a program of its own, so none of the programs can be left
    // out as a repetition.
    for (uint32_t number = 1; number <= numInstruments; ++number)
        performance->outsideInstruments.push_back({number, destination, int32_t(number)});
    performance->outsideValues.assign(1000, {destination, eventFromMessage(0xB0, 0, 7)});
    player.perform(std::move(performance));
    player.runRequests();
    // Each message in the text has exactly one colon. The values stop at the limit, while all 100
    // program changes still get through.
    const auto numSent = size_t(std::ranges::count(take(), ':'));
    EXPECT_EQ(numSent, mostOutsideValues + numInstruments);
}

TEST_F(Parts, anOutsideInstrumentThatComesBackEndsOnlyWhatWasLetGoMeanwhile)
{
    const auto synthesizer = add(*first, 1, 0, 127, WsChannelType::ExternalInstrument);
    synthesizer->MIDIOutputPort = lower;
    synthesizer->MIDIOutputChannel = 5;
    const auto connect = [&](int32_t connection) {
        auto performance = makePerformance(first.get(), concert.get(), nullptr);
        performance->outsideInstruments = {
            {.channelNumber = 1, .destination = {.port = lower, .channel = 5}, .connection = connection}};
        player.perform(std::move(performance));
        player.runRequests();
        return take();
    };
    connect(1);
    EXPECT_EQ(play({0x90, 60, 100}), "2:94 60 100");
    play({0x90, 64, 100});
    play({0x80, 64, 0});  // which its cable has lost
    const auto sentAgain = connect(2);
    // Key 64 was let go before the connection changed, and its note-off is repeated. Key 60 is
    // still down, so neither a note-off of its own nor an all notes off may reach it.
    EXPECT_THAT(sentAgain, testing::HasSubstr("2:84 64 0"));
    EXPECT_THAT(sentAgain, testing::Not(testing::HasSubstr("2:84 60 ")));
    EXPECT_THAT(sentAgain, testing::Not(testing::HasSubstr("2:b4 123 ")));
}

TEST_F(Parts, controllersAreFilteredAndTransformed)
{
    const auto channel = add(*first, 1);
    perform(*first);
    const std::tuple<std::atomic<bool>*, Message, Message> filters[] = {
        {&channel->shouldFilterPitchBend, {0xE0, 1, 2}, {0xE0, 0, 64}},
        {&channel->shouldFilterSustain, {0xB0, 64, 127}, {0xB0, 64, 0}},
        {&channel->shouldFilterModulation, {0xB0, 1, 2}, {0xB0, 1, 0}},
        {&channel->shouldFilterExpression, {0xB0, 11, 2}, {0xB0, 11, 0}},
        {&channel->shouldFilterAftertouch, {0xD0, 2, 0}, {0xD0, 0, 0}},
    };
    // There is no perform() in this loop: the filters count for the next message. Each one has to
    // stop its own controller and let it through again once it is off.
    for (const auto& [filter, message, rest] : filters) {
        *filter = true;
        EXPECT_EQ(play(message), "");
        *filter = false;
        EXPECT_NE(play(message), "");
        EXPECT_NE(play(rest), "");
    }
    channel->shouldFilterAftertouch = true;
    play({0x90, 60, 100});
    EXPECT_EQ(play({0xA0, 60, 100}), "");
    transformed.clear();
    channel->controllerTransformIn = 4;
    channel->controllerTransformOut = 74;
    EXPECT_EQ(play({0xB0, 4, 100}), "1:b0 74 100");
    channel->setTransformGraphData(convertGraph({{0, 1}, {1, 0}}, 128));
    // The graph is turned upside down over 128 steps, so 100 becomes 127 - 100 = 27. Controller 11
    // is not the one transformed and passes unchanged.
    EXPECT_EQ(play({0xB0, 4, 100}), "1:b0 74 27");
    EXPECT_EQ(play({0xB0, 11, 100}), "1:b0 11 100");
    // Only the two moves of controller 4 were reported, not that of controller 11. A report has
    // the value as played, 100, next to the one sent, 27 on controller 74.
    ASSERT_EQ(transformed.size(), 2U);
    EXPECT_EQ(transformed[1].first.value(), 100);
    EXPECT_EQ(transformed[1].second.controllerID(), 74);
    EXPECT_EQ(transformed[1].second.value(), 27);
}

TEST_F(Parts, programChangesSelectPatchesOnTheirPort)
{
    add(*first, 1);
    concert->setProgramChangePort(upper);
    concert->setProgramChangeChannel(3);
    perform(*first);
    EXPECT_EQ(play({0xC2, 7, 0}), "");
    // Until the request is answered, messages from this port wait, and the next program change
    // would not come through.
    answer();
    // Another channel or another port makes it an ordinary program change, which goes to the parts
    // like other messages.
    EXPECT_EQ(play({0xC1, 8, 0}), "1:c1 8 0");
    EXPECT_EQ(play({0xC2, 9, 0}, lower), "1:c2 9 0");
    EXPECT_EQ(programs, std::vector {7});
}

TEST_F(Parts, theBankOfAProgramChangeThatSelectsPatchesGetsToNoInstrumentOutside)
{
    const auto synthesizer = add(*first, 1, 0, 127, WsChannelType::ExternalInstrument);
    synthesizer->MIDIOutputPort = lower;
    synthesizer->MIDIOutputChannel = 1;
    concert->setProgramChangeChannel(3);
    perform(*first);
    // Controllers 0 and 32 choose the bank for a program change that never reaches the instrument.
    // Passed on, they would change what a later program means there.
    EXPECT_EQ(play({0xB2, 0, 5}) + play({0xB2, 32, 6}), "");
    EXPECT_EQ(play({0xB0, 0, 5}), "2:b0 0 5") << "another channel, whose program changes get there, too";
    // Given to the parts directly, the same kind of message does get there: the bank is held back
    // on the way from the port, not in the parts.
    player.playInParts(MIDIInput::forKeyboard(-1, 3), eventFromMessage(0xB2, 0, 7));
    EXPECT_EQ(take(), "2:b0 0 7");
}

TEST_F(Parts, whatFollowsAProgramChangeOnItsPortWaitsForTheNewParts)
{
    add(*first, 1);
    add(*second, 2);
    perform(*first);
    play({0x90, 50, 100});
    // The second program change waits as well, so there are two changes with notes after each.
    // Nothing comes out and just the first one has been requested.
    for (const Message message : {Message {0xC0, 2}, {0x80, 50, 0}, {0x90, 60, 100}, {0xC0, 1}, {0x90, 61, 100}})
        EXPECT_EQ(play(message), "");
    EXPECT_EQ(play({0x90, 70, 100}, lower), "1:90 70 100") << "another port";
    perform(*second);
    // The note-off goes to strip 1, where note 50 began, and the note to the new strip 2. Playing
    // stops at the second program change, which becomes the next request and needs an answer of
    // its own.
    EXPECT_EQ(answer(), "1:80 50 0, 2:90 60 100") << "up to the next change";
    EXPECT_EQ(programs, (std::vector {2, 1}));
    perform(*first);
    EXPECT_EQ(answer(), "1:90 61 100");

    play({0xC0, 2});
    play({0x90, 62, 100});
    // Drops what is waiting for this port. The late answer then finds nothing to play.
    player.endPort(upper);
    take();
    EXPECT_EQ(answer(), "") << "a note of a port that has gone would never end";
}

TEST_F(Parts, aProgramChangeThatIsDeferredOrNotAnsweredHoldsNothingUp)
{
    add(*first, 1);
    first->setDefersPatchChange(true);
    perform(*first);
    play({0xC0, 2});
    EXPECT_EQ(play({0x90, 60, 100}), "") << "no key is held, so the change is not deferred";
    // Nobody answers this request. Running the requests repeatedly shows that the wait ends by
    // itself after some time and the note is played in the old parts.
    EXPECT_TRUE(eventually([&] { return !sent.empty(); }, [&] { player.runRequests(); }));
    EXPECT_EQ(take(), "1:90 60 100");

    play({0xC0, 2});
    // Key 60 is held now and the patch defers changes, so the program change does not make later
    // notes wait.
    EXPECT_EQ(play({0x90, 61, 100}), "1:90 61 100");
}

TEST_F(Parts, aSustainPedalThatIsDownReachesTheNewPatch)
{
    add(*second, 2);
    add(*second, 3)->shouldFilterSustain = true;
    perform(*first);
    // The pedal is remembered although no channel could take it, which is why the next patch gets
    // it.
    EXPECT_EQ(play({0xB0, 64, 127}), "") << "a patch without channels";
    perform(*second);
    // Strip 3 filters the pedal and must not get it through the change of patch either.
    EXPECT_EQ(take(), "2:b0 64 127");
    perform(*second);
    EXPECT_EQ(take(), "") << "only once";
    perform(*first);
    // The pedal goes up while the other patch plays. Strip 2 got the press and must get the
    // release, so there is nothing left to send on the way back.
    EXPECT_EQ(play({0xB0, 64, 0}), "2:b0 64 0");
    perform(*second);
    EXPECT_EQ(take(), "");

    perform(*first);
    play({0xB0, 64, 127});
    player.endPort(upper);
    perform(*second);
    EXPECT_EQ(take(), "") << "the pedal went with its port";
}

TEST_F(Parts, aSoftPedalThatIsDownReachesTheNewPatchButNoSostenutoPedal)
{
    add(*first, 1);
    add(*second, 2);
    perform(*first);
    EXPECT_EQ(play({0xB0, 66, 127}), "1:b0 66 127");
    EXPECT_EQ(play({0xB0, 67, 100}), "1:b0 67 100");
    EXPECT_EQ(play({0xB0, 64, 0}), "1:b0 64 0") << "leaves the other pedals alone";
    perform(*second);
    // The soft pedal, 67, goes along. Sostenuto, 66, holds just the notes that were down when it
    // was pressed, so it would mean nothing to a new patch.
    EXPECT_EQ(take(), "2:b0 67 100");
    play({0xB0, 67, 0});
    perform(*first);
    // Strip 1 was sent the release while the second patch was playing, because it had been sent
    // the press.
    EXPECT_EQ(take(), "");
}

TEST_F(Parts, aPedalThatIsDownAndPressureDoNothingInAPatchWhereTheyHaveAnotherTask)
{
    // Sends its output nowhere, so the texts show what the parts do and nothing of what the
    // mappings do.
    MappingPlayer mappings(player, {.send = [](const auto&...) {}, .report = [] {}});
    const auto pedal = std::make_shared<mapping::Control>();
    pedal->state = std::make_shared<mapping::ControlState>();
    add(*first, 1);
    add(*second, 2);
    const struct {
        int32_t controller;
        Message down, up;
        std::string sentDown, sentUp;
    } cases[] = {{midi::Sustain, {0xB0, 64, 127}, {0xB0, 64, 0}, "1:b0 64 127", "1:b0 64 0"},
        {WsController::ChannelPressure, {0xD0, 127, 0}, {0xD0, 0, 0}, "1:d0 127 0", "1:d0 0 0"}};
    for (const auto& [controller, down, up, sentDown, sentUp] : cases) {
        pedal->controller = WsController(upper, 0, controller, WsController::Absolute);
        perform(*first);
        EXPECT_EQ(play(down), sentDown);
        auto performance = makePerformance(second.get(), concert.get(), setup.get());
        // In this performance the pedal belongs to a mapping. The parts of the second patch must
        // get neither the position it already has nor the release.
        performance->mappings = std::make_shared<mapping::Table>(mapping::Table::Controls {pedal});
        player.perform(std::move(performance));
        player.runRequests();
        EXPECT_EQ(take(), "");
        // Strip 1 got the press under the first patch, so the release must still reach it,
        // although the control now has another task.
        EXPECT_EQ(play(up), sentUp);
    }
}

TEST_F(Parts, aSustainPedalMadeByTheTransformComesUpInItsOwnPatch)
{
    const auto channel = add(*first, 1);
    channel->controllerTransformOut = 64;
    for (const uint8_t controller : {1, 4, 67}) {
        channel->controllerTransformIn = controller;
        perform(*first);
        take();
        EXPECT_EQ(play({0xB0, controller, 127}), "1:b0 64 127");
        // What counts is the output: a wheel that the transform turns into sustain holds notes
        // like a real pedal and defers patch changes.
        EXPECT_TRUE(player.isHolding());
        perform(*second);
        // The second patch has no such transform, so the release must go through that of the
        // former one to arrive as controller 64.
        EXPECT_EQ(play({0xB0, controller, 0}), "1:b0 64 0");
        EXPECT_FALSE(player.isHolding());
    }
}

TEST_F(Parts, aHeldNoteFollowsBreathAndBellowsIntoTheNextPatchAlsoThroughItsTransform)
{
    const auto channel = add(*first, 1);
    const std::tuple<uint8_t, uint8_t, TransformGraph, const char*, const char*> cases[] = {
        {2, 11, {}, "1:b0 11 40", "1:b0 11 0"},
        {2, 11, {{0, 1}, {1, 0}}, "1:b0 11 87", "1:b0 11 127"},
        {11, 11, {{0, 0}, {1, 1}}, "1:b0 11 40", "1:b0 11 0"},
        {4, 1, {}, "1:b0 1 40", "1:b0 1 0"},
        {11, 2, {{0, 0}, {1, 0.5}}, "1:b0 2 20", "1:b0 2 0"},
    };
    for (const auto& [from, to, graph, softer, silent] : cases) {
        channel->controllerTransformIn = from;
        channel->controllerTransformOut = to;
        // An empty list means no graph, and the value then changes only its controller number.
        channel->setTransformGraphData(graph.empty() ? std::vector<double>() : convertGraph(graph, 128));
        perform(*first);
        play({0xB0, from, 100});
        EXPECT_EQ(play({0x90, 60, 100}), "1:90 60 100");
        perform(*second);
        EXPECT_EQ(play({0xB0, from, 40}), softer) << int(from) << " as " << int(to);
        EXPECT_EQ(play({0xB0, from, 0}), silent) << int(from) << " as " << int(to);
        EXPECT_EQ(play({0x80, 60, 0}), "1:80 60 0");
        // With its key up, the former strip no longer follows, and the second patch has no
        // channels.
        EXPECT_EQ(play({0xB0, from, 50}), "") << int(from) << " as " << int(to);
    }
}

TEST_F(Parts, breathThatStandsStillReachesTheNewPatch)
{
    add(*first, 1);
    add(*second, 2);
    const auto transforming = add(*second, 3);
    transforming->controllerTransformIn = midi::Breath;
    transforming->controllerTransformOut = midi::Expression;
    perform(*first);
    EXPECT_EQ(play({0xB0, 2, 80}), "1:b0 2 80");
    perform(*second);
    // The position is sent as each new strip would have got it live: plain for strip 2 and as
    // controller 11 for strip 3.
    EXPECT_EQ(take(), "2:b0 2 80, 3:b0 11 80");
    EXPECT_EQ(play({0xB0, 2, 0}), "2:b0 2 0, 3:b0 11 0, 1:b0 2 0");
    add(*first, 4);
    perform(*first);
    // Breath at 0 is its rest. If it were sent as a start value, strip 4 would fall silent for a
    // keyboard that has no breath controller.
    EXPECT_EQ(take(), "") << "a wind controller that rests silences no keyboard";
    perform(*second);
    play({0xB0, 2, 80});
    EXPECT_EQ(play({0xD0, 70, 0}), "2:d0 70 0, 3:d0 70 0") << "the same breath as pressure";
    perform(*first);
    // Two controllers are caught up in the order in which they were moved, breath first and then
    // pressure.
    EXPECT_EQ(take(), "1:b0 2 80, 4:b0 2 80, 1:d0 70 0, 4:d0 70 0");
    play({0xB0, 121, 0});
    take();
    perform(*second);
    EXPECT_EQ(take(), "") << "the keyboard has reset it";
    play({0xD0, 70, 0});
    player.endPort(upper);
    take();
    perform(*first);
    EXPECT_EQ(take(), "") << "it was unplugged";
    play({0xD0, 70, 0});
    player.letGo({upper, 1}, eventFromMessage(midi::ChannelPressure).onChannel(1), true);
    take();
    perform(*second);
    EXPECT_EQ(take(), "") << "the mouse has left it on the screen, but the player has blown since";
}

TEST_F(Parts, channelsBeginWithTheLastValueOfTheExpressionPedal)
{
    add(*first, 1);
    const auto filtering = add(*first, 2);
    add(*second, 3);
    perform(*first);
    EXPECT_EQ(play({0xB0, 11, 0}), "1:b0 11 0, 2:b0 11 0");
    filtering->shouldFilterExpression = true;
    perform(*second);
    // The pedal is fully closed, and unlike breath at rest this is passed on: a strip that started
    // at full level would be too loud until the pedal moved.
    EXPECT_EQ(take(), "3:b0 11 0");
    play({0xB0, 11, 127});
    add(*first, 4);
    perform(*first);
    // Strip 2 filters the pedal now but was left at 0 by it, so its expression is restored first.
    // Strips 1 and 4 then get the current position.
    EXPECT_EQ(take(), "2:b0 11 127, 1:b0 11 127, 4:b0 11 127");
    perform(*second);
    EXPECT_EQ(take(), "") << "it has the last value";

    play({0xB0, 11, 5});
    // A panic also forgets the positions of the pedals. The 5 sent before it must not turn down
    // the next patch.
    player.endAll();
    perform(*first);
    EXPECT_EQ(take(), "") << "after a panic";

    play({0xB0, 1, 127});
    // Nothing takes this output away, so it is returned and dropped together with that of the next
    // message.
    perform(*second);
    play({0xB0, 1, 0});
    perform(*first);
    EXPECT_EQ(take(), "1:b0 1 0, 2:b0 1 0, 4:b0 1 0") << "the modulation wheel, too";
}

TEST_F(Parts, anExternalInstrumentKeepsItsExpressionAfterAPanicInAnotherPatch)
{
    MappingPlayer mappings(player, {.send = [](const auto&...) {}, .report = [] {}});
    const auto pedal = std::make_shared<mapping::Control>();
    pedal->controller = WsController(upper, 0, midi::Expression, WsController::Absolute);
    // Lets the pedal reach the parts although a mapping control exists for it. It has no mappings
    // itself.
    pedal->passesWithoutMappings = true;
    pedal->state = std::make_shared<mapping::ControlState>();
    const auto changeTo = [&](const WsNodeEngine& node) {
        auto performance = makePerformance(&node, concert.get(), setup.get());
        performance->mappings = std::make_shared<mapping::Table>(mapping::Table::Controls {pedal});
        player.perform(std::move(performance));
        player.runRequests();
        return take();
    };
    const auto synth = add(*first, -1, 0, 127, WsChannelType::ExternalInstrument);
    synth->MIDIOutputPort = {WsMIDIPortReference::Hardware, 9};
    synth->MIDIOutputChannel = 1;
    changeTo(*first);
    EXPECT_EQ(play({0xB0, 11, 60}), "9:b0 11 60");
    changeTo(*second);
    player.endAll();
    player.runRequests();
    // The instrument is still at the 60 it was last sent. The panic happened while another patch
    // was playing and must lead neither to a repeated 60 nor to a reset to 127.
    EXPECT_EQ(changeTo(*first), "");
}

TEST_F(Parts, channelsThatAPedalCanNoLongerMoveComeToRest)
{
    const auto channel = add(*first, 1);
    perform(*first);
    play({0xB0, 11, 10});
    play({0xB0, 1, 100});
    // The filters would keep the strip from ever leaving 10 and 100. It is brought to rest
    // instead, 127 for expression and 0 for modulation.
    channel->shouldFilterExpression = true;
    channel->shouldFilterModulation = true;
    perform(*first);
    EXPECT_EQ(take(), "1:b0 11 127, 1:b0 1 0");
    // Filtered, but remembered: when the filter goes, the strip gets 20 and not its old value.
    EXPECT_EQ(play({0xB0, 11, 20}), "");
    perform(*first);
    EXPECT_EQ(take(), "") << "only once";
    channel->shouldFilterExpression = false;
    perform(*first);
    EXPECT_EQ(take(), "1:b0 11 20");

    for (const int volumeOrPan : {7, 10}) {
        channel->controllerTransformOut = volumeOrPan;
        perform(*first);
        // With the transform set to volume, controller 11 is no longer moved and goes back to 127
        // once. With pan it is already there, so nothing is sent. Volume and pan have a fader and
        // do not jump to the pedal's position.
        EXPECT_EQ(take(), volumeOrPan == 7 ? "1:b0 11 127" : "") << "the fader stays where it is until the pedal moves";
    }
    channel->controllerTransformOut = 64;
    perform(*first);
    EXPECT_EQ(play({0xB0, 11, 127}), "1:b0 64 127");
    channel->controllerTransformOut = 74;
    perform(*first);
    // The transform had pressed sustain, and no pedal can lift it any more once the output is 74.
    // Without this release the notes would hang.
    EXPECT_EQ(take(), "1:b0 64 0");
    EXPECT_FALSE(player.isHolding());
    channel->controllerTransformOut = 64;
    perform(*first);
    // Sustain is now held twice, by its own pedal and through the transform. When the transform
    // goes, the pedal itself still holds it.
    play({0xB0, 64, 127});
    play({0xB0, 11, 127});
    channel->controllerTransformOut = 74;
    perform(*first);
    EXPECT_EQ(take(), "") << "the sustain pedal is still down";
    EXPECT_EQ(play({0xB0, 64, 0}), "1:b0 64 0");
    EXPECT_EQ(play({0xB0, 11, 20}), "1:b0 74 20");
    channel->controllerTransformIn = 4;
    channel->controllerTransformOut = 11;
    play({0xB0, 4, 30});
    channel->controllerTransformIn = 11;
    perform(*first);
    // What controller 4 left in the strip is cleared first. Then comes 20, where the pedal on
    // controller 11 stands.
    EXPECT_EQ(take(), "1:b0 11 127, 1:b0 11 20");

    setup = make<WsHardwareSetup>();
    for (const auto port : {upper, lower}) {
        const auto identity = std::make_shared<WsPluginIdentity>();
        setup->addKeyboardIdentity(identity);
        setup->setPluginIdentityForController(identity, WsController(port, 0, 0, WsController::KeyboardRange));
    }
    perform(*first);
    EXPECT_EQ(take(), "");
    const auto layer = channel->keyboardLayer();
    first->removeLayerOnKeyboardNumber(layer, 0);
    layer->setKeyboardIndex(1);
    // The strip now belongs to the keyboard on the lower port, and positions from the upper port
    // do not apply to it.
    first->insertLayerAtIndexOnKeyboardNumber(layer, 0, 1);
    perform(*first);
    EXPECT_EQ(take(), "1:b0 11 127, 1:b0 4 0") << "the other keyboard has pedals of its own";
}

TEST_F(Parts, aKeyboardThatReplacesAnotherIsNotSilencedByThePedalOfTheFormer)
{
    add(*first, 1);
    const auto connect = [&](WsMIDIPortReference port) {
        const auto identity = std::make_shared<WsPluginIdentity>();
        // A new setup each time, so the former keyboard is not merely joined by the next one but
        // gone.
        setup = make<WsHardwareSetup>();
        setup->addKeyboardIdentity(identity);
        setup->setPluginIdentityForController(identity, WsController(port, 0, 0, WsController::KeyboardRange));
        perform(*first);
        return take();
    };
    connect(upper);
    play({0xB0, 11, 0});
    player.endPort(upper);
    // The port is the same, so its pedal is still taken to be at 0 and the strip stays there. With
    // another port nothing could open it again, and it is restored.
    EXPECT_EQ(connect(upper), "") << "its cable was loose";
    EXPECT_EQ(connect(lower), "1:b0 11 127");

    add(*second, 2);
    connect(WsMIDIPortReference::all());
    perform(*second);
    play({0xB0, 11, 0});
    perform(*first);
    play({0xB0, 11, 20});
    play({0xB0, 11, 90}, lower);
    play({0xB0, 11, 0});
    player.endPort(upper);
    EXPECT_EQ(take(), "") << "its cable may be loose";
    // Says that the pedal will not come back, which endPort() leaves open. The strip returns to
    // 127 and then takes 90, the last position of the other keyboard's pedal.
    player.forgetPedals(upper);
    EXPECT_EQ(take(), "1:b0 11 127, 1:b0 11 90") << "the other keyboard has a pedal, too";
    perform(*second);
    EXPECT_EQ(take(), "2:b0 11 127, 2:b0 11 90");
    play({0xB0, 11, 30});
    perform(*first);
    EXPECT_TRUE(take().ends_with("1:b0 11 30")) << "it has come back";
}

TEST_F(Parts, aPedalThatMovesTheLevelThroughTheTransformLeavesNoStripSilent)
{
    const auto channel = add(*first, 1);
    channel->controllerTransformIn = 64;
    // Each row has an old output of the sustain pedal, then what is sent when the output becomes
    // 74 while the pedal is down, then what follows when it comes up. Sostenuto still needs its
    // release, volume and pan stay with their faders, and expression is restored at once.
    const std::tuple<int, const char*, const char*> formers[] = {{66, "", "1:b0 66 0, 1:b0 74 0"},
        {7, "", "1:b0 74 0"}, {10, "", "1:b0 74 0"}, {11, "1:b0 11 127, 1:b0 74 127", "1:b0 74 0"}};
    for (const auto& [former, whenChanged, whenReleased] : formers) {
        channel->controllerTransformOut = former;
        perform(*first);
        play({0xB0, 64, 127});
        channel->controllerTransformOut = 74;
        perform(*first);
        EXPECT_EQ(take(), whenChanged);
        EXPECT_EQ(play({0xB0, 64, 0}), whenReleased);
    }
    channel->controllerTransformOut = 11;
    perform(*first);
    play({0xB0, 64, 127});
    EXPECT_EQ(play({0xB0, 64, 0}), "1:b0 11 0");
    perform(*second);
    perform(*first);
    EXPECT_EQ(take(), "") << "nothing has changed";
    channel->controllerTransformIn = 11;
    perform(*first);
    // The pedal left expression at 0 through the transform. As controller 64 no longer moves it,
    // the strip would remain silent.
    EXPECT_EQ(take(), "1:b0 11 127") << "the pedal was up";
    channel->controllerTransformIn = 64;
    for (const auto& [output, whenUnplugged] : {std::pair {11, "1:b0 11 127"}, {7, ""}}) {
        channel->controllerTransformOut = output;
        play({0xB0, 64, 127});
        player.endPort(upper);
        // With its port gone, nothing can raise the expression again, so it is restored. Volume is
        // left alone.
        EXPECT_EQ(take(), whenUnplugged);
    }
}

TEST_F(Parts, aChannelTakesTheLatestPositionOfWhatStillMovesIt)
{
    const auto channel = add(*first, 1);
    // Looks only at the end of what is sent, because a strip may first be brought to rest or get
    // older positions. The last value is the one that stays.
    const auto endsWith = [&](const std::string& end) {
        perform(*first);
        const auto all = take();
        EXPECT_TRUE(all.ends_with(end)) << all;
    };
    perform(*first);
    play({0xB0, 11, 90}, upper);
    play({0xB0, 11, 40}, lower);
    play({0xB0, 11, 100}, upper);
    channel->shouldFilterExpression = true;
    endsWith("1:b0 11 127");
    channel->shouldFilterExpression = false;
    // Two pedals move the strip, and the latest move counts across both ports: 100 from the upper
    // one came after the 40.
    endsWith("1:b0 11 100");

    channel->controllerTransformIn = 1;
    channel->controllerTransformOut = 11;
    play({0xB0, 1, 30});
    play({0xB0, 11, 77});
    channel->controllerTransformOut = 1;
    // Controller 11 was moved after the wheel. Its 77 wins as long as it may move the strip,
    // whatever the transform does with controller 1.
    endsWith("1:b0 11 77");
    channel->controllerTransformOut = 11;
    endsWith("1:b0 11 77");
    play({0xB0, 4, 20});
    channel->controllerTransformIn = 4;
    play({0xB0, 4, 25});
    channel->controllerTransformIn = 0;
    // Controller 4 stands at 25 and was moved last, but it no longer leads to expression, so the
    // strip falls back to 77. When the transform takes it in again, the 25 returns.
    endsWith("1:b0 11 77");
    channel->controllerTransformIn = 4;
    endsWith("1:b0 11 25");
    play({0xB1, 11, 50});
    channel->controllerTransformIn = 0;
    // This pedal is on channel 2 and its position keeps that channel, hence b1.
    endsWith("1:b1 11 50");
    perform(*first);
    EXPECT_EQ(take(), "") << "only once";
}

TEST_F(Parts, aChannelTakesThePedalsPositionThroughItsNewGraph)
{
    const auto channel = add(*first, 1);
    const auto graph = [&](const TransformGraph& points) {
        channel->setTransformGraphData(convertGraph(points, 128));
        perform(*first);
        return take();
    };
    perform(*first);
    play({0xB0, 11, 127});
    EXPECT_EQ(graph({{0, 0}, {1, 1}}), "") << "nothing has changed";
    EXPECT_EQ(graph({{0, 1}, {1, 0}}), "1:b0 11 0");
    // The stored position is the 127 that was played, not the 0 the last graph made of it, or the
    // way back would give the wrong value.
    EXPECT_EQ(graph({{0, 0}, {1, 1}}), "1:b0 11 127");
    channel->controllerTransformIn = 4;
    play({0xB0, 4, 30});
    play({0xB0, 11, 77});
    // Through the graph, 30 would become 97. The untransformed pedal on controller 11 has moved
    // since, and its 77 is the one that stays.
    EXPECT_TRUE(graph({{0, 1}, {1, 0}}).ends_with("1:b0 11 77")) << "this pedal was moved last";
    channel->controllerTransformOut = 7;
    perform(*first);
    take();
    EXPECT_EQ(graph({{0, 0}, {1, 1}}), "") << "the volume waits until the pedal moves";
}

TEST_F(Parts, sixteenKeysOn64PartsTakeLessThanAMillisecond)
{
    for (int strip = 0; strip < 64; ++strip) {
        const auto layer = add(*first, strip)->keyboardLayer();
        // These graphs leave the velocities as they are, but each note has to go through both of
        // them, so they count in the time.
        layer->setVelocityResponseGraph(defaultTransformGraph());
        layer->setKeyScalingGraph({{0, 0.5}, {1, 0.5}});
    }
    size_t count = 0;
    // A player with the cheapest possible outputs, so that the time measured is its own and not
    // that of writing text.
    PartPlayer fast {{[&](const PartDestination&, const CEv&) { ++count; }, [](auto) {}, [](auto) {}, [] {},
        [](bool) {}, [](const WsController&, const WsController&) {}, [] {}}};
    const uint64_t begin = nanosecondsNow();
    fast.perform(makePerformance(first.get(), nullptr, nullptr));
    RecordProperty("microsecondsToMake", int((nanosecondsNow() - begin) / 1000));
    uint64_t best = ~0ULL;
    // Read after the performance was made, which may allocate. From here on the player must not,
    // as playing happens where waiting for memory could be heard.
    const size_t allocations = g_allocations;
    for (int round = 0; round < 50; ++round) {
        const uint64_t start = nanosecondsNow();
        for (const uint8_t status : {0x90, 0x80})
            for (uint8_t key = 40; key < 56; ++key)
                fast.play(upper, eventFromMessage(status, key, 100));
        // Even rounds press the pedal and odd ones release it. Round 49 is the last, so nothing is
        // held at the end.
        fast.play(upper, eventFromMessage(0xB0, 64, round % 2 ? 0 : 127));
        fast.play(upper, eventFromMessage(0xB0, 11, uint8_t(round)));
        // The best of 50 rounds leaves out those that other work on the machine has slowed down.
        best = std::min(best, nanosecondsNow() - start);
    }
    EXPECT_EQ(g_allocations, allocations);
    // 16 note-ons, 16 note-offs, a pedal and an expression value make 34 events. For 64 parts that
    // is 2176 per round and 108800 in all, so no part may miss one or get one twice.
    EXPECT_EQ(count, size_t(50 * 64 * 34));
    EXPECT_FALSE(fast.isHolding());
    reportTime("34 events through 64 parts", std::chrono::nanoseconds(best), Milliseconds(1));
}
