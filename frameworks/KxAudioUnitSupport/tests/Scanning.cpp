// What the scan finds, and that nothing which a plug-in does there ends it.
#include "frameworks/KxAudioUnitSupport/tests/TestBundles.h"

#include <gtest/gtest.h>

#include <fstream>
#include <set>
#include <sstream>

#include "platform/testing/Benchmark.h"
#include "platform/testing/Command.h"
#include "platform/testing/Eventually.h"

using namespace lv2;

namespace {

struct Scanning : testing::Test {
    void scan()
    {
        scanner.start();
        const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(2);
        while (scanner.isScanning() && std::chrono::steady_clock::now() < end)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        EXPECT_FALSE(scanner.isScanning());
    }
    const TriedPlugIn& find(const std::string& uri) const
    {
        for (const auto& bundle : found) {
            for (const auto& plugIn : bundle->plugIns) {
                if (plugIn.about.uri == uri)
                    return plugIn;
            }
        }
        throw std::runtime_error(uri + " was not found");
    }

    TestBundles bundles;
    PlugInScanner scanner;
    std::vector<std::shared_ptr<const Bundle>> found;
};

TEST_F(Scanning, listsWhatLv2lsListsWithTheRangesOfLv2info)
{
    for (const char* bundle : {"mda.lv2", "eg-amp.lv2", "eg-sampler.lv2", "ProM.lv2"})
        bundles.addInstalled(bundle);
    scan();
    found = scanner.bundles();
    std::set<std::string> listed, expected;
    for (const auto& bundle : found) {
        for (const auto& plugIn : bundle->plugIns) {
            listed.insert(plugIn.about.uri);
            EXPECT_EQ(plugIn.failure, "") << plugIn.about.uri;
        }
    }
    std::istringstream lines(outputOf("lv2ls"));
    for (std::string line; std::getline(lines, line);)
        expected.insert(line);
    EXPECT_GE(expected.size(), 38U);
    EXPECT_EQ(listed, expected);
    reportTime("Finding forty plug-ins that are known", timeOf([] {
        PlugInScanner next;
        next.start();
        while (next.isScanning())
            std::this_thread::yield();
    }), Milliseconds(10));

    for (const char* uri : {"http://drobilla.net/plugins/mda/EPiano", "http://drobilla.net/plugins/mda/Delay",
             "http://lv2plug.in/plugins/eg-amp"}) {
        std::istringstream info(outputOf(std::string("lv2info ") + uri));
        const auto& ports = find(uri).about.ports;
        size_t port = SIZE_MAX, numRanges = 0;
        for (std::string line; std::getline(info, line);) {
            std::sscanf(line.c_str(), " Port %zu:", &port);
            float value = 0;
            if (std::sscanf(line.c_str(), " Minimum: %f", &value) == 1 && ++numRanges)
                EXPECT_FLOAT_EQ(ports.at(port).minimum, value) << uri << port;
            else if (std::sscanf(line.c_str(), " Maximum: %f", &value) == 1)
                EXPECT_FLOAT_EQ(ports.at(port).maximum, value) << uri << port;
            else if (std::sscanf(line.c_str(), " Default: %f", &value) == 1)
                EXPECT_NEAR(ports.at(port).initial, value, 1e-5) << uri << port;
        }
        EXPECT_GT(numRanges, 0U);
    }
    EXPECT_EQ(find("http://drobilla.net/plugins/mda/EPiano").about.kind(), Kind::Instrument);
    EXPECT_EQ(find("http://drobilla.net/plugins/mda/Delay").about.kind(), Kind::Effect);
    EXPECT_TRUE(find("http://distrho.sf.net/plugins/ProM").about.hasOwnWindow);
    const auto presets = found[std::ranges::find(found, bundles.path("mda.lv2"), &Bundle::path) - found.begin()]->presets;
    EXPECT_EQ(std::ranges::count(presets, "http://drobilla.net/plugins/mda/EPiano", &Preset::plugIn), 5);
}

TEST_F(Scanning, goesOnAfterPlugInsThatCrashOrHang)
{
    bundles.add("abort", TestBundles::Sound);
    bundles.add("broken", TestBundles::Sound);
    bundles.add("hang", TestBundles::Sound);
    bundles.add("notes", TestBundles::Midi);
    const auto nested = bundles.path("nested.lv2") / "manifest.ttl";
    create_directory(nested.parent_path());
    std::ofstream(nested) << "<urn:a> <urn:b> " << std::string(3'000'000, '(');
    scan();
    found = scanner.bundles();
    EXPECT_EQ(found.size(), 5U);
    EXPECT_NE(find("urn:corvina:test:abort").failure, "");
    EXPECT_EQ(find("urn:corvina:test:abort").about.name, "Test abort: 1/2");
    EXPECT_NE(find("urn:corvina:test:hang").failure, "");
    EXPECT_EQ(find("urn:corvina:test:broken").failure, "");
    EXPECT_EQ(find("urn:corvina:test:notes").about.kind(), Kind::Instrument);
    EXPECT_EQ(find("urn:corvina:test:notes").about.name, "Test notes: 1/2");
}

TEST_F(Scanning, triesOnlyWhatIsNewOrHasChanged)
{
    bundles.add("notes", TestBundles::Midi);
    bundles.add("broken", TestBundles::Sound);
    scan();
    const auto first = scanner.revision();
    scan();
    EXPECT_EQ(scanner.revision(), first + 1) << "all stands in the cache";
    EXPECT_EQ(scanner.bundles().size(), 2U);

    bundles.add("notes", TestBundles::Midi | TestBundles::Sound);
    scan();
    found = scanner.bundles();
    EXPECT_EQ(find("urn:corvina:test:notes").about.kind(), Kind::Effect);
    EXPECT_EQ(scanner.revision(), first + 3) << "one of them is tried";

    const LoadingPlugIns endedTheProgram;
    scan();
    EXPECT_EQ(scanner.revision(), first + 6) << "both are";
    scan();
    EXPECT_EQ(scanner.revision(), first + 7) << "only once";

    bundles.add("abort", TestBundles::Sound);
    scan();
    scan();  // by now the first one has written the cache
    const auto before = scanner.revision();
    last_write_time(PlugInScanner::cacheFile(), std::filesystem::file_time_type::clock::now() - std::chrono::years(30));
    scan();
    EXPECT_EQ(scanner.revision(), before + 2) << "an update of the system may have mended the one that crashes";
}

TEST_F(Scanning, keepsWhatItKnowsWhileAllIsTriedAgain)
{
    const auto paths = [&] {
        std::vector<std::string> names;
        for (const auto& bundle : scanner.bundles())
            names.push_back(bundle->path.stem());
        return names;
    };
    const std::vector<std::string> all {"broken", "notes"};
    bundles.add("notes", TestBundles::Midi);
    scan();
    bundles.add("broken", TestBundles::Sound);
    scan();
    EXPECT_EQ(paths(), all) << "the order says which of two equal plug-ins counts";

    const auto before = scanner.bundles();
    scanner.setResting(true);
    scanner.startOver();
    EXPECT_TRUE(scanner.isScanning());
    EXPECT_EQ(scanner.bundles(), before);
    scanner.hurryFor("urn:corvina:test:notes");
    EXPECT_NE(scanner.bundles()[1], before[1]) << "the user may have installed what it lacked";
    scanner.setResting(false);
    EXPECT_TRUE(eventually([&] { return !scanner.isScanning(); }));
    EXPECT_EQ(paths(), all);
    EXPECT_NE(scanner.bundles()[0], before[0]);
    EXPECT_NE(scanner.bundles()[1], before[1]);
}

TEST_F(Scanning, hurriesForOnePlugInWithoutOthersOfACommonName)
{
    bundles.add("hang", TestBundles::Sound);
    std::ofstream(bundles.path("hang.lv2") / "manifest.ttl", std::ios::app) << "\n# with notes\n";
    bundles.add("notes", TestBundles::Midi);
    scanner.setResting(true);
    scanner.start();
    scanner.hurryFor("urn:corvina:test:notes");
    found = scanner.bundles();
    EXPECT_EQ(find("urn:corvina:test:notes").failure, "");
    EXPECT_TRUE(scanner.isScanning()) << "the other one is tried later";
}

TEST_F(Scanning, searchesAFolderOnceAlsoIfAnotherOneIsALinkToIt)
{
    const TemporaryFolder folder;
    create_directory(folder.path() / "lib");
    create_directory_symlink(folder.path() / "lib", folder.path() / "lib64");
    const auto lib = (folder.path() / "lib").string();
    const EnvironmentVariable listed("LV2_PATH", lib + ":" + lib + "64:" + lib + "32");
    EXPECT_EQ(PlugInScanner::folders(), (std::vector<std::filesystem::path> {lib, lib + "32"}));
}

TEST_F(Scanning, readsNoDamagedCache)
{
    bundles.addInstalled("eg-amp.lv2");
    scan();
    const auto whole = writeCache(scanner.bundles());
    ASSERT_EQ(readCache(whole).size(), 1U);
    for (size_t at = 0; at < whole.size(); at += 3) {
        auto damaged = whole;
        damaged[at] ^= 0x40;
        EXPECT_TRUE(readCache(damaged).empty()) << at;
        EXPECT_TRUE(readCache(std::span(whole).first(at)).empty()) << at;
    }
    std::ofstream(PlugInScanner::cacheFile()) << "nonsense";
    scan();
    EXPECT_EQ(scanner.bundles().size(), 1U);
}

}  // namespace
