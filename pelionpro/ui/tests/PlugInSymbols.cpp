// A plug-in that has classes of the same names as the program. Here, because this process has all of them.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "frameworks/KxAudioUnitSupport/Instance.h"
#include "frameworks/KxAudioUnitSupport/PlugInWorld.h"
#include "frameworks/KxAudioUnitSupport/tests/TestBundles.h"
#include "platform/base/Sanitizers.h"

// The 0.5 that goes in has to come out as 0.5, which the plug-in manages with its own classes of
// these names.
TEST(PlugInSymbols, areThePlugInsOwnWhereTheProgramHasTheSameNames)
{
    if (CORVINA_ADDRESS_SANITIZER || CORVINA_THREAD_SANITIZER)
        GTEST_SKIP() << "sanitizers refuse it";
    // dlsym() finds just what the program exports. Without these names there would be nothing to
    // mix up, and the test would prove nothing.
    for (const char* symbol : {"_ZN9Semaphore4postEv", "_ZTV10Observable", "_ZN8Document5closeEv"})
        ASSERT_TRUE(dlsym(RTLD_DEFAULT, symbol)) << "the program has no " << symbol;

    const TestBundles bundles;
    bundles.add("names", TestBundles::Sound);
    auto& world = lv2::PlugInWorld::shared();
    lv2::PlugIn about;
    {
        // The world is shared by the process, so it is locked while it is changed and read.
        const std::lock_guard lock(world.mutex);
        world.open(bundles.path("names.lv2"));
        about = world.describe("urn:corvina:test:names").value();
    }
    lv2::Instance::Controls controls(about.ports.size());
    constexpr int frames = 64, input = 1, output = 3;
    const auto instance = lv2::Instance::make(about, 48000, frames, controls);
    instance->activate();
    std::fill_n(instance->audio(input), frames, 0.5F);
    instance->begin();
    instance->run(frames);
    EXPECT_EQ(instance->audio(output)[0], 0.5F);
}
