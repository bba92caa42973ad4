/*
 * Fixes the decisions that the renderer takes about OpenGL: the level that follows from the facts
 * of a graphics card, the features of that level, and the pixel formats that are tried for it and
 * the user's settings. The formats are requested through a function, so a test can refuse or count
 * the requests. The remaining tests cover the allocators for lights, names and stencil masks, and
 * the animation callback.
 */
#include <gtest/gtest.h>

#include "corvina/Offered/Workspace/WsGLAllocators.h"
#include "corvina/Offered/Workspace/WsGLAnimationCallback.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLPixelFormat.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGraphicsLevel.h"
#include "platform/model/application/UserSettings.h"

TEST(Graphics, levelFollowsWhatTheRendererSays)
{
    constexpr uint64_t mebibyte = 1 << 20;
    // Memory decides only for cards that are not singled out: 128 MiB give level 3 and one byte
    // more gives 4, yet a Radeon 9600 with 256 MiB stays at 2. A size of 0 does not count as
    // little memory but gives 4.
    const std::pair<WsRendererFacts, int> cases[] = {
        {{"", "", false, 512 * mebibyte}, 0},
        {{"Intel Inc.", "Intel GMA 950", true, 512 * mebibyte}, 1},
        {{"", "", true, 64 * mebibyte}, 2},
        {{"", "", true, 128 * mebibyte}, 3},
        {{"", "", true, 128 * mebibyte + 1}, 4},
        {{"", "", true, 2048 * mebibyte}, 4},
        {{"", "", true, 8192 * mebibyte}, 4},
        {{"", "", true, 0}, 4},
        {{"ATI Technologies Inc.", "ATI Radeon 9600", true, 256 * mebibyte}, 2},
        {{"NVIDIA Corporation", "GeForce FX 5200", false, 0}, 2},
    };
    for (const auto& [facts, level] : cases)
        EXPECT_EQ(WsGraphics::of(facts).level, level) << facts.renderer << ' ' << facts.videoMemory;
    EXPECT_EQ(WsGraphics::of({"ATI Technologies", "", true, 0, 4096}).maxTextureSize, 2048);
    EXPECT_TRUE(WsGraphics::of({"Intel Inc.", "GMA X3100"}).isGMAX3100);
}

TEST(Graphics, eachLevelAllowsItsFeatures)
{
    // The index is the level. The sets do not simply grow: level 0 allows feature 0, while level 1
    // allows none of those asked for.
    const std::vector<int> allowed[] = {{0}, {}, {0, 4}, {0, 2, 4, 8, 10}, {0, 2, 3, 4, 8, 10}};
    for (int level = 0; level <= 4; ++level) {
        std::vector<int> features {0, 2, 3, 4, 8, 10};
        std::erase_if(features, [&](int feature) { return !WsGraphics {level}.allows(WsGraphicsFeature(feature)); });
        EXPECT_EQ(features, allowed[level]) << level;
    }
}

TEST(Graphics, pixelFormatsAreTriedFromTheBestToThePlainest)
{
    const struct {
        int level;
        bool wantsMultisample;
        int samples;
        bool forceSupersample;
        const char* tries;  // M multisampling, S supersampling, with the samples
    } cases[] = {
        {4, false, 0, false, "-"},
        {4, true, 8, false, "M4 M2 S4 S2 M2"},
        {4, false, 4, false, "S4 S2 -"},
        {4, true, 3, true, "S2 M2"},
        {3, true, 3, false, "M4 M2 S4 S2 M2"},
        {2, false, 8, false, "S2 -"},
    };
    auto& settings = UserSettings::standard();
    for (const auto& each : cases) {
        const WsForcedGraphics graphics({.level = each.level});
        // The settings have to be in place before the format object is built, because its
        // constructor already does the asking.
        settings.setValue(each.wantsMultisample, "WantsMultisample");
        settings.setValue(each.samples, "MultisampleSamples");
        settings.setValue(each.forceSupersample, "ForceSupersample");
        QStringList tries;
        WsGLPixelFormat formats([&](const WsGLPixelFormat::Attributes& asked) {
            using enum WsGLPixelFormat::Sampling;
            const QString kind = asked.sampling == Multisample ? "M" : "S";
            tries << (asked.sampling == None ? "-" : kind + QString::number(asked.samples));
            // Refusing each request makes the search go on to its end, so the complete order is
            // recorded.
            return std::nullopt;
        });
        EXPECT_EQ(tries.join(' ').toStdString(), each.tries);
    }
    for (const auto* key : {"WantsMultisample", "MultisampleSamples", "ForceSupersample"})
        settings.remove(key);
}

TEST(Graphics, windowedFormatIsKeptUntilAWishChanges)
{
    int tries = 0;
    WsGLPixelFormat formats([&](const auto& asked) { return ++tries, WsGLPixelFormat::formatOfMachine(asked); });
    EXPECT_EQ(formats.pixelBufferPixelFormat().value().stencilBufferSize(), 0);
    // From here on only new requests count. Zero afterwards shows that the windowed format had
    // been found before it was asked for.
    tries = 0;
    EXPECT_EQ(formats.windowedOglPixelFormat().value().stencilBufferSize(), 8);
    EXPECT_EQ(tries, 0);
    formats.setWantsMutisampleSamples(1);
    formats.windowedOglPixelFormat();
    EXPECT_EQ(tries, 1);
}

TEST(Graphics, numbersThatAreGivenBackAreHandedOutAgain)
{
    constexpr unsigned light0 = 0x4000;
    WsGLLight lights(8);
    // Of eight lights, the numbers 4 to 7 are handed out. When they are used up, the last is given
    // again instead of failing.
    for (const unsigned expected : {4, 5, 6, 7, 7})
        EXPECT_EQ(lights.glGenLight(), light0 + expected);
    lights.glRemoveLight(light0 + 5);
    EXPECT_EQ(lights.glGenLight(), light0 + 5);

    WsGLNameStack names;
    // Giving back 0, which OpenGL reserves, must not put it among the free names.
    names.glRemoveName(0);
    EXPECT_EQ(names.glGenName(), 1);

    WsGLStencilMask masks;
    // There are 15 masks, so the sixteenth request starts over: 15 % 15 + 1 = 1.
    for (unsigned count = 0; count < 16; ++count)
        EXPECT_EQ(masks.newMask(), count % 15 + 1);
    masks.removeMaskPair(7);
    EXPECT_EQ(masks.newMaskPair(), 7);
    masks.removeMask(3);
    masks.removeMask(5);
    EXPECT_EQ(masks.newMaskPair(), 2);
    EXPECT_EQ(masks.newMask(), 3);
}

TEST(Graphics, animationHasItsDelegateDrawEachStep)
{
    WsGLAnimationCallback animation;
    std::vector<float> steps;
    animation.setDuration(1000);
    // The delegate reads the progress back, so the new value has to be stored before the delegate
    // is called.
    animation.setDelegate([&] { steps.push_back(animation.currentProgress()); });
    animation.setCurrentProgress(0.25F);
    animation.setCurrentProgress(1);
    EXPECT_EQ(steps, std::vector<float>({0.25F, 1}));
}
