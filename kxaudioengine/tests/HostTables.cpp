/*
 * Checks the tables of callbacks through which the engine asks its host: the answers of empty
 * entries, the choice of features, and the arguments of messages. The tables belong to the whole
 * process, not to a test. The first test needs them empty, so whoever fills an entry has to clear
 * it again, as the other two tests and the destructor of EngineHost do.
 */
#include <gtest/gtest.h>

#include "kxaudioengine/Engine/Host/CMDNodeInterface.h"
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/tests/EngineHost.h"

TEST(HostTables, emptyEntriesAnswerTheirDefaults)
{
    using Host = CMDPelionInterface;
    EXPECT_EQ(Host::GetDimGain(), 1.0F);
    EXPECT_EQ(Host::CSongGetTempo(), 120.0F);
    EXPECT_EQ(Host::GetProcessLookAHead(), 441);
    EXPECT_EQ(Host::GetVirtualInstrumentPrimeDevice(), -1);
    EXPECT_EQ(Host::LaunchAudioDevice(0), -1);
    EXPECT_EQ(Host::CheckOSError(0), 1);
    EXPECT_EQ(Host::GetInputSurroundConst(), -2);
    EXPECT_EQ(Host::GetMDSamplerPrefs(), nullptr);
    EXPECT_EQ(CMDNodeInterface::GetFirstNodePluginIndex(nullptr, nullptr), -1);
    EXPECT_EQ(CMDNodeInterface::GetButtonStatus(nullptr), 0);
    // Filled beforehand, so the test sees that the empty entry writes an empty string instead of
    // leaving the buffer alone.
    char text[8] = "full";
    Host::GetMidiDestString(text, sizeof text, 1);
    EXPECT_STREQ(text, "");
}

TEST(HostTables, theFirstChoiceOfAFeatureIsFinal)
{
    // A choice left by an earlier test would be final here too.
    CMDConfiguration::reset();
    CMDConfiguration::SelectFeature(kFeatureLowLatencyMode, true);
    CMDConfiguration::SelectFeature(kFeatureLowLatencyMode, false);
    CMDConfiguration::SelectFeature(kFeatureSurround, false);
    CMDConfiguration::SelectFeature(kFeatureSurround, true);
    EXPECT_TRUE(CMDConfiguration::IsFeatureEnabled(kFeatureLowLatencyMode));
    EXPECT_FALSE(CMDConfiguration::IsFeatureEnabled(kFeatureSurround));
    EXPECT_FALSE(CMDConfiguration::IsFeatureEnabled(kFeatureStreamSleep)) << "never chosen";
    CMDConfiguration::reset();
}

TEST(HostTables, messagesCarryTextsAndNumbers)
{
    std::string device;
    Long tracks = 0;
    CMDPelionInterface::SetMDalertCB([&](EMsgID, const MessageArgument& first, const MessageArgument& second) {
        device = std::get<std::string>(first);
        tracks = std::get<Long>(second);
        return 2;
    });
    EXPECT_EQ(CMDPelionInterface::MDalert(kMsgFewerTracks, std::string("Interface"), Long(256)), 2);
    EXPECT_EQ(device, "Interface");
    EXPECT_EQ(tracks, 256);
    // The callback refers to local variables, so it must go before they do.
    CMDPelionInterface::SetMDalertCB(nullptr);
    EXPECT_EQ(CMDPelionInterface::MDalert(kMsgFewerTracks), 0);
}
