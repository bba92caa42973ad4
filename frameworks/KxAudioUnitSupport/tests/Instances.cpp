// Running plug-ins that take their time, or get more than they can hold.
#include "frameworks/KxAudioUnitSupport/Instance.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <climits>
#include <csignal>
#include <fstream>
#include <sstream>

#include "frameworks/KxAudioUnitSupport/PlugInWorld.h"
#include "frameworks/KxAudioUnitSupport/Settings.h"
#include "frameworks/KxAudioUnitSupport/UriMap.h"
#include "frameworks/KxAudioUnitSupport/tests/TestBundles.h"
#include "frameworks/KxCore/core/Checksum.h"
#include "platform/base/Bytes.h"
#include "platform/base/Clock.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/Machine.h"
#include "platform/base/Sanitizers.h"
#include "platform/base/SpareMemory.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/TemporaryFolder.h"

using namespace lv2;

namespace {

// An instance works on `controls` itself: tests set a port by writing there, and the values of a
// loaded preset show up there too. Another make() replaces them all, so no test may count on
// earlier values after it.
struct Instances : testing::Test {
    std::unique_ptr<Instance> make(const std::string& name, int kind)
    {
        bundles.add(name, kind);
        auto& world = PlugInWorld::shared();
        {
            const std::lock_guard lock(world.mutex);
            world.open(bundles.path(name + ".lv2"));
            about = world.describe("urn:corvina:test:" + name).value();
        }
        // One value for each port, audio and events included, so that a port's index can be used
        // here directly.
        controls = Instance::Controls(about.ports.size());
        // At 48,000 Hz, a run of 64 frames stands for 1.33 milliseconds.
        auto instance = Instance::make(about, 48000, 64, controls);
        instance->activate();
        return instance;
    }
    static void run(Instance& instance)
    {
        instance.begin();
        instance.run(64);
    }
    // Its worker does not come back until the test says so.
    std::unique_ptr<Instance> makeBusy()
    {
        auto instance = make("busy", TestBundles::Sound);
        // Must come before the run, or else the work could be over before the test looks.
        probe.holdsWork = true;
        // The changed value makes the plug-in schedule work. Once the wait below succeeds, the
        // worker is inside the plug-in and stays there until holdsWork is false again.
        controls[level] = controls[level] + 1;
        run(*instance);
        EXPECT_TRUE(eventually([&] { return probe.numWorking == 1; }));
        return instance;
    }

    // Port indices in the test plug-ins. The tests also use 1 as the audio input and 3 as the
    // audio output.
    static constexpr size_t events = 0, level = 2;
    TestBundles bundles;
    TestProbe& probe = TestBundles::probe();
    PlugIn about;
    Instance::Controls controls;
};

TEST_F(Instances, areNeitherRestartedNorRestoredWhileTheirWorkerIsBusy)
{
    const auto busy = makeBusy();
    const auto settings = busy->settings({});
    ASSERT_EQ(settings.state.size(), 1U);
    EXPECT_FALSE(busy->restart());
    // restore() returns the files that it has not found. An empty list converts to true and is a
    // success; only nullopt, as expected here, is a refusal.
    EXPECT_FALSE(busy->restore(settings, {}));
    EXPECT_EQ(probe.numOverlaps, 0);

    // finishWork() blocks this thread, so another one has to release the worker. The ten seconds
    // are only the limit of the wait, which should end soon after 50 milliseconds.
    std::thread releasing([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        probe.holdsWork = false;
    });
    EXPECT_TRUE(busy->finishWork(std::chrono::seconds(10)));
    releasing.join();
    EXPECT_TRUE(busy->restore(settings, {}));
    EXPECT_TRUE(busy->restart());
    EXPECT_EQ(probe.numOverlaps, 0);
}

// There are numbers for some 65,000 URIs, and none is ever free again.
TEST_F(Instances, leaveNumbersForOtherUrisWhateverAStrangersStateHas)
{
    const auto instance = make("busy", TestBundles::Sound);
    auto settings = instance->settings({});
    ASSERT_EQ(settings.state.size(), 1U);
    const auto own = settings.state.front();
    // More keys than the table has numbers: if restore() mapped each of them, the 65,535 would run
    // out. The plug-in's own property stays in front, and the foreign ones must not make restore()
    // fail.
    for (int i = 0; i < 70'000; ++i)
        settings.state.push_back({"urn:stranger:" + std::to_string(i), own.type, own.flags, own.value});
    EXPECT_TRUE(instance->restore(settings, {}));
    // This has to be a URI that nobody has mapped yet, as a known one is found even in a full
    // table.
    EXPECT_NE(uris::map("urn:corvina:test:later"), 0U);
}

TEST_F(Instances, holdUpNobodyWhenTheyEnd)
{
    // The starting point for the comparisons below, whatever the probe has counted before.
    const int numEnded = probe.numEnded;
    auto busy = makeBusy();
    const uint64_t start = microsecondsNow();
    Instance::end(std::move(busy));
    Instance::endOthers();
    // The worker is held until much later in this test, so a call that waited for it would never
    // get here.
    EXPECT_LT(microsecondsNow() - start, 1'000'000U);
    // The plug-in's code is still running on the worker, so its end has to be put off.
    EXPECT_EQ(probe.numEnded, numEnded);
    // Others have their work done meanwhile.
    const auto other = make("busy", TestBundles::Sound);
    controls[level] = 5;
    run(*other);
    // Two, because the worker of the ended instance is still held, and now this one is as well.
    EXPECT_TRUE(eventually([&] { return probe.numWorking == 2; }));

    probe.holdsWork = false;
    // The end that was put off needs another endOthers() after the worker has come back. The count
    // rises by just one, as `other` lives until the test is over.
    EXPECT_TRUE(eventually([&] { return probe.numEnded == numEnded + 1; }, [] { Instance::endOthers(); }));
    EXPECT_EQ(probe.numOverlaps, 0);
}

TEST_F(Instances, takeTheEndsOfNotesHoweverMuchTheirWindowSends)
{
    const auto instance = make("notes", TestBundles::Midi | TestBundles::Window);
    std::vector<uint8_t> atom(1000);
    // The size in an atom's header leaves out the header itself: 1000 - 8 = 992.
    const uint32_t head[2] = {uint32_t(atom.size() - sizeof head), 1};
    std::memcpy(atom.data(), head, sizeof head);
    int numSent = 0;
    // Fills the queue until it refuses a message. No block runs meanwhile, so nothing is taken
    // out.
    while (instance->sendMessage(events, atom))
        ++numSent;
    EXPECT_GT(numSent, 100);

    const uint8_t press[] = {0x90, 60, 100}, release[] = {0x80, 60, 0};
    // The helper run() would call begin() itself. Events for a block have to be added between
    // begin() and the instance's own run().
    instance->begin();
    int numPressed = 0;
    // The limit only ends the loop in case no press is ever refused.
    while (numPressed < 10'000 && instance->addMidi(0, press))
        ++numPressed;
    EXPECT_GT(numPressed, 500);
    // Presses have filled what is open to them, but the third argument gives releases room of
    // their own. Without it, notes would hang when a block gets too many events.
    for (int i = 0; i < 512; ++i)
        ASSERT_TRUE(instance->addMidi(0, release, true)) << i;
    instance->run(64);

    // One block for each message is enough time to empty the queue, which then takes as many
    // again, give or take one.
    for (int i = 0; i < numSent; ++i)
        run(*instance);
    int numSentAgain = 0;
    while (instance->sendMessage(events, atom))
        ++numSentAgain;
    EXPECT_GE(numSentAgain, numSent - 1) << "all have found their way";
    // Its header is all zeros and so states a size of 0, although 92 bytes follow it.
    EXPECT_FALSE(instance->sendMessage(events, std::vector<uint8_t>(100))) << "no atom";
}

// The patch can change while a note is held.
TEST_F(Instances, reachOtherValuesSoftlyExceptForANewNote)
{
    const auto instance = make("window", TestBundles::Sound | TestBundles::Midi);
    // As the input is 1 throughout, the first output sample is the level that the plug-in applies
    // in this block.
    const auto loudness = [&] {
        std::fill_n(instance->audio(1), 64, 1.0F);
        run(*instance);
        return instance->audio(3)[0];
    };
    // Puts the note into the same block as the changed level. It returns nothing because
    // ASSERT_TRUE needs a function without a result, so callers read the output themselves.
    const auto press = [&] {
        instance->begin();
        ASSERT_TRUE(instance->addMidi(0, std::array<uint8_t, 3> {0x90, 60, 100}));
        std::fill_n(instance->audio(1), 64, 1.0F);
        instance->run(64);
    };
    controls[level] = 0.5F;
    press();
    EXPECT_EQ(loudness(), 0.5F);
    // A change of 0.01 is small enough to arrive whole in the next block.
    controls[level] = 0.51F;
    EXPECT_EQ(loudness(), 0.51F) << "a step of a pedal";

    // A large change has to be spread: with steps below 0.02, the way from 0.51 to 0 takes at
    // least 26 blocks, or about 35 milliseconds. The loop allows for 75.
    controls[level] = 0;
    float last = 0.51F, largestStep = 0;
    for (int i = 0; i < 75; ++i) {  // a tenth of a second
        const float now = loudness();
        largestStep = std::max(largestStep, std::abs(now - last));
        last = now;
    }
    EXPECT_LT(largestStep, 0.02F);
    EXPECT_EQ(last, 0);

    // The same kind of jump, but with a new note in the block: the level must be there from its
    // first sample, or the attack would be too quiet.
    controls[level] = 1;
    press();
    EXPECT_EQ(instance->audio(3)[0], 1);
}

// Mates can share a bundle of presets, and change it at any time.
TEST_F(Instances, doNotWaitForPresetsWithPipes)
{
    const auto instance = make("drone", TestBundles::Sound);
    const auto bundle = bundles.path("presets.lv2");
    const auto write = [&](const char* file, const std::string& text) {
        // Adds the prefixes and the final full stop, so callers only write a full stop between two
        // statements.
        std::ofstream(bundle / file) << "@prefix lv2: <http://lv2plug.in/ns/lv2core#> .\n"
                                        "@prefix pset: <http://lv2plug.in/ns/ext/presets#> .\n"
                                     << text << " .\n";
    };
    const auto preset = [](const std::string& uri, const std::string& more) {
        return uri + " a pset:Preset ; lv2:appliesTo <urn:corvina:test:drone> ; " + more;
    };
    const auto seeAlso = [](const std::string& file) {
        return "<http://www.w3.org/2000/01/rdf-schema#seeAlso> <" + file + ">";
    };
    std::filesystem::create_directory(bundle);
    // The manifest only names the two presets and the file where each continues. It can be read in
    // both cases; the pipe is met when the second preset is followed.
    write("manifest.ttl",
        preset("<urn:test:file>", seeAlso("file.ttl")) + " .\n" + preset("<urn:test:pipe>", seeAlso("pipe.ttl")));
    write("file.ttl", preset("<urn:test:file>", "lv2:port [ lv2:symbol \"level\" ; pset:value 0.5 ]"));
    // Opening a pipe to read waits for a writer. None ever comes here, so a mistake shows as a
    // test that hangs.
    ASSERT_EQ(mkfifo((bundle / "pipe.ttl").c_str(), 0600), 0);
    const auto load = [&](const char* uri, const std::filesystem::path& from) {
        return instance->restorePreset({"urn:corvina:test:drone", uri, "Test", from.string()});
    };
    EXPECT_TRUE(load("urn:test:file", bundle));
    EXPECT_EQ(controls[level], 0.5F);
    EXPECT_FALSE(load("urn:test:pipe", bundle));

    // Here the manifest itself is the pipe, which is met before any preset is known.
    const auto other = bundles.path("other.lv2");
    std::filesystem::create_directory(other);
    ASSERT_EQ(mkfifo((other / "manifest.ttl").c_str(), 0600), 0);
    EXPECT_FALSE(load("urn:test:other", other));
}

#if !CORVINA_THREAD_SANITIZER  // which holds signals back
// A stranger's concert can name any file, and press the button "Save".
TEST_F(Instances, writeToAFileThatAConcertNamesOnlyIfTheUserHasChosenItThere)
{
    const TemporaryFolder folder;
    const auto own = folder.write("own", "mine"), missing = (folder.path() / "new").string();
    {
        // Only tries whether the disk supports leases. The descriptor closes at the end of the
        // block and takes the lease with it, so it does not affect the test.
        const Descriptor file(::open(own.c_str(), O_RDONLY | O_CLOEXEC));
        if (::fcntl(file.get(), F_SETLEASE, F_RDLCK) != 0)
            GTEST_SKIP() << "this disk has no leases";
    }
    const auto contents = [&] { return (std::ostringstream() << std::ifstream(own).rdbuf()).str(); };
    const auto concert = folder.path() / "Test.concert";
    const auto instance = make("busy", TestBundles::Sound | TestBundles::Window);
    auto settings = instance->settings({});
    const auto restoreWith = [&](const std::string& file) {
        // Turns the stored property into a path, with its final zero, and lists the same file in
        // the settings, as a concert would that names a file of its choice.
        settings.state.front().type = "http://lv2plug.in/ns/ext/atom#Path";
        settings.state.front().value.assign(file.c_str(), file.c_str() + file.size() + 1);
        settings.files = {{file, {}}};
        return instance->restore(settings, concert);
    };
    probe.loadsFile = probe.writesFile = true;
    // A file that does not exist is reported as missing, and the plug-in must not create it
    // either.
    EXPECT_EQ(restoreWith(missing), std::vector {missing});
    EXPECT_FALSE(std::filesystem::exists(missing));
    // The file can be loaded, so nothing is missing, but the plug-in's attempt to write to it has
    // no effect.
    EXPECT_TRUE(restoreWith(own));
    EXPECT_EQ(contents(), "mine");
    std::vector<std::string> refused;
    // Taking the list also empties it, so the condition has to keep the first result that is not
    // empty.
    EXPECT_TRUE(eventually([&] { return !(refused = instance->takeRefusedFiles()).empty(); }));
    EXPECT_EQ(refused, std::vector {own});
    EXPECT_EQ(instance->takeRefusedFiles(), std::vector<std::string>()) << "reported once";

    // An atom with the path as its body: eight bytes of header, in which only the size is filled
    // in, and then the text with its final zero.
    std::vector<uint8_t> atom(sizeof(uint32_t) * 2);
    const uint32_t size = uint32_t(own.size()) + 1;
    std::memcpy(atom.data(), &size, sizeof size);
    atom.insert(atom.end(), own.c_str(), own.c_str() + size);
    EXPECT_TRUE(instance->sendMessage(events, atom));
    // The same settings as before. Only the message from the window, which counts as the user's
    // choice, makes the difference.
    EXPECT_TRUE(restoreWith(own));
    EXPECT_EQ(contents(), "written");
    probe.loadsFile = probe.writesFile = false;
}

// Some copy a value into a buffer without checking, which ends the program: that for a path has PATH_MAX bytes.
TEST_F(Instances, getNoStoredValueThatIsTooLongForItsType)
{
    const std::string path = "Path", text = "String", number = "Float";
    const std::string lsp = "http://lsp-plug.in/plugins/lv2/sampler_mono/ports#sf_0", other = "urn:corvina:test:script";
    struct Case {
        std::string key, type;
        size_t length;
        bool isGiven;
    };
    const auto instance = make("busy", TestBundles::Sound);
    auto settings = instance->settings({});
    auto& stored = settings.state.front();
    probe.loadsFile = true;
    // A path fits with PATH_MAX - 2 characters and its zero, but not with PATH_MAX. Text may be
    // far longer, except under the LSP key, where it is limited like a path. A number may have a
    // few bytes more than it needs, but not a hundred.
    for (const auto& [key, type, length, isGiven] : {
             Case {other, path, PATH_MAX - 2, true},
             Case {other, path, PATH_MAX, false},
             Case {other, text, 100'000, true},
             Case {lsp, text, PATH_MAX - 2, true},
             Case {lsp, text, 100'000, false},
             Case {other, number, 5, true},
             Case {other, number, 100, false},
         }) {
        // Has exactly `length` characters; the stored value is one byte longer because of the
        // final zero.
        const std::string value = "/" + std::string(length - 1, 'a');
        stored.key = key;
        stored.type = "http://lv2plug.in/ns/ext/atom#" + type;
        stored.value.assign(value.c_str(), value.c_str() + value.size() + 1);
        // Tells the probe under which key the plug-in has to look for its file.
        probe.fileKey = uris::map(key.c_str());
        const auto missing = instance->restore(settings, {});
        // No such file exists. So a plug-in that gets the value reports it as missing, and an
        // empty list shows that the value was held back.
        EXPECT_EQ(missing && !missing->empty(), isGiven) << key << ", " << type << ", " << length;
    }
    probe.loadsFile = false;
    // The probe is shared with other tests, so what was changed is put back.
    probe.fileKey = 1;
}

// Some plug-ins refuse their settings, and get the file that these name by a message.
TEST_F(Instances, doNotWriteToAStoredFileThatTheyGetByAMessage)
{
    const TemporaryFolder folder;
    const auto own = folder.write("own", "mine");
    // Opens the file to append, which leaves its contents alone: it only matters whether opening
    // succeeds.
    const auto canWrite = [&] { return std::ofstream(own, std::ios::app).is_open(); };
    const auto instance = make("notes", TestBundles::Midi | TestBundles::File);
    {
        const Descriptor file(::open(own.c_str(), O_RDONLY | O_CLOEXEC));
        if (::fcntl(file.get(), F_SETLEASE, F_RDLCK) != 0)
            GTEST_SKIP() << "this disk has no leases";
    }
    EXPECT_TRUE(instance->sendStoredFile("urn:corvina:test:file", own));
    // The path came from settings, so it is open for reading only, until the same file is sent as
    // the user's own choice.
    EXPECT_FALSE(canWrite());
    EXPECT_TRUE(instance->sendFile("urn:corvina:test:file", own));
    EXPECT_TRUE(canWrite()) << "the user has chosen it himself";
}

// Somebody else exchanges the file after it was checked, just before the plug-in opens it.
TEST_F(Instances, doNotWaitForAPipeThatTakesTheirFilesPlace)
{
    static std::string file;
    const TemporaryFolder folder;
    file = folder.write("ir.wav", "sound");
    const auto instance = make("busy", TestBundles::Sound);
    auto settings = instance->settings({});
    ASSERT_EQ(settings.state.size(), 1U);
    auto& stored = settings.state.front();
    stored.type = "http://lv2plug.in/ns/ext/atom#Path";
    stored.value.assign(file.c_str(), file.c_str() + file.size() + 1);
    settings.files = {{file, {}}};
    probe.loadsFile = true;
    // Shows that the file loads as long as nobody touches it. The count of 1 is then the mark for
    // the second attempt.
    EXPECT_EQ(instance->restore(settings, {}), std::vector<std::string>());
    EXPECT_EQ(probe.numLoaded, 1);

    // The size is asked for after the file was checked and before the plug-in opens it, so the
    // exchange hits that gap every time. mkfifo() returns 0, which passes as a size that fits into
    // memory.
    setSizeInMemory([](const std::filesystem::path& checked) -> int64_t {
        std::filesystem::remove(checked);
        return mkfifo(checked.c_str(), 0600);
    });
    // A file that has not changed would not be measured again, and the exchange would not take
    // place.
    folder.write("ir.wav", "another sound");
    EXPECT_EQ(instance->restore(settings, {}), std::vector {file}) << "it is missing, and stays in the settings";
    EXPECT_EQ(probe.numLoaded, 1);
    setSizeInMemory(nullptr);
    probe.loadsFile = false;
}
#endif

// They would wait for a pipe for ever, which a stranger's archive can contain.
TEST(FilesOfInstances, areFilesAndFolders)
{
    const TemporaryFolder folder;
    const auto sample = folder.path() / "ir.wav";
    ASSERT_EQ(mkfifo(sample.c_str(), 0600), 0);
    // Both the absolute path and the one beside the concert lead to the pipe, so neither may be
    // accepted.
    EXPECT_FALSE(findFile({sample, "ir.wav"}, folder.path()));
    std::filesystem::remove(sample);
    folder.write("ir.wav", "sound");
    // The absolute path is enough; a concert that is not saved yet has no folder to search.
    EXPECT_EQ(findFile({sample, {}}, {}), sample);
    EXPECT_FALSE(findFile({}, {}));
}

// The system gives the other program 45 seconds to end its use, and the plug-in would wait as long.
TEST(FilesOfInstances, areNotInUseBySomebodyElse)
{
    const TemporaryFolder folder;
    const auto sample = folder.write("ir.wav", "sound");
    const auto takeLease = [](const Descriptor& file) {
        // The system announces the end of a lease with SIGIO by default, which would end the test
        // program. SIGURG is ignored unless somebody handles it.
        return ::fcntl(file.get(), F_SETSIG, SIGURG) == 0 && ::fcntl(file.get(), F_SETLEASE, F_WRLCK) == 0;
    };
    Descriptor other(::open(sample.c_str(), O_RDWR | O_CLOEXEC));
    if (!takeLease(other))
        GTEST_SKIP() << "this disk has no leases";
    EXPECT_FALSE(findFile({sample, {}}, {}));
    other.close();
    EXPECT_EQ(findFile({sample, {}}, {}), sample);
    const auto held = holdFile(sample);
    ASSERT_TRUE(held);
    other = Descriptor(::open(sample.c_str(), O_RDWR | O_CLOEXEC));
    // A write lease is only granted while nobody else has the file open, so the descriptor in
    // `held` is enough to prevent it.
    EXPECT_FALSE(takeLease(other)) << "while a plug-in loads the file";
}

TEST(FilesOfInstances, waitUntilThereIsMemoryForThem)
{
    // Static because setSizeInMemory() takes a plain function pointer, for which a lambda cannot
    // capture anything.
    static std::atomic<int> numAsked;
    setSizeInMemory([](const std::filesystem::path& file) {
        ++numAsked;
        // Pretends that each byte of the file takes a megabyte once loaded: 300 bytes become 300
        // MB, without a large file on the disk.
        return int64_t(std::filesystem::file_size(file)) << 20;
    });
    const TemporaryFolder folder;
    const auto sample = folder.path() / "ir.wav";
    folder.write("ir.wav", std::string(300, ' '));
    EXPECT_TRUE(hasMemoryFor(sample));
    {
        const NoSpareMemory none;
        EXPECT_FALSE(hasMemoryFor(sample));
        EXPECT_FALSE(hasMemoryFor(sample));
        // The one question was asked before memory ran out. Its answer is remembered, but whether
        // it fits is decided anew each time.
        EXPECT_EQ(numAsked, 1) << "it is still the same file";
        folder.write("ir.wav", std::string(10, ' '));
        EXPECT_TRUE(hasMemoryFor(sample)) << "small files always have room";
    }
    // In megabytes, so the file claims a quarter of what is available. If each question set memory
    // aside, about four would use it up; only expectLoading() may do that.
    const auto free = availableMemory() >> 20;
    folder.write("ir.wav", std::string(free / 4, ' '));
    for (int i = 0; i < 100; ++i)
        ASSERT_TRUE(hasMemoryFor(sample)) << "only to look for it takes no memory: " << i;
    setSizeInMemory(nullptr);
}

// A megabyte can list a quarter of a million empty names.
TEST(SettingsOfInstances, listNoMoreThanCanBeRead)
{
    Settings settings;
    settings.uri = "urn:corvina:test";
    // One name more than may be read. writeSettings() has to leave it out, or the saved settings
    // could not be opened again.
    settings.uris.resize(largest::listedInSettings + 1);
    auto data = writeSettings(settings);
    const auto read = readSettings(data);
    ASSERT_TRUE(read) << "what was saved can be opened again";
    EXPECT_EQ(read->uris.size(), largest::listedInSettings);

    // 8 bytes of header, 4 for the length of the URI, its 16 characters and 4 for the number of
    // controls: the number of names is at byte 32.
    const size_t count = kSettingsHeaderSize + 4 + settings.uri.size() + 4;  // after the number of controls
    bytes::storeBig(&data[count], uint32_t(largest::listedInSettings + 1));
    // An empty name is just its length, four zero bytes. With one more of them, the list agrees
    // with its new number again, and only the limit is exceeded.
    data.insert(data.begin() + int64_t(count) + 4, 4, 0);
    // The last four bytes are the checksum of all before them. It is renewed, or else the data
    // would be refused as damaged and the limit would not be tested.
    const auto checked = std::span(data).first(data.size() - 4);
    bytes::storeBig(&data[checked.size()], checksumOf(checked));
    EXPECT_FALSE(readSettings(data));
}

}  // namespace
