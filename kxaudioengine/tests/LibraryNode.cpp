// What the node of a DSP plug-in adds to it: channel lists, echoes and the mini graphic.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "frameworks/KxDSP/ChannelEQ.h"
#include "frameworks/KxDSP/SettingsFiles.h"
#include "frameworks/KxPlugInGUI/ImageStore.h"
#include "kxaudioengine/Engine/Host/CMDConfiguration.h"
#include "kxaudioengine/Engine/Host/PlugInSettings.h"
#include "kxaudioengine/Engine/PlugIns/MDMultiMonoPlug.h"
#include "kxaudioengine/Engine/PlugIns/MDPlugTovel.h"
#include "kxfiles/Source/CFileRef.h"

#include <thread>

namespace {

using Reports = std::vector<std::pair<Long, Long>>;

// Reports every control that is set back to the host, as a plug-in with its own window might, and
// keeps the input pointers and the last image ID for the tests to look at.
struct Talker : ChannelEQ {
    void SetControlValue(int32_t control, int32_t value) override
    {
        // The base class stores the value first, so the event below is sent when the control
        // already holds its final, perhaps clamped, value.
        ChannelEQ::SetControlValue(control, value);
        // The hook runs before the echo, so whatever a test sends from it comes earlier in the
        // reports.
        whileSetting();
        host()->AutomationEvent(control, AutomationHint::UserMoved);
    }
    void Process(const KxDSPProcessRecord& block) override { inputs.assign(block.inputs, block.inputs + 6); }
    int32_t RenderMiniGraphic(const char* category, int32_t width, int32_t height) override
    {
        return lastGraphic = GAddImage(category, {width, height, {}});
    }

    std::function<void()> whileSetting = [] {};
    std::vector<float*> inputs;
    int32_t lastGraphic = 0;
};

struct LibraryNode : testing::Test {
    LibraryNode()
    {
        // The features are global state. Resetting them before and after each test keeps one that
        // selects a feature from changing the next.
        CMDConfiguration::reset();
        node.SetAutomationCallBack(
            [](void* to, Long control, TAutoCallbackHint hint) {
                static_cast<Reports*>(to)->emplace_back(control, hint);
            },
            &reports);
    }
    ~LibraryNode() override { CMDConfiguration::reset(); }

    // Must stay above node, whose initializer hands this pointer to a unique_ptr. The node owns
    // the plug-in, so nothing here deletes it.
    Talker* plugIn = new Talker;
    MDPlugTovel node {1, std::unique_ptr<KxDSPPlugIn>(plugIn)};
    Reports reports;
};

TEST_F(LibraryNode, dropsOnlyAnExactEcho)
{
    // The control takes 100 as it is, so the echo tells the host nothing new and is dropped. With
    // 5000 the stored value differs from the one sent, and the host must hear of it.
    node.SetControlValue(2, 100);
    EXPECT_EQ(reports, Reports());
    node.SetControlValue(2, 5000);  // comes back clamped
    EXPECT_EQ(reports, (Reports {{2, 2}}));
}

TEST_F(LibraryNode, reducedEngineNegatesEchoesOfTheSameThreadOnly)
{
    CMDConfiguration::SelectFeature(kFeatureReducedEngine, true);
    plugIn->whileSetting = [&] {
        node.AutomationEvent(-9999, 3);
        // Joined inside the hook, so the two threads never write to the reports at once and their
        // order is fixed.
        std::thread([&] { node.AutomationEvent(4, 2); }).join();
    };
    node.SetControlValue(2, 100);
    // With this feature even the exact echo of 100 is reported, with its hint turned from 2 into
    // -2. The event for control 4 keeps its hint because it comes from another thread.
    EXPECT_EQ(reports, (Reports {{-9999, 3}, {4, 2}, {2, -2}}));
}

TEST_F(LibraryNode, listsChannelsInTheOrderOfTheirFormat)
{
    float samples[kNumChannelSlots];
    std::array<float*, kNumChannelSlots> slots;
    // Each slot points to its own sample, so comparing pointers shows which slot a channel came
    // from. The samples themselves are never read.
    std::iota(slots.begin(), slots.end(), samples);
    const MDPlugInputBusList inputs {
        .numBuses = 2, .buses = {{{kBusLCRS, slots.data()}, {kBusStereo, slots.data() + 2}}}};
    const MDPlugOutputBusList outputs {1, {{{kBusLCRS, slots.data()}}}};
    node.Process(&inputs, &outputs, 0, 1, 0, nullptr, kDeviceLevel);
    // The first four come from the LCRS bus, whose channels lie in slots 0, 1, 7 and 6. The stereo
    // bus starts two slots further on, so its channels are slots 2 and 3.
    EXPECT_EQ(plugIn->inputs, (std::vector {slots[0], slots[1], slots[7], slots[6], slots[2], slots[3]}));
    EXPECT_EQ(node.inPlace, 1);
    EXPECT_EQ(node.GetChannelSlot(kBus7_1Front, 4), 9);
}

TEST_F(LibraryNode, aNameStaysInsideItsBuffer)
{
    char name[] = "#####";
    node.PlugName(4, name);
    // The length of 4 includes the terminator: three letters and a zero at index 3, with the byte
    // after it untouched.
    EXPECT_STREQ(name, "Cha");
    EXPECT_EQ(name[4], '#');
}

TEST_F(LibraryNode, findsTheFilesThatItsSettingsName)
{
    const auto namesIn = [](MDPlug& plug, const std::vector<uint8_t>& settings) {
        std::vector<CFileRef> files;
        plug.GetUsedFiles(settings.data(), Long(settings.size()), files);
        return std::vector<std::string>(files.begin(), files.end());
    };
    const auto make = [] { return std::make_shared<MDPlugTovel>(1, std::make_unique<ChannelEQ>()); };
    const std::vector<std::string> files { "/a.wav", "/b.wav" };
    const auto own = make();
    const auto surround = MDMultiMonoPlug::make(make);
    const auto settings = settingsWithFiles(ChannelEQ().GetSettings(), files);
    EXPECT_EQ(namesIn(*own, settings), files);
    EXPECT_EQ(namesIn(*surround, settings), files);
    // One missing byte at the end must yield no names at all, not the ones that could still be
    // read.
    EXPECT_THAT(namesIn(*own, { settings.begin(), settings.end() - 1 }), testing::IsEmpty()) << "damaged";
    EXPECT_THAT(namesIn(*surround, settingsOf(*surround)), testing::IsEmpty());
}

TEST_F(LibraryNode, rendersItsGraphicAgainOnlyAfterAChange)
{
    CMDConfiguration::SelectFeature(kFeatureReducedEngine, true);
    GImage image;
    ASSERT_EQ(node.BlitMiniGraphic(0, 0, 30, 20, &image), 1);
    const int32_t first = plugIn->lastGraphic;
    // A new size alone does not cause a new rendering: the image is still 30 wide. Only the event
    // below makes the next call draw at 50.
    node.BlitMiniGraphic(0, 0, 50, 20, &image);
    EXPECT_EQ(image.width, 30);
    node.AutomationEvent(2, AutomationHint::PlugInMoved);
    node.BlitMiniGraphic(0, 0, 50, 20, &image);
    EXPECT_EQ(image.width, 50);
    // The replaced image must leave the store, or every change would leave one behind.
    EXPECT_EQ(GCGImageRefForCategoryAndID("MDPlugTovel", first), nullptr);
}

}  // namespace
