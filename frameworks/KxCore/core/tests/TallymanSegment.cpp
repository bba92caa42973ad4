/*
 * Checks a shared memory segment through which a client sends commands and Tallyman sends back
 * events and replies. Both ends live in this process: the client creates the segment and Tallyman
 * opens it by key, so what one writes the other reads. Commands and events pass through rings of
 * fixed size, whereas a single reply has to be taken and withdrawn before the next command that
 * asks for one.
 */
#include "frameworks/KxCore/core/TallymanSegment.h"

#include <gtest/gtest.h>
#include <sys/shm.h>
#include <unistd.h>

#include <cerrno>

using namespace tallyman;

namespace {

class TallymanSegment : public testing::Test {
protected:
    TallymanSegment()
    {
        // client is initialised before this body runs, so its key exists by now.
        int error = 0;
        tallyman.emplace(*Segment::open(client.key(), error));
    }
    ~TallymanSegment() override { client.remove(); }

    // A byte as another program could leave it.
    void spoil(size_t offset, uint8_t value)
    {
        // Size and flags of 0 look up the existing segment, which is then attached a second time
        // beside the two ends.
        auto* bytes = static_cast<uint8_t*>(shmat(shmget(client.key(), 0, 0), nullptr, 0));
        bytes[offset] = value;
        shmdt(bytes);
    }

    Segment client = *Segment::create();
    std::optional<Segment> tallyman;
};

TEST_F(TallymanSegment, KeepsCommandsAndEventsInOrderUntilARingIsFull)
{
    // Three rounds send 147 commands through a ring that holds 49, and 27 events through one that
    // holds 9, so the indexes have to wrap.
    for (int round = 0; round < 3; ++round) {
        int numCommands = 0;
        while (client.writeCommand({.code = Command::SetProgress, .object = 7, .number = float(numCommands)}))
            ++numCommands;
        EXPECT_EQ(numCommands, 49);
        for (int i = 0; i < numCommands; ++i)
            EXPECT_EQ(tallyman->readCommand()->number, float(i));
        EXPECT_FALSE(tallyman->readCommand());

        int numEvents = 0;
        while (tallyman->writeEvent({.code = Event::WindowMovedX, .number = double(numEvents)}))
            ++numEvents;
        EXPECT_EQ(numEvents, 9);
        for (int i = 0; i < numEvents; ++i)
            EXPECT_EQ(client.readEvent()->number, double(i));
        EXPECT_FALSE(client.readEvent());
    }
}

TEST_F(TallymanSegment, CutsLongTextsBehindAWholeCharacter)
{
    // The last character takes two bytes, 256 in all. The cut must not leave its first byte alone,
    // so 254 remain.
    client.writeCommand({.code = Command::SetLabel, .text = std::string(254, 'a') + "\u00e9"});
    client.writeCommand({.code = Command::SetLabel, .text = "short"});
    EXPECT_EQ(tallyman->readCommand()->text, std::string(254, 'a'));
    EXPECT_EQ(tallyman->readCommand()->text, "short");
}

TEST_F(TallymanSegment, TakesNoReplyForTheNextOne)
{
    const CommandRecord create {.code = Command::CreateProgressBar};
    for (uint32_t bar = 1; bar < 4; ++bar) {
        ASSERT_TRUE(client.writeCommand(create));
        tallyman->readCommand();
        EXPECT_FALSE(client.takeReply());
        tallyman->writeReply({.object = bar});
        // The client has not taken the reply yet, so it must stay.
        EXPECT_FALSE(tallyman->withdrawTakenReply());
        EXPECT_EQ(client.takeReply()->object, bar);
        EXPECT_FALSE(client.takeReply());
        EXPECT_FALSE(client.writeCommand(create)) << "Tallyman would withdraw its reply at once";
        EXPECT_TRUE(tallyman->withdrawTakenReply());
    }
}

TEST_F(TallymanSegment, SurvivesIndexesThatAreNone)
{
    client.writeCommand({.code = Command::SetProgress});
    // These two bytes are the indexes of the command ring. 50 is the first value past its end and
    // 255 the largest a byte can hold.
    for (const size_t index : {13808, 13809}) {
        spoil(index, 50);
        EXPECT_FALSE(tallyman->readCommand());
        spoil(index, 255);
        EXPECT_FALSE(tallyman->readCommand());
        spoil(index, 0);
    }
    spoil(13809, 200);
    EXPECT_FALSE(client.writeCommand({.code = Command::SetProgress}));
    spoil(205, 10);
    EXPECT_FALSE(client.readEvent());
    EXPECT_FALSE(tallyman->writeEvent({}));
}

TEST_F(TallymanSegment, IsFoundUntilItIsRemoved)
{
    // Removal takes away the key, but both ends remain attached and can still pass a command.
    client.remove();
    int error = 0;
    EXPECT_FALSE(Segment::open(client.key(), error));
    EXPECT_EQ(error, ENOENT);
    EXPECT_TRUE(client.writeCommand({.code = Command::SetProgress, .object = 5}));
    EXPECT_EQ(tallyman->readCommand()->object, 5u);
}

TEST_F(TallymanSegment, IsNotTakenFromAnotherUser)
{
    const int id = shmget(client.key(), 0, 0);
    shmid_ds about {};
    ASSERT_EQ(shmctl(id, IPC_STAT, &about), 0);
    about.shm_perm.uid = geteuid() + 1;
    // With access open to everyone the system has no reason to refuse, so EACCES has to come from
    // the check of the owner.
    about.shm_perm.mode = 0666;
    ASSERT_EQ(shmctl(id, IPC_SET, &about), 0);
    int error = 0;
    EXPECT_FALSE(Segment::open(client.key(), error));
    EXPECT_EQ(error, EACCES);
}

}  // namespace
