// One running instance of a plug-in, with buffers for all of its ports.
//
//     Instance::Controls controls(plugIn.ports.size());
//     const auto instance = Instance::make(plugIn, rate, 512, controls);
//     instance->activate();
//     std::ranges::copy(sound, instance->audio(input));
//     instance->begin();
//     instance->addMidi(frame, message);                    // in the order of their frames
//     instance->run(frames);                                // at most the longest block
//     play(instance->audio(output));
//
// Threads: audio() to run() belong to the real-time thread, all else to the main thread. While the main thread restarts
// or restores an instance, nobody plays it. Playing neither locks nor allocates, but plug-ins may. What a plug-in has
// its worker do never overlaps its restart, its restoring or its end.
#pragma once

#include <atomic>
#include <chrono>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>

#include "frameworks/KxAudioUnitSupport/MessageRing.h"
#include "frameworks/KxAudioUnitSupport/PlugInDescription.h"
#include "frameworks/KxAudioUnitSupport/Settings.h"

struct LilvInstanceImpl;

namespace lv2 {

class Worker;

struct SongPosition {
    bool isPlaying = false;
    double tempo = 120;
    double beats = 0;  // from the beginning, each as long as the meter says
    int32_t beatsPerBar = 4;
    int32_t beatUnit = 4;
    friend bool operator==(const SongPosition&, const SongPosition&) = default;
};

class Instance {
public:
    // The values of control ports by their index; any thread may set those of inputs.
    using Controls = std::vector<std::atomic<float>>;
    static void reset(const PlugIn& about, double rate, Controls& controls);

    // Null when the code cannot be loaded or the plug-in fails. `about` and `controls` outlive it. Takes up to seconds.
    static std::unique_ptr<Instance> make(
        const PlugIn& about, double rate, int32_t longestBlock, Controls& controls);
    // Waits for what the plug-in is doing: see end().
    ~Instance();
    Instance(const Instance&) = delete;
    Instance& operator=(const Instance&) = delete;

    // Ends it as soon as the plug-in lets go: in a later call of endOthers(), so that this one takes no time.
    static void end(std::unique_ptr<Instance> instance);
    // True when none is left.
    static bool endOthers();

    void activate();
    // Forgets all sound, to begin anew. False, with nothing done, while the plug-in is busy.
    bool restart();
    // Returns when the plug-in has done what it does beside its playing; false when that takes longer.
    bool finishWork(std::chrono::milliseconds longest);

    // ---- Playing

    float* audio(size_t port) { return m_buffers[port].audio; }
    // Before what else is to be in a run: hands over the messages from the window.
    void begin();
    // False when there is no room for it in this run. The last of the room is for what ends notes.
    bool addMidi(int32_t frame, std::span<const uint8_t> message, bool endsNotes = false);
    void addPosition(const SongPosition& position, double rate);
    // With `tells` the values of output ports go to the controls.
    void run(int32_t frames, bool tells = true);

    // ---- Messages to and from the plug-in's window, which are atoms with the index of a port. One thread

    bool sendMessage(uint32_t port, std::span<const uint8_t> atom);
    // Has the plug-in use a file; a property of PlugIn::files.
    bool sendFile(const std::string& property, const std::string& path);
    // From now on the plug-in's own messages are kept, until they are taken.
    void listen(bool listens);
    void takeMessages(const std::function<void(uint32_t port, std::span<const uint8_t> atom)>& take);

    // ---- Settings

    // Whether it keeps more than its controls. Then nobody may play it while it is restored.
    bool hasState() const;
    Settings settings(const std::filesystem::path& concertFolder) const;
    // Only the controls, which the plug-in need not be asked for.
    Settings controlSettings() const;
    // Skips what the plug-in does not know. Returns the files that have gone; nullopt when the plug-in fails, or, with
    // nothing done, when it is busy.
    std::optional<std::vector<std::string>> restore(
        const Settings& settings, const std::filesystem::path& concertFolder);
    // Their controls alone, while it plays and whatever it does.
    void restoreControls(const Settings& settings);
    // False when the preset cannot be read, or the plug-in is busy.
    bool restorePreset(const Preset& preset);
    void restoreDefaultState();

    // For the plug-in's window.
    LilvInstanceImpl* get() const { return m_instance; }

private:
    struct Buffer {
        std::vector<uint64_t> bytes;
        float* audio = nullptr;
        float control = 0;
    };
    class Paths;

    Instance(const PlugIn& about, Controls& controls);
    bool load(double rate, int32_t longestBlock);
    void connect(int32_t longestBlock);
    void setControl(size_t port, float value);
    void takeAnswers();
    size_t roomIn(size_t port) const;
    size_t roomForMessages(size_t port) const;
    bool add(size_t port, int32_t frame, uint32_t type, std::span<const uint8_t> body);
    void keepMessages(size_t port);
    int indexOf(const char* symbol) const;
    const void* extension(const char* uri) const;

    const PlugIn& m_about;
    Controls& m_controls;
    std::vector<Buffer> m_buffers;
    int m_midiPort = -1;
    int m_positionPort = -1;
    int m_patchPort = -1;
    bool m_isActive = false;
    std::atomic<bool> m_isRunning = false;
    std::atomic<bool> m_hasRun = false;  // since it was activated
    std::atomic<bool> m_isHeard = false;
    std::unique_ptr<MessageRing> m_toPlugIn;
    std::unique_ptr<MessageRing> m_fromPlugIn;
    std::vector<uint64_t> m_message;      // the real-time thread's
    std::vector<uint64_t> m_mainMessage;  // the main thread's
    struct Options;
    std::unique_ptr<Options> m_options;
    std::unique_ptr<Worker> m_worker;
    LilvInstanceImpl* m_instance = nullptr;
};

// Whether `bytes` hold one whole atom.
bool isAtom(std::span<const uint8_t> bytes);

}  // namespace lv2
