// LV2 plug-ins in their node, held against lv2apply and their own examples.
#include <fcntl.h>

#include <csignal>
#include <cstring>
#include <fstream>
#include <random>

#include "frameworks/KxAudioUnitSupport/PlugInWorld.h"
#include "frameworks/KxAudioUnitSupport/tests/TestBundles.h"
#include "kxaudioengine/Engine/Host/HostText.h"
#include "kxaudioengine/Engine/Host/PlugInSettings.h"
#include "kxfiles/Source/CFileRef.h"
#include "pelionpro/core/PlugIns/Lv2Node.h"
#include "pelionpro/core/PlugIns/Lv2PlugIns.h"
#include "pelionpro/core/PnAlert.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Time/Transport.h"
#include "platform/base/Clock.h"
#include "platform/base/Log.h"
#include "platform/base/Sanitizers.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Command.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/HangingServer.h"

using namespace pelion;

namespace {

using Samples = std::vector<float>;
constexpr Long kRate = 48000;

// The seed is fixed, so two calls of the same length give the same samples. Tests rely on this
// when they compare an output with an input or with another run.
Samples noise(size_t frames)
{
    std::minstd_rand random(7);
    Samples samples(frames);
    std::ranges::generate(samples, [&] { return std::uniform_real_distribution(-0.5F, 0.5F)(random); });
    return samples;
}

// A test adds its bundles first, then calls make and right after it load, which loads the node
// that was made last. Bundles or presets that are added after make are not seen by that node,
// because make is what opens the folders.
struct Lv2Nodes : testing::Test {
    // One that is installed, or one of testplugins.cpp.
    std::unique_ptr<Lv2Node> make(const std::string& uri, Long inputs, Long outputs, Long block = 512)
    {
        auto& world = lv2::PlugInWorld::shared();
        const std::lock_guard lock(world.mutex);
        // The world is shared by the whole process, so this opens what lies in the test's folder
        // at each make. The lock is held until make returns, thus also while the node is built and
        // its channels are set.
        for (const auto& entry : std::filesystem::directory_iterator(bundles.path("")))
            world.open(entry.path());
        auto presets = world.contents().presets;
        // Only the presets of this plug-in stay, so that program 0 in the tests is its own first
        // preset and not that of another plug-in in the world.
        std::erase_if(presets, [&](const auto& preset) { return preset.plugIn != uri; });
        auto plugIn = std::make_shared<Lv2PlugIn>(
            Lv2PlugIn {std::make_shared<const lv2::PlugIn>(world.describe(uri).value()), std::move(presets)});
        auto node = std::make_unique<Lv2Node>(std::move(plugIn), concertFolder);
        // When no configuration fits, configurationFor gives -1 and that is handed on here. Choose
        // channel counts that the plug-in or its node offers.
        node->SetIO(inputs, outputs, configurationFor(*node, inputs, outputs));
        m_load = {block, node.get()};
        return node;
    }
    // A failed assertion marks the test as failed but only leaves this method, so the body of the
    // test goes on. No call of play hands over more frames at once than the 4096 given here; the
    // last argument is the block length from make.
    void load() const { ASSERT_EQ(m_load.second->Load(4096, kRate, m_load.first), 0); }

    // Bus formats are compared with plain channel counts: 0 for no input, 1 for mono, 2 for
    // stereo. The second argument of GetBusFormat is 1 for the input side and 0 for the output
    // side, and the first configuration that fits is taken.
    static Long configurationFor(Lv2Node& node, Long inputs, Long outputs)
    {
        for (Long i = 0; i < node.PlugInfo(kInfoNumConfigurations); ++i) {
            if (node.GetBusFormat(i, 1, 0) == inputs && node.GetBusFormat(i, 0, 0) == outputs)
                return i;
        }
        return -1;
    }
    // Controls are counted from 1, and the name must match exactly. An unknown name throws, which
    // ends the test as failed instead of letting it turn some other control.
    static Long controlNamed(Lv2Node& node, const std::string& name)
    {
        for (Long control = 1; control < node.PlugInfo(kInfoControlCount); ++control) {
            if (node.CopyControlName(short(control)) == name)
                return control;
        }
        throw std::runtime_error("no control " + name);
    }

    // Two channels, in engine blocks of the given length; the input goes to both.
    static std::array<Samples, 2> play(Lv2Node& node, const Samples& input, size_t block = 4096, size_t start = 0)
    {
        std::array<Samples, 2> output {Samples(input.size()), Samples(input.size())};
        // The last block may be shorter. 20,000 frames in blocks of 4096 make four full blocks and
        // one of 3616.
        for (size_t done = 0; done < input.size(); done += block) {
            const size_t frames = std::min(block, input.size() - done);
            // The node gets copies, so whatever it writes into its input buffers cannot change the
            // samples that a test compares with afterwards.
            Samples left(input.begin() + long(done), input.begin() + long(done + frames)), right = left;
            float* in[] = {left.data(), right.data()};
            // The node writes straight into the result at the place of this block. What it leaves
            // untouched stays 0, such as the second channel of a mono node.
            float* out[] = {&output[0][done], &output[1][done]};
            const MDPlugInputBusList inputs {.numBuses = 1, .buses = {{{node.inputBusFormat[0], in}, {}}}};
            const MDPlugOutputBusList outputs {1, {{{node.outputBusFormat[0], out}}}};
            // The position counts from start, on the same time line as the events given to
            // MidiEvent. With start 1000, a note at time 1099 belongs at index 99 of the result.
            node.Process(&inputs, &outputs, Long(start + done), Long(frames), 0, nullptr, kDeviceLevel);
        }
        return output;
    }

    // Of one of testplugins.cpp.
    void addPreset(const std::string& plugIn) const
    {
        create_directory(bundles.path("preset.lv2"));
        // The stream is a temporary and closes at the end of this statement, so the file is
        // complete before make opens the folder. The value 0.75 shows up as position 7500 of
        // 10,000 in the tests that choose this preset.
        std::ofstream(bundles.path("preset.lv2") / "manifest.ttl")
            << "@prefix lv2: <http://lv2plug.in/ns/lv2core#> .\n"
               "<urn:corvina:test:loud> a <http://lv2plug.in/ns/ext/presets#Preset> ; lv2:appliesTo <urn:corvina:test:"
            << plugIn
            << "> ;\n<http://www.w3.org/2000/01/rdf-schema#label> \"Loud\" ; lv2:port [ lv2:symbol \"level\" ;\n"
               "<http://lv2plug.in/ns/ext/presets#value> 0.75 ] .\n";
    }

    TestBundles bundles;
    TemporaryFolder folder;
    // Empty unless a test sets it. It is handed to each node that make builds, so tests about
    // files set it before they call make.
    std::filesystem::path concertFolder;

private:
    // The block length and the node that load will use. The pointer does not own the node; it is
    // good only as long as the test keeps what make returned.
    std::pair<Long, Lv2Node*> m_load;
};

TEST_F(Lv2Nodes, soundLikeLv2apply)
{
    bundles.addInstalled("mda.lv2");
    bundles.addInstalled("eg-amp.lv2");
    const auto input = noise(20'000);
    const auto raw = folder.path() / "in.f32", in = folder.path() / "in.wav", out = folder.path() / "out.wav";
    // Raw 32-bit floats without a header, four bytes to a sample; sox learns the rate and the
    // channel count from its arguments below.
    std::ofstream(raw).write(reinterpret_cast<const char*>(input.data()), std::ssize(input) * 4);
    const struct {
        const char *uri, *symbol, *name;
        float value;
        int channels;
    } cases[] = {
        {"http://lv2plug.in/plugins/eg-amp", "gain", "Gain", -7.5F, 1},
        {"http://drobilla.net/plugins/mda/Overdrive", "drive", "Drive", 0.8F, 2},
        {"http://drobilla.net/plugins/mda/Bandisto", "l_dist", "L Dist", 0.9F, 2},
        {"http://drobilla.net/plugins/mda/Limiter", "thresh", "Thresh", 0.2F, 2},
        {"http://drobilla.net/plugins/mda/Delay", "fx_mix", "FX Mix", 0.4F, 2},
        {"http://drobilla.net/plugins/mda/Ambience", "mix", "Mix", 0.6F, 2},
    };
    for (const auto& [uri, symbol, name, value, channels] : cases) {
        SCOPED_TRACE(uri);
        // The file gets as many channels as the plug-in has. For stereo "remix 1 1" copies the one
        // channel to both, as play does for the node.
        outputOf("sox -r 48000 -c 1 " + raw.string() + " -e floating-point -b 32 " + in.string() + " remix 1"
            + (channels > 1 ? " 1" : ""));
        // The value goes to lv2apply as the same text that the node is given below, so both start
        // from the same rounding.
        outputOf("lv2apply -i " + in.string() + " -o " + out.string() + " -c " + symbol + " " + std::to_string(value)
            + " " + uri + " 2>&1");
        // Back to raw floats, first channel only. 20,000 samples must come back as 80,000 bytes;
        // another length would mean that the two outputs cannot be compared sample by sample.
        const auto bytes = outputOf("sox " + out.string() + " -t f32 - remix 1");
        ASSERT_EQ(bytes.size(), input.size() * 4);
        Samples expected(input.size());
        std::memcpy(expected.data(), bytes.data(), bytes.size());

        const auto node = make(uri, channels, channels);
        load();
        const auto control = short(controlNamed(*node, name));
        Long position = 0;
        // The node turns the text into a position on the control's own scale, and SetControlValue
        // takes that position and not the value of the plug-in.
        ASSERT_EQ(node->GetControlValueFromString(control, std::to_string(value), position), 0);
        node->SetControlValue(control, position);
        const auto heard = play(*node, input)[0];
        double error = 0, energy = 0;
        for (size_t i = 0; i < expected.size(); ++i) {
            error += std::pow(heard[i] - expected[i], 2);
            energy += std::pow(expected[i], 2);
        }
        // Without this, two silent outputs could pass for a match. The next line then asks that
        // the difference be under a thousandth of the signal, which is 60 dB below it.
        EXPECT_GT(energy, 1);
        EXPECT_LT(std::sqrt(error / energy), 1e-3);  // a control has 10,000 steps
    }
}

TEST_F(Lv2Nodes, letAReverbFadeOutWhenItsInputEnds)
{
    bundles.addInstalled("mda.lv2");
    // The tone has full strength up to frame 8000 and falls evenly to nothing at 10,000; at 9000
    // the factor is (10,000 - 9000) / 2000 = 0.5. The input itself therefore ends without a jump,
    // and the rest of the four seconds is silence.
    constexpr size_t fade = 8000, end = 10'000;
    Samples input(4 * kRate);
    for (size_t i = 0; i < end; ++i)
        input[i] = 0.3F * std::sin(0.03F * float(i)) * std::min(1.0F, float(end - i) / float(end - fade));
    for (const size_t block : {64, 1000}) {
        SCOPED_TRACE(block);
        const auto node = make("http://drobilla.net/plugins/mda/Ambience", 2, 2, Long(block));
        load();
        const auto heard = play(*node, input, block)[0];
        // The second difference is small for a smooth tone and large for a jump: this sine bends
        // by at most about 0.3 * 0.03² = 0.00027 a sample, while a sudden step of 0.1 shows as
        // 0.1. It reads two samples back, so from must be at least 2.
        const auto largestBend = [&](size_t from, size_t to) {
            float largest = 0;
            for (size_t i = from; i < to; ++i)
                largest = std::max(largest, std::abs(heard[i] - 2 * heard[i - 1] + heard[i - 2]));
            return largest;
        };
        // The steady tone from 4000 to 8000 sets the measure for everything after it, the end of
        // the input and the end of the tail included.
        EXPECT_LT(largestBend(fade, heard.size()), 2 * largestBend(fade / 2, fade)) << "a click";
        // One thousand frames after the input has ended the reverb must still sound; otherwise a
        // node that cuts the tail off could pass.
        EXPECT_GT(*std::max_element(&heard[end + 1000], &heard[end + 2000]), 0.001F);
        EXPECT_EQ(heard.back(), 0) << "it comes to rest";
    }
}

TEST_F(Lv2Nodes, keepTheMetronomeOnTheBeat)
{
    constexpr int frames = 256;
    constexpr double tempo = 150;
    bundles.addInstalled("eg-metro.lv2");
    // An outside clock is followed in nearly its tempo, and its beat is corrected.
    for (const double tempoOutside : {tempo, 149.91}) {
        SCOPED_TRACE(tempoOutside);
        // In the second round the transport keeps its 150 but is told the beats of a slower clock,
        // so the clicks must follow 149.91.
        const bool isLed = tempoOutside != tempo;
        const auto node = make("http://lv2plug.in/plugins/eg-metro", 1, 1);
        Transport transport;
        transport.tempo = tempo;
        node->transport = &transport;
        load();
        // Frames for a beat: 60 * 48,000 / 150 = 19,200, and about 19,211.5 at 149.91.
        const double beat = 60 * kRate / tempoOutside;
        std::vector<size_t> clicks;
        Samples played;
        transport.start(true);
        for (int block = 0; block < 4000; ++block) {
            const int position = block * frames;
            // For these 49 blocks, 12,544 frames, the node is not called while the transport runs
            // on. It must find the beat again afterwards and not continue from where it stopped.
            const bool isResting = block > 200 && block < 250;
            const Samples nothing(frames);
            const auto heard = isResting ? nothing : play(*node, nothing, frames, size_t(position))[0];
            std::ranges::copy(heard, std::back_inserter(played));
            if (isLed)
                transport.followOutside(0, position / beat, false);
            // Advanced only after the block has been played, so that the node sees the time at
            // which its block begins.
            transport.advance(frames, kRate, position);
        }
        // A click rises out of silence.
        size_t quiet = 0;
        // Only a rise after more than 5000 quiet frames counts, so the swings within one click are
        // not taken for further clicks. A click at frame 0 is not counted, as no silence came
        // before it.
        for (size_t i = 0; i < played.size(); ++i) {
            if (std::abs(played[i]) > 1e-4 && quiet > 5000)
                clicks.push_back(i);
            quiet = std::abs(played[i]) > 1e-4 ? 0 : quiet + 1;
        }
        // 4000 blocks of 256 frames hold about 53 beats. The margin leaves room for the first
        // click and for the pause.
        ASSERT_GE(clicks.size(), 40U);
        // 192 frames, or 4 ms, while an outside clock is followed, and 4 frames otherwise.
        const int mostOff = isLed ? kRate / 250 : 4;
        // The remainder is the distance to the nearest whole number of beats from the first click,
        // early or late. A click 38,403 frames after it is off by 3 at 19,200 a beat, and a click
        // lost in the pause does no harm.
        for (const size_t click : clicks)
            EXPECT_NEAR(std::remainder(double(click) - double(clicks[0]), beat), 0, mostOff) << click;
    }
}

TEST_F(Lv2Nodes, findTheirFilesAgainAlsoInAConcertThatHasMoved)
{
    bundles.addInstalled("eg-sampler.lv2");
    constexpr const char* uri = "http://lv2plug.in/plugins/eg-sampler";
    const auto concert = folder.path() / "old";
    create_directory(concert);
    outputOf("sox -n -r 48000 -b 16 " + (concert / "Tone.wav").string() + " synth 1 sine 1000 gain -6");
    // Returns the pitch that is heard, in hertz. The short play after the sleep gives the plug-in
    // a run in which the answer of its worker can arrive, before the note is sent.
    const auto listen = [&](Lv2Node& node) {
        play(node, Samples(48'000));  // its worker reads the file meanwhile
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        play(node, Samples(4096));
        const MidiRegion note {.time = 0, .status = 0x90, .data1 = 60, .data2 = 127};
        node.MidiEvent(&note, true);
        const auto heard = play(node, Samples(24'000))[0];
        int crossings = 0;
        for (size_t i = 1; i < heard.size(); ++i)
            crossings += heard[i - 1] < 0 && heard[i] >= 0;
        // 24,000 frames are half a second. 1000 Hz rises through zero about 500 times in them, and
        // twice that is the pitch; one crossing more or less changes the result by 2.
        return crossings * 2;
    };
    concertFolder = concert;
    const auto node = make(uri, 0, 2);
    load();
    ASSERT_TRUE(node->playFile(0, concert / "Tone.wav"));
    EXPECT_NEAR(listen(*node), 1000, 10);
    EXPECT_EQ(node->playedFiles(), std::vector<std::string> {concert / "Tone.wav"});
    const auto state = node->ownState();
    concertFolder = folder.path();
    EXPECT_EQ(node->ownState(), state) << "the concert was only saved elsewhere";
    // Set back before the settings are taken, so that they are saved with the file inside the
    // concert's folder.
    concertFolder = concert;
    const auto settings = settingsOf(*node);

    const auto moved = folder.path() / "new";
    // The old path is gone after this, so the file can only be found through the folder of the
    // concert.
    rename(concert, moved);
    concertFolder = moved;
    const auto again = make(uri, 0, 2);
    load();
    ASSERT_EQ(again->SetSettings(settings.data(), Long(settings.size()), 0), 0);
    std::vector<CFileRef> files;
    again->GetUsedFiles(files);
    ASSERT_EQ(files.size(), 1U);
    EXPECT_EQ(std::string(files[0]), moved / "Tone.wav");
    EXPECT_NEAR(listen(*again), 1000, 10);

    std::string alert;
    // The handler writes to a local variable, so it is taken away again below before that variable
    // ends.
    PnApplicationSetAlertHandler([&](const PnAlert& shown) {
        alert = shown.text;
        return false;
    });
    // Now the file is at neither place. One node is kept to be saved without it, the other to wait
    // for it.
    rename(moved / "Tone.wav", moved / "Away.wav");
    const auto silent = make(uri, 0, 2);
    load();
    silent->SetSettings(settings.data(), Long(settings.size()), 0);
    EXPECT_NE(alert.find("Tone.wav"), std::string::npos);
    // This node gets no settings again later. Once the file is back, only its calls to Idle can
    // bring the sound.
    const auto patient = make(uri, 0, 2);
    load();
    patient->SetSettings(settings.data(), Long(settings.size()), 0);
    PnApplicationSetAlertHandler(nullptr);

    // What is saved without the file finds it when it is back, unless there is another one by then.
    const auto savedWithout = settingsOf(*silent);
    rename(moved / "Away.wav", moved / "Tone.wav");
    EXPECT_TRUE(eventually([&] { return std::abs(listen(*patient) - 1000) < 10; }, [&] { patient->Idle(); }));
    const auto back = make(uri, 0, 2);
    load();
    ASSERT_EQ(back->SetSettings(savedWithout.data(), Long(savedWithout.size()), 0), 0);
    EXPECT_EQ(back->playedFiles(), std::vector<std::string> {moved / "Tone.wav"});
    outputOf("sox -n -r 48000 -b 16 " + (moved / "Other.wav").string() + " synth 1 sine 500 gain -6");
    // Tone.wav is there again by now, but this node is given another file, and the later choice
    // must win: 500 Hz and not 1000.
    ASSERT_TRUE(silent->playFile(0, moved / "Other.wav"));
    EXPECT_NEAR(listen(*silent), 500, 10);
    EXPECT_EQ(silent->playedFiles(), std::vector<std::string> {moved / "Other.wav"});

    // For another computer, users put the file beside the concert.
    rename(moved / "Tone.wav", folder.path() / "Tone.wav");
    // The file now lies in the parent of the concert's folder, and the settings are those from
    // before the first move.
    const auto elsewhere = make(uri, 0, 2);
    load();
    ASSERT_EQ(elsewhere->SetSettings(settings.data(), Long(settings.size()), 0), 0);
    EXPECT_EQ(elsewhere->playedFiles(), std::vector<std::string> {folder.path() / "Tone.wav"});
}

// One of them ignores the message that names the file.
TEST_F(Lv2Nodes, convolveWithTheChosenFileAlsoAfterReopening)
{
    bundles.addInstalled("convo.lv2");
    bundles.addInstalled("zeroconvo.lv2");
    const auto file = folder.path() / "Room.wav";
    outputOf("sox -n -r 48000 -b 16 " + file.string() + " synth 0.1 square 100 gain -6");
    // The file may be loaded in the background, so noise is played and Idle called until something
    // comes out.
    const auto isHeard = [](Lv2Node& node) {
        return eventually([&] { return std::ranges::max(play(node, noise(4096))[0]) > 0.01F; }, [&] { node.Idle(); });
    };
    for (const std::string uri :
        {"http://gareus.org/oss/lv2/convoLV2#Stereo", "http://gareus.org/oss/lv2/zeroconvolv#CfgStereo"}) {
        const auto node = make(uri, 2, 2);
        load();
        ASSERT_TRUE(node->playFile(0, file));
        // Saved right after the choice, perhaps before the plug-in has taken the file. Settings
        // from this moment must bring the file back just as those saved once it is heard.
        const auto savedAtOnce = settingsOf(*node);
        EXPECT_TRUE(isHeard(*node)) << uri;
        EXPECT_EQ(node->playedFiles(), std::vector<std::string> {file}) << uri;
        for (const auto& settings : {savedAtOnce, settingsOf(*node)}) {
            const auto again = make(uri, 2, 2);
            load();
            ASSERT_EQ(again->SetSettings(settings.data(), Long(settings.size()), 0), 0);
            EXPECT_TRUE(isHeard(*again)) << uri;
        }
    }
}

// This one opens its file while its settings are loaded.
TEST_F(Lv2Nodes, doNotWaitForAFileThatSomebodyElseUses)
{
    bundles.addInstalled("zeroconvo.lv2");
    const auto file = folder.path() / "Room.wav";
    outputOf("sox -n -r 48000 -b 16 " + file.string() + " synth 0.1 square 100 gain -6");
    constexpr const char* uri = "http://gareus.org/oss/lv2/zeroconvolv#CfgStereo";
    const auto node = make(uri, 2, 2);
    load();
    ASSERT_TRUE(node->playFile(0, file));
    const auto settings = settingsOf(*node);
    // Waits until the plug-in itself is done with the file before somebody else lays hands on it.
    ASSERT_TRUE(
        eventually([&] { return !node->playedFiles().empty(); }, [&] { play(*node, noise(4096)), node->Idle(); }));

    const Descriptor other(::open(file.c_str(), O_RDWR | O_CLOEXEC));
    // The kernel signals the holder of a lease when another wants to open the file. The usual
    // SIGIO would end the process, whereas SIGURG is ignored by default.
    ASSERT_EQ(::fcntl(other.get(), F_SETSIG, SIGURG), 0);
    // A write lease is granted only while nobody else has the file open, so this is tried until
    // the first node has closed it. From then on an ordinary open of the file blocks until the
    // lease is given up or the kernel breaks it.
    ASSERT_TRUE(eventually([&] { return ::fcntl(other.get(), F_SETLEASE, F_WRLCK) == 0; }));
    std::string alert;
    PnApplicationSetAlertHandler([&](const PnAlert& shown) {
        alert = shown.text;
        return false;
    });
    const auto again = make(uri, 2, 2);
    load();
    const auto start = microsecondsNow();
    again->SetSettings(settings.data(), Long(settings.size()), 0);
    // In microseconds, thus 30 seconds. Linux breaks a lease after 45 by default, so a node that
    // waited for that would be over the limit.
    EXPECT_LT(microsecondsNow() - start, 30'000'000U);
    PnApplicationSetAlertHandler(nullptr);
    EXPECT_NE(alert.find("cannot be read"), std::string::npos) << alert;
}

TEST_F(Lv2Nodes, doNotWaitForAFileWhoseServerHangs)
{
    const HangingServer server(folder);
    if (!server.isThere)
        GTEST_SKIP() << "nothing can be mounted here";
    bundles.addInstalled("zeroconvo.lv2");
    const auto file = server.path + "/Room.wav";
    outputOf("sox -n -r 48000 -b 16 " + file + " synth 0.1 square 100 gain -6");
    constexpr const char* uri = "http://gareus.org/oss/lv2/zeroconvolv#CfgStereo";
    const auto node = make(uri, 2, 2);
    load();
    ASSERT_TRUE(node->playFile(0, file));
    const auto settings = settingsOf(*node);
    const auto again = make(uri, 2, 2);
    load();
    // The server stops answering only after both nodes are loaded. It is made to answer again
    // further down in this same thread, so if setting or saving the settings waited for the file,
    // the test would not get there.
    server.hang();
    again->SetSettings(settings.data(), Long(settings.size()), 0);
    settingsOf(*again);
    server.answer();
    // No new settings are given: once the server answers, the node must get its file by itself.
    EXPECT_TRUE(
        eventually([&] { return !again->playedFiles().empty(); }, [&] { play(*again, noise(4096)), again->Idle(); }));
}

// It would take memory for all that the file says.
TEST_F(Lv2Nodes, getNoSoundThatClaimsToBeEndless)
{
    PnRuntime::shared();  // installs what measures sounds
    bundles.addInstalled("convo.lv2");
    const auto file = folder.path() / "Room.mp3";
    outputOf("ffmpeg -f lavfi -i sine=d=0.1 " + file.string() + " 2>&1");
    constexpr const char* uri = "http://gareus.org/oss/lv2/convoLV2#Stereo";
    const auto node = make(uri, 2, 2);
    load();
    ASSERT_TRUE(node->playFile(0, file));
    // Saved while the file is still as it was made; only the file changes afterwards.
    const auto settings = settingsOf(*node);
    std::fstream mp3(file);
    std::string content(std::istreambuf_iterator(mp3), {});
    // The encoder writes one of the two marks. The missing one gives npos, the largest value, so
    // min picks the one that is there.
    const auto header = std::min(content.find("Info"), content.find("Xing"));
    ASSERT_NE(header, content.npos);
    // Four bytes of mark and four of flags come before the number of frames, which is stored with
    // its highest byte first. It becomes 2,147,483,647 for a tenth of a second of sound. The flush
    // puts it into the file before the next node reads it.
    mp3.seekp(std::streamoff(header) + 8).write("\x7F\xFF\xFF\xFF", 4).flush();

    std::string alert;
    PnApplicationSetAlertHandler([&](const PnAlert& shown) {
        alert = shown.text;
        return false;
    });
    const auto again = make(uri, 2, 2);
    load();
    again->SetSettings(settings.data(), Long(settings.size()), 0);
    PnApplicationSetAlertHandler(nullptr);
    EXPECT_NE(alert.find("does not say how long its sound is"), std::string::npos) << alert;
    // With its file refused, the node must still be able to play.
    play(*again, noise(4096));
}

TEST_F(Lv2Nodes, playNotesAtTheirFramesAlsoInBlocksThatAreCut)
{
    bundles.add("notes", TestBundles::Midi);
    const auto node = make("urn:corvina:test:notes", 0, 2, 100);
    load();
    // The node runs in blocks of 100 while the engine asks for 1000. The times lie on the edges of
    // both: 99 ends the first small block, 100 begins the second, 1200 falls into the second
    // engine block. The one at -5 is before the beginning and must not be heard.
    for (const auto& [time, velocity] : {std::pair(-5, 10), {0, 20}, {99, 30}, {100, 40}, {737, 50}, {1200, 60}}) {
        const MidiRegion note {.time = 1000 + time, .status = 0x90, .data1 = 60, .data2 = uint8_t(velocity)};
        node->MidiEvent(&note, true);
    }
    const auto heard = play(*node, Samples(2000), 1000, 1000)[1];
    std::map<size_t, int> notes;
    for (size_t frame = 0; frame < heard.size(); ++frame) {
        // The test plug-in puts out velocity / 127 at the frame of a note, so a sample of 0.394 is
        // read as 50.
        if (heard[frame] != 0)
            notes[frame] = int(std::lround(heard[frame] * 127));
    }
    EXPECT_EQ(notes, (std::map<size_t, int> {{0, 20}, {99, 30}, {100, 40}, {737, 50}, {1200, 60}}));

    // The ends of notes get through when the player has gone wild.
    for (int i = 0; i < 3000; ++i) {
        const MidiRegion note {.time = 5000, .status = 0x90, .data1 = 60, .data2 = uint8_t(i < 2000 ? 100 : 0)};
        node->MidiEvent(&note, true);
    }
    // Comes after 2000 notes and 1000 ends at one and the same time, and is later than they are,
    // so that a wrong order could be noticed.
    const MidiRegion last {.time = 5050, .status = 0x90, .data1 = 60, .data2 = 0};
    node->MidiEvent(&last, true);
    EXPECT_GE(play(*node, Samples(200), 200, 5000)[0][0], 0) << "none is out of order";
}

// Such as a drum kit that has an output for each drum.
TEST_F(Lv2Nodes, letAllOutputsBeHeardWithoutFurtherStrips)
{
    bundles.add("notes", TestBundles::Midi | TestBundles::ThreeOutputs);
    const auto node = make("urn:corvina:test:notes", 0, 2);
    load();
    const MidiRegion note {.time = 0, .status = 0x90, .data1 = 60, .data2 = 127};
    node->MidiEvent(&note, true);
    const auto [left, right] = play(*node, Samples(512));
    // Velocity 127 is a sample of 1 in this plug-in, and 0.708 is 3 dB below that.
    EXPECT_NEAR(left[0], 0.708F, 0.001F);
    EXPECT_EQ(left, right);
}

TEST_F(Lv2Nodes, playNotesInOrderWhenControllersAreReset)
{
    bundles.add("notes", TestBundles::Midi);
    const auto node = make("urn:corvina:test:notes", 0, 2);
    load();
    const auto send = [&](Long time, uint8_t status, uint8_t data1, uint8_t data2) {
        const MidiRegion event {.time = time, .status = status, .data1 = data1, .data2 = data2};
        node->MidiEvent(&event, true);
    };
    // Gives the frame of the first sample with this velocity, 200 when there is none among the 200
    // frames, and -1 when the first sample is negative, by which the plug-in reports a wrong
    // order.
    const auto frameOf = [&](int velocity, Long start) {
        const auto heard = play(*node, Samples(200), 200, size_t(start))[0];
        const auto place = std::ranges::find_if(heard, [&](float sample) { return std::lround(sample * 127) == velocity; });
        return heard[0] < 0 ? -1 : int(place - heard.begin());
    };
    send(1050, 0x90, 60, 20);
    // The pedal is released at time 0, although a note for 1050 is already waiting. The note that
    // follows must still come at its own frame, 1060 - 1000 = 60.
    send(0, 0xB0, 64, 0);
    send(1060, 0x90, 62, 30);
    EXPECT_EQ(frameOf(30, 1000), 60);

    // After a new beginning time may have gone back.
    send(90'000, 0x90, 60, 20);
    send(90'000, 0xB0, 64, 0);
    // Without this, the events still waiting for 90,000 would stand before the note at 10. They
    // must be gone, which the last line checks by playing from 90,000.
    node->Prime();
    send(10, 0x90, 60, 30);
    EXPECT_EQ(frameOf(30, 0), 10);
    EXPECT_EQ(frameOf(20, 90'000), 200) << "an old note";
}

TEST_F(Lv2Nodes, letNoSamplePassThatIsNoNumber)
{
    bundles.add("broken", TestBundles::Sound);
    const auto node = make("urn:corvina:test:broken", 2, 2);
    load();
    const auto input = noise(1000);
    EXPECT_EQ(play(*node, input)[1], input);
    const auto level = short(controlNamed(*node, "level"));
    node->SetControlValue(level, 10'000);
    // The expected samples are zeros. This also shows that no NaN is left, since a NaN is equal to
    // nothing.
    EXPECT_EQ(play(*node, input)[1], Samples(1000));
    node->SetControlValue(level, 0);
    EXPECT_EQ(play(*node, input)[0], Samples(1000)) << "it begins anew first";
    // Turning the control back is not enough: the node stays silent until Idle has run, and only
    // then passes the input again.
    node->Idle();
    EXPECT_EQ(play(*node, input)[0], input);
}

// A widespread synthesiser crashes otherwise.
TEST_F(Lv2Nodes, mayRelyOnMemoryThatTheyDoNotInitialise)
{
    if (CORVINA_ADDRESS_SANITIZER || CORVINA_THREAD_SANITIZER)
        GTEST_SKIP() << "the sanitizer has an allocator of its own";
    bundles.add("careless", TestBundles::Sound);
    const auto node = make("urn:corvina:test:careless", 2, 2);
    // Each call takes and frees 8 MB. The C library gets so large a block from the system at
    // first, and after it is freed serves such sizes from its heap, so the second call leaves used
    // memory behind. What load then allocates need not be zero by chance.
    for (int i = 0; i < 2; ++i)
        EXPECT_NE(noise(2'000'000).back(), 0) << "the C library now reuses large blocks";
    load();
    EXPECT_EQ(play(*node, Samples(64, 0.5F))[0].back(), 0.5F);
}

// Amplifiers set up their convolvers anew for another length, and crash if they run meanwhile.
TEST_F(Lv2Nodes, runOutTheirTailInBlocksOfTheLengthThatTheyPlay)
{
    bundles.add("busy", TestBundles::Sound);
    const auto node = make("urn:corvina:test:busy", 2, 2, 128);
    load();
    // Set after load and above the block length, so that the probe shows the shortest run from
    // here on. The 4800 frames of silence are 37.5 blocks of 128, yet the last run must not be one
    // of 64.
    TestBundles::probe().shortestRun = 1000;
    (void)node->playSilence(kRate / 10);
    EXPECT_EQ(TestBundles::probe().shortestRun, 128U);
}

TEST_F(Lv2Nodes, haveWarmedUpBeforeTheFirstNoteAfterReopening)
{
    bundles.add("tubes", TestBundles::Sound);
    // The node that was saved is gone before the second one is made; only the settings pass
    // between them.
    const auto settings = [&] {
        const auto node = make("urn:corvina:test:tubes", 2, 2, 128);
        load();
        return settingsOf(*node);
    }();
    const auto node = make("urn:corvina:test:tubes", 2, 2, 128);
    load();
    ASSERT_EQ(node->SetSettings(settings.data(), Long(settings.size()), 0), 0);
    const auto input = noise(1000);
    // All 1000 samples are compared from the very first on, so nothing of the warming up may be
    // heard.
    EXPECT_EQ(play(*node, input)[1], input);
}

#if !CORVINA_THREAD_SANITIZER  // which holds signals back
TEST_F(Lv2Nodes, areLeftOutOnceTheyNeverReturn)
{
    bundles.add("stuck", TestBundles::Sound);
    const auto node = make("urn:corvina:test:stuck", 2, 2);
    load();
    // Must be taken before the first play, in which the plug-in hangs. Afterwards the node has to
    // give the same settings without the plug-in's help.
    const auto settings = settingsOf(*node);
    EXPECT_EQ(play(*node, noise(1000))[1], Samples(1000));
    EXPECT_EQ(node->flags, kPlugStuck);
    EXPECT_EQ(settingsOf(*node), settings);
}

TEST_F(Lv2Nodes, areStoredWithWhatWasTurnedBeforeTheyHung)
{
    bundles.add("stuck", TestBundles::Sound);
    // Has to come before make, which reads the presets.
    addPreset("stuck");
    const auto node = make("urn:corvina:test:stuck", 2, 2);
    load();
    const auto level = short(controlNamed(*node, "level"));
    ASSERT_EQ(node->SetProgram(0), 0);
    EXPECT_EQ(node->GetControlValue(level), 7500);
    // Turned after the preset was chosen and before the plug-in has run, so 2500 and not the 7500
    // of the preset must be stored.
    node->SetControlValue(level, 2500);
    play(*node, noise(1000));
    ASSERT_TRUE(node->isStuck());

    const auto settings = settingsOf(*node);
    const auto again = make("urn:corvina:test:stuck", 2, 2);
    load();
    ASSERT_EQ(again->SetSettings(settings.data(), Long(settings.size()), 0), 0);
    EXPECT_EQ(again->GetControlValue(level), 2500);
}

TEST_F(Lv2Nodes, sayThatTheyCannotTakeTheChosenFile)
{
    bundles.add("stuck", TestBundles::Sound | TestBundles::File);
    const auto node = make("urn:corvina:test:stuck", 2, 2);
    load();
    std::string alert;
    PnApplicationSetAlertHandler([&](const PnAlert& shown) {
        alert = shown.text;
        return false;
    });
    TestBundles::probe().throwsIn = TestProbe::Restore;
    EXPECT_TRUE(node->playFile(0, "/chosen.wav"));
    EXPECT_TRUE(eventually([&] { return alert.ends_with("could not take its settings."); }, [&] { node->Idle(); }));
    // The probe is shared by the tests, so it is put back for those that follow.
    TestBundles::probe().throwsIn = TestProbe::Nowhere;
    PnApplicationSetAlertHandler(nullptr);
}

// They may have kept a lock for which any other call would wait.
TEST_F(Lv2Nodes, areNotCalledAgainOnceTheyHaveHung)
{
    bundles.add("stuck", TestBundles::Sound | TestBundles::File);
    const auto node = make("urn:corvina:test:stuck", 2, 2);
    load();
    ASSERT_TRUE(node->playFile(0, "/chosen.wav"));
    play(*node, noise(1000));
    ASSERT_TRUE(node->isStuck());
    const int numSaved = TestBundles::probe().numSaved;
    // Idle is called for 0.7 seconds, enough turns to notice if it still asked the plug-in for its
    // state.
    for (const auto start = microsecondsNow(); microsecondsNow() - start < 700'000;)
        node->Idle();
    EXPECT_EQ(TestBundles::probe().numSaved, numSaved);
    EXPECT_EQ(node->playedFiles(), std::vector<std::string> {"/chosen.wav"}) << "it is stored with it";
}
#endif

TEST_F(Lv2Nodes, keepExactValuesAndRefuseForeignSettings)
{
    bundles.addInstalled("mda.lv2");
    const auto piano = make("http://drobilla.net/plugins/mda/EPiano", 0, 2);
    load();
    const auto named = [&](const std::string& name) { return short(controlNamed(*piano, name)); };
    EXPECT_EQ(piano->GetControlValueLimit(named("Hardness")), 10'000);
    EXPECT_EQ(piano->GetControlValueLimit(short(piano->PlugInfo(kInfoControlCount) - 1)), 0) << "the input for notes";
    ASSERT_EQ(piano->CopyFactorySettingName(0), "Autopan");
    // The state before any preset; further down it must be possible to return to it exactly.
    const auto before = settingsOf(*piano);
    ASSERT_EQ(piano->SetProgram(0), 0);
    const auto preset = settingsOf(*piano);
    EXPECT_NE(preset, before);
    // What the program only sees as a whole number is set to that again, and stays what it was.
    for (short control = 1; control < piano->PlugInfo(kInfoControlCount); ++control)
        piano->SetControlValue(control, piano->GetControlValue(control));
    EXPECT_EQ(settingsOf(*piano), preset);

    EXPECT_EQ(piano->SetSettings(before.data(), Long(before.size()), 0), 0);
    EXPECT_EQ(settingsOf(*piano), before);
    // Each byte is changed in one bit, which in a letter only swaps its case, and the settings are
    // also cut at each length from 0 up. None of these may be accepted.
    for (size_t at = 0; at < preset.size(); ++at) {
        auto damaged = preset;
        damaged[at] ^= 0x20;
        EXPECT_NE(piano->SetSettings(damaged.data(), Long(damaged.size()), 0), 0) << at;
        EXPECT_NE(piano->SetSettings(preset.data(), Long(at), 0), 0) << at;
    }
    // Well-formed settings with odd contents are accepted: 99 is held to the top of the range,
    // position 10,000, and the unknown control is kept once.
    auto read = lv2::readSettings(preset).value();
    read.controls = {{"hardness", 99.0F}, {"unknown", 1.0F}};
    const auto wild = writeSettings(read);
    EXPECT_EQ(piano->SetSettings(wild.data(), Long(wild.size()), 0), 0);
    EXPECT_EQ(piano->GetControlValue(named("Hardness")), 10'000);
    EXPECT_EQ(std::ranges::count(lv2::readSettings(settingsOf(*piano))->controls, read.controls[1]), 1)
        << "another version of the plug-in may know it";
    ASSERT_EQ(piano->SetProgram(0), 0);
    // Choosing the preset also drops the unknown control, as the settings are again exactly those
    // of the preset.
    EXPECT_EQ(settingsOf(*piano), preset);
    // A sibling in the same bundle. Sound settings of another plug-in must be refused by both
    // methods.
    read.uri = "http://drobilla.net/plugins/mda/Piano";
    const auto foreign = writeSettings(read);
    EXPECT_FALSE(piano->SettingsCompatible(foreign.data()));
    EXPECT_NE(piano->SetSettings(foreign.data(), Long(foreign.size()), 0), 0);
}

// A save must not wait for a sampler that loads.
TEST_F(Lv2Nodes, areStoredWithThePresetThatTheyHaveYetToLoad)
{
    bundles.add("busy", TestBundles::Sound);
    addPreset("busy");
    auto& probe = TestBundles::probe();
    const auto node = make("urn:corvina:test:busy", 1, 1);
    load();
    const auto level = short(controlNamed(*node, "level"));
    ASSERT_EQ(node->CopyFactorySettingName(0), "Loud");
    // Keeps the worker of the plug-in busy from the next change on. The test waits until it is, so
    // that the preset surely comes while work is going on.
    probe.holdsWork = true;
    node->SetControlValue(level, 1000);
    play(*node, Samples(64));
    EXPECT_TRUE(eventually([&] { return probe.numWorking == 1; }));
    ASSERT_EQ(node->SetProgram(0), 0);

    const uint64_t start = microsecondsNow();
    const auto settings = settingsOf(*node);
    EXPECT_LT(microsecondsNow() - start, 5'000'000U);
    EXPECT_EQ(node->GetControlValue(level), 1000) << "it has not come yet";
    const auto again = make("urn:corvina:test:busy", 1, 1);
    load();
    // The saved settings hold 7500 from the preset although the running node still shows 1000.
    ASSERT_EQ(again->SetSettings(settings.data(), Long(settings.size()), 0), 0);
    EXPECT_EQ(again->GetControlValue(level), 7500);

    // Lets the worker finish, after which the preset that was put off must arrive through Idle.
    probe.holdsWork = false;
    EXPECT_TRUE(eventually([&] { return node->GetControlValue(level) == 7500; }, [&] { node->Idle(); }));
}

TEST_F(Lv2Nodes, endNothingButThemselvesByAnException)
{
    bundles.add("busy", TestBundles::Sound);
    auto& throwsIn = TestBundles::probe().throwsIn;
    const auto node = make("urn:corvina:test:busy", 1, 1);
    load();
    const auto settings = settingsOf(*node);
    throwsIn = TestProbe::Save;
    // Saving still gives something, but without what the plug-in would have added.
    EXPECT_NE(settingsOf(*node), settings);
    throwsIn = TestProbe::Restore;
    EXPECT_NE(node->SetSettings(settings.data(), Long(settings.size()), 0), 0);
    throwsIn = TestProbe::Make;
    // The plug-in is only created in Load, so make succeeds and Load reports the error. The node
    // is gone after this line, so load must not be called before another make.
    EXPECT_NE(make("urn:corvina:test:busy", 1, 1)->Load(4096, kRate, 512), 0);

    LogCapture log;
    throwsIn = TestProbe::Work;
    node->SetControlValue(short(controlNamed(*node, "level")), 1000);
    const auto input = noise(64);
    // A failure in the worker must not touch the sound, neither now nor after it has been logged.
    EXPECT_EQ(play(*node, input)[0], input);
    EXPECT_TRUE(eventually([&] { return log.take().find("has failed to load") != std::string::npos; }));
    EXPECT_EQ(play(*node, input)[0], input);

    throwsIn = TestProbe::Run;
    // A throw while playing is treated like a hang: silence from then on, and the node counts as
    // stuck.
    EXPECT_EQ(play(*node, input)[0], Samples(64));
    EXPECT_TRUE(node->isStuck());
    throwsIn = TestProbe::Nowhere;
}

TEST_F(Lv2Nodes, speed)
{
    bundles.addInstalled("eg-amp.lv2");
    const auto node = make("http://lv2plug.in/plugins/eg-amp", 2, 2, 64);
    load();
    // Buffers and bus lists are set up outside the measured part, so that only Process is timed.
    Samples left(64), right(64), outLeft(64), outRight(64);
    float* in[] = {left.data(), right.data()};
    float* out[] = {outLeft.data(), outRight.data()};
    const MDPlugInputBusList inputs {.numBuses = 1, .buses = {{{kBusStereo, in}, {}}}};
    const MDPlugOutputBusList outputs {1, {{{kBusStereo, out}}}};
    const auto time = timeOf([&] {
        for (int block = 0; block < 10'000; ++block)
            node->Process(&inputs, &outputs, block * 64, 64, 0, nullptr, kDeviceLevel);
    });
    // The blocks hold 640,000 frames, over 13 seconds of sound, and 20 ms for them leaves 2
    // microseconds a block.
    reportTime("10,000 blocks of 64 frames through an amplifier, twice", time, Milliseconds(20));
}

}  // namespace
