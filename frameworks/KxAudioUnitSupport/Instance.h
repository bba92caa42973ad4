// One running instance of a plug-in, with buffers for all of its ports.
//
//     Instance::Controls controls(plugIn.ports.size());
//     const auto instance = Instance::make(plugIn, rate, 512, controls);
//     instance->activate();
//     std::ranges::copy(sound, instance->audio(input));
//     instance->begin();
//     instance->addMidi(frame, message);                    // in order of time
//     instance->run(frames);                                // at most longestBlock
//     play(instance->audio(output));
//
// Threads: audio() to run() are called on the real-time thread, all other functions on the main thread. While the main
// thread restarts or restores an instance, it must not be processed. This class is real-time safe while processing, but
// plug-ins may not be. A plug-in's worker never runs while the plug-in is restarted, restored or destroyed.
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
#include "platform/base/WriteShield.h"

struct LilvInstanceImpl;

namespace lv2 {

class Worker;

struct SongPosition {
    bool isPlaying = false;
    double tempo = 120;
    double beats = 0;  // since the start of the song, in beats of the current meter
    int32_t beatsPerBar = 4;
    int32_t beatUnit = 4;
    friend bool operator==(const SongPosition&, const SongPosition&) = default;
};

class Instance {
public:
    // Values of control ports by port index. Inputs can be set on any thread.
    using Controls = std::vector<std::atomic<float>>;
    static void reset(const PlugIn& about, double rate, Controls& controls);

    // Returns null if the code cannot be loaded or the plug-in fails. `about` and `controls` must outlive the instance.
    // Can take seconds.
    static std::unique_ptr<Instance> make(
        const PlugIn& about, double rate, int32_t longestBlock, Controls& controls);
    // Blocks until the plug-in's worker has finished; to avoid that, use end().
    ~Instance();
    Instance(const Instance&) = delete;
    Instance& operator=(const Instance&) = delete;

    // Destroys the instance without blocking: a later call of endOthers() does it once the plug-in's worker has
    // finished.
    static void end(std::unique_ptr<Instance> instance);
    // Destroys instances that were passed to end(). Returns true if none are left.
    static bool endOthers();

    void activate();
    // Resets the plug-in's audio state. Returns false, and does nothing, while its worker is busy.
    bool restart();
    // Waits until the plug-in's worker has finished; returns false on timeout.
    bool finishWork(std::chrono::milliseconds longest);

    // ---- Processing

    float* audio(size_t port) { return m_buffers[port].audio; }
    // Call it first for each block: delivers messages from the plug-in's window.
    void begin();
    // Returns false if there is no room left in this block. Some room is reserved for events that end notes.
    bool addMidi(int32_t frame, std::span<const uint8_t> message, bool endsNotes = false);
    void addPosition(const SongPosition& position, double rate);
    // With `tells`, copies the values of output ports to the controls.
    void run(int32_t frames, bool tells = true);

    // ---- Messages to and from the plug-in's window: atoms with a port index. Use them from one thread

    // If the message has a file to which restore() keeps the plug-in from writing, the user has chosen it in the
    // window: it can be written to from now on.
    bool sendMessage(uint32_t port, std::span<const uint8_t> atom);
    // Lets the plug-in use a file that the user has chosen; `property` is one of PlugIn::files.
    bool sendFile(const std::string& property, const std::string& path);
    // The same for a file that the restored settings name: the plug-in cannot write to it, as restore() says.
    bool sendStoredFile(const std::string& property, const std::string& path);
    // Starts or stops queueing messages from the plug-in.
    void listen(bool listens);
    void takeMessages(const std::function<void(uint32_t port, std::span<const uint8_t> atom)>& take);

    // ---- Settings

    // Whether it has state besides its controls. It must then not be processed while it is restored.
    bool hasState() const;
    Settings settings(const std::filesystem::path& concertFolder) const;
    // Only the controls, without calling the plug-in.
    Settings controlSettings() const;
    // Restores settings. What only another version of the plug-in knows is ignored, but its controls are saved again.
    // Returns the missing files; nullopt if the plug-in fails or, without any change, if its worker is busy.
    //
    // Somebody else may have written the settings: with the name of any file of the user's, and a value that presses
    // the plug-in's button "Save". So the plug-in can read the files that they name, but neither write to them nor make
    // them, unless the user has allowed it in this concert.
    std::optional<std::vector<std::string>> restore(
        const Settings& settings, const std::filesystem::path& concertFolder);
    // The files to which the plug-in has tried in vain to write since the last call.
    std::vector<std::string> takeRefusedFiles();
    // Restores only the controls. Always possible, even while processing.
    void restoreControls(const Settings& settings);
    // Returns false if the preset cannot be read or the plug-in's worker is busy.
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
    struct ShieldedFile {
        std::string path;
        std::unique_ptr<WriteShield> shield;
        bool isReported = false;
    };

    Instance(const PlugIn& about, Controls& controls);
    bool load(double rate, int32_t longestBlock);
    void connect(int32_t longestBlock);
    void setControl(size_t port, float value);
    float next(size_t input, int32_t frames, bool jumps) const;
    void takeAnswers();
    size_t roomIn(size_t port) const;
    size_t roomForMessages(size_t port) const;
    bool send(uint32_t port, std::span<const uint8_t> atom);
    std::span<const uint8_t> messageWith(const std::string& property, const std::string& path);
    bool add(size_t port, int32_t frame, uint32_t type, std::span<const uint8_t> body);
    void keepMessages(size_t port);
    int indexOf(const char* symbol) const;
    const void* extension(const char* uri) const;

    const PlugIn& m_about;
    Controls& m_controls;
    std::vector<std::pair<std::string, float>> m_unknownControls;  // restored ones that this version does not have
    std::vector<Buffer> m_buffers;
    int m_midiPort = -1;
    int m_positionPort = -1;
    int m_patchPort = -1;
    bool m_isActive = false;
    std::atomic<bool> m_isRunning = false;
    std::atomic<bool> m_hasRun = false;  // true if run() was called since activation
    std::atomic<bool> m_isHeard = false;
    bool m_beginsNotes = false;  // in the next block; only used on the real-time thread
    std::unique_ptr<MessageRing> m_toPlugIn;
    std::unique_ptr<MessageRing> m_fromPlugIn;
    std::vector<uint64_t> m_message;      // only used on the real-time thread
    std::vector<uint64_t> m_mainMessage;  // only used on the main thread
    struct Options;
    std::unique_ptr<Options> m_options;
    std::unique_ptr<Worker> m_worker;
    std::vector<ShieldedFile> m_shieldedFiles;  // of the restored state
    std::filesystem::path m_concertFolder;      // of that state
    LilvInstanceImpl* m_instance = nullptr;
};

// Whether `bytes` contain exactly one valid atom.
bool isAtom(std::span<const uint8_t> bytes);

}  // namespace lv2
