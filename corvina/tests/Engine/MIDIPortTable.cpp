/*
 * Checks the table that turns stored port descriptions, indices and plain numbers into port
 * references, on a machine where no port exists. The fixture builds its own table for each test
 * and installs it globally, so that slot numbers start at 1 again. The tests read results back
 * through the free functions and then empty the captured log: each take() holds what has come
 * since the one before, so the order of calls and takes matters. The last test reads ports out of
 * an archive, where limits on the length and number of names apply.
 */
#include <gtest/gtest.h>

#include "corvina/Source/Engine/PortsInArchives.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/Log.h"
#include "platform/jack/JackClient.h"
#include "platform/midi/MidiPorts.h"
#include "platform/model/archives/KeyedArchiver.h"

namespace {

// A machine without a MIDI port.
class MIDIPortTable : public testing::Test {
protected:
    MIDIPortTable() { WsMIDISetPorts(&m_ports); }
    // Members are destroyed after this body, so the global pointer is cleared while the table it
    // points to still exists.
    ~MIDIPortTable() override { WsMIDISetPorts(nullptr); }

    LogCapture m_log;

private:
    JackClient m_jack {"Corvina", "no server"};
    // Must stay below m_jack, to which it refers: members are built in this order and destroyed in
    // reverse.
    MidiPorts m_ports {m_jack};
};

const WsMIDIPortReference firstPort {WsMIDIPortReference::Hardware, 1};

}  // namespace

TEST_F(MIDIPortTable, keepsASlotForAPortThatIsNotThere)
{
    const QVariantMap stored {{"uniqueIDType", 1}, {"isSource", true}, {"uniqueID", 77}, {"name", "Keystation"},
        {"model", "Keystation 49"}};
    const auto port = WsMIDIPortFromDictionary(stored);
    EXPECT_EQ(port, firstPort);
    // A second reading must find the slot of the first. If it added one, the walk below would meet
    // a third hardware port.
    EXPECT_EQ(WsMIDIPortFromDictionary(stored), port);
    EXPECT_EQ(WsMIDIPortFromDictionary(WsMIDIPortToDictionary(port)), port);
    EXPECT_NE(WsMIDIFindOrCreatePort(1, false, 0, "Keystation"), port) << "the other direction is another port";
    EXPECT_TRUE(WsMIDIPortIsSource(port));
    EXPECT_TRUE(WsMIDIPortIsOffline(port));
    EXPECT_EQ(WsMIDIPortName(port), "Keystation");
    EXPECT_EQ(WsMIDIPortModel(port), "Keystation 49");
    EXPECT_EQ(WsMIDIPortDisplayName(port), "Unknown MIDI Port Keystation");

    QStringList walked;
    WsMIDIPortReference each;
    // Slot 0 stands for all ports, and slots 1 and 2 were made above. Slot 3 is just past the end,
    // which ends the walk without a line in the log. One step further is logged, as slot 2 of the
    // empty table is in logsReferencesToNoPort.
    for (int32_t slot = 0; WsMIDIGetPortAtIndex(slot, &each); ++slot)
        walked.append(WsMIDIPortIdentifierString(each));
    EXPECT_EQ(walked, QStringList({"ALL", "CoreMIDI:1 (Keystation)", "CoreMIDI:2 (Keystation)"}));
    EXPECT_EQ(m_log.take(), "");
}

TEST_F(MIDIPortTable, keepsReferencesThatAreNoSinglePort)
{
    const struct {
        WsMIDIPortReference port;
        int32_t index;
        const char* name;
        bool isSource;
    } cases[] = {{WsMIDIPortReference::all(), 0, "All", true}, {WsMIDIPortReference::none(), -1, "None", false},
        {WsMIDIPortReference::unknown(), -2, "Unknown", false}};
    for (const auto& [port, index, name, isSource] : cases) {
        EXPECT_EQ(WsMIDIPortToIndex(port), index);
        EXPECT_EQ(WsMIDIPortFromIndex(index), port);
        EXPECT_EQ(WsMIDIPortFromDictionary(WsMIDIPortToDictionary(port)), port);
        // The mask turns -1 into 4294967295 and -2 into 4294967294, as if a signed index had been
        // stored in 32 unsigned bits. Both must still be understood as the negative index.
        EXPECT_EQ(WsMIDIGetPortReference(index & 0xFFFFFFFFLL), port);
        EXPECT_EQ(WsMIDIPortLocalizedName(port), name);
        EXPECT_EQ(WsMIDIPortIsSource(port), isSource);
        EXPECT_FALSE(WsMIDIPortIsOffline(port));
        EXPECT_EQ(WsMIDIPortUniqueID(port), 0);
    }
    EXPECT_EQ(m_log.take(), "");
}

TEST_F(MIDIPortTable, logsReferencesToNoPort)
{
    EXPECT_EQ(WsMIDIPortFromIndex(1), WsMIDIPortReference::unknown());
    EXPECT_EQ(m_log.take(), "Port index out of range (1)\n");
    EXPECT_EQ(WsMIDIPortToIndex({0, 5}), 5);
    EXPECT_EQ(m_log.take(), "Internal Port index out of range (5)\n");
    EXPECT_TRUE(WsMIDIPortIsOffline(firstPort));
    EXPECT_TRUE(WsMIDIPortDisplayName(firstPort).isNull());
    EXPECT_EQ(m_log.take(), "Port index out of range (1)\nPort index out of range (1)\n");
    EXPECT_FALSE(WsMIDIGetPortAtIndex(2));
    EXPECT_FALSE(WsMIDIGetPortAtIndex(-1));
    EXPECT_EQ(m_log.take(), "Port index out of range (2)\nPort index out of range (-1)\n");
    EXPECT_EQ(WsMIDIGetPortReference("a"), WsMIDIPortReference::unknown());
    EXPECT_EQ(m_log.take(), "WsMIDIGetPortReference() with wrong object (a)\n");
    EXPECT_EQ(WsMIDIPortFromDictionary({}), WsMIDIPortReference::unknown());
}

// Each port takes memory, and time in each period, until the program ends.
TEST_F(MIDIPortTable, aFileCannotFillItWithPortsThatItNames)
{
    const KeyedArchiver archive;
    const auto named = [&](const QString& name) {
        return portNamedInArchive(archive, {{"uniqueIDType", 1}, {"isSource", true}, {"name", name}});
    };
    const auto unknown = WsMIDIPortReference::unknown();
    // One character too many is refused and takes no slot, as "Keys 1" still gets number 1 below.
    EXPECT_EQ(named(QString(largest::name + 1, 'x')), unknown);
    for (int i = 1; i <= largest::portsInConcert; ++i)
        ASSERT_EQ(named(QStringLiteral("Keys %1").arg(i)), (WsMIDIPortReference {WsMIDIPortReference::Hardware, i}));
    // The table is full now. A new name gets the unknown reference, while a name that has a slot
    // is still found.
    EXPECT_EQ(named("Another"), unknown);
    EXPECT_EQ(named("Keys 7"), (WsMIDIPortReference {WsMIDIPortReference::Hardware, 7}));
    EXPECT_EQ(WsMIDIPorts()->ports().size(), size_t(largest::portsInConcert));
}
