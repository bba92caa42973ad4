// The Playback plug-in: plays a sound file, such as a backing track or a loop. The file is streamed and played
// unchanged; loops repeat seamlessly. Positions are in seconds. It can jump to the file's markers.
//
// With Sync, the beats of the file, counted from its start in the song's tempo, are those of the song clock. The song
// that was started last leads the clock. A loop (Cycle) in the clock's tempo joins it on a bar instead, and so does any
// song while an outside clock leads.
#pragma once

#include <array>
#include <mutex>
#include <optional>

#include "frameworks/KxDSP/Loops/LoopPlugIn.h"
#include "frameworks/KxDSP/Loops/ReadingThread.h"
#include "frameworks/KxDSP/Loops/Replaceable.h"
#include "frameworks/KxDSP/Loops/SoundStream.h"

class Playback : public LoopPlugIn {
public:
    static constexpr uint32_t kPlugInID = 276;
    enum OwnControl : int32_t { Cycle = 4, PreviousMarker, NextMarker };

    Playback();
    ~Playback() override;

    std::string GetName() const override { return "Playback"; }
    std::string GetCategory() const override { return {}; }
    bool IsGenerator() const override { return true; }
    int32_t GetNumConfigurations() const override { return 1; }
    TAudioBusFormat GetInputBusFormat(int32_t, int32_t) const override { return kBusUnknown; }
    TAudioBusFormat GetOutputBusFormat(int32_t, int32_t) const override { return kBusStereo; }
    void SelectConfiguration(int32_t) override {}
    void SetSampleRate(float rate) override;

    void Prime() override;
    void Process(const KxDSPProcessRecord& block) override;
    void Idle() override;
    // Whether enough data are loaded. Poll this when processing faster than real time. Main thread only.
    bool isReadAhead() const;

    // At most one file. SetUsedFiles returns a value other than 0, and changes nothing, if the file cannot be played.
    std::vector<std::string> GetUsedFiles() const override;
    int32_t SetUsedFiles(const std::vector<std::string>& paths) override;

    Playing playing() const override;
    void playOn(const Playing& before) override;

    KxDSPDataSource* MakeViewDataSource(int kind) override;

private:
    struct Voice {
        SoundStream* stream = nullptr;  // null: silent
        int64_t frame = 0;
        float gain = 1;
    };
    enum : size_t { Main, Ending };

    // Main thread
    std::vector<std::string> filesToStore() const override { return GetUsedFiles(); }
    void takeStoredFiles(const std::vector<std::string>& paths) override;
    std::shared_ptr<SoundStream> open(const std::string& path);
    std::shared_ptr<SoundStream> openCopy(const std::string& path);
    std::shared_ptr<SoundStream> open(const std::string& path, const std::string& source) const;
    void openAgain();
    int64_t placeIn(const SoundStream& version, int64_t place) const;
    bool beginsAnewIn(const SoundStream& version, int64_t place) const;
    void play(std::shared_ptr<SoundStream> stream);
    void tellFailures();

    // Real-time thread
    void takeStream();
    void obeyControls();
    void stop();
    void wantStart();
    void start(int32_t position);
    void songEnded(int32_t position);
    double beatAt(int64_t frame, const KxDSPSongPosition& song) const;
    void switchMetronome(bool isOn);
    bool movesClock(const KxDSPSongPosition& song) const;
    bool follows(const KxDSPSongPosition& song) const;
    bool isHeldUp() const;
    void countFrom(const KxDSPSongPosition& now, int64_t frame);
    void followSong(int32_t position);
    void goToBar(const KxDSPSongPosition& now);
    int64_t knownBar(const KxDSPSongPosition& now) const;
    void keepTime(int32_t position);
    void passSeam(int32_t position);
    void endVoice();
    void beginVoice(int64_t frame);
    std::optional<int64_t> wantedFrame();
    std::optional<int64_t> markerBeside(bool isNext) const;
    void render(float* left, float* right, int32_t from, int32_t to);
    int32_t renderPiece(size_t number, float* left, float* right, int32_t frames, int32_t position);
    void showPosition();

    std::string m_path;  // kept even if the file is missing
    bool m_hasTriedCopy = false;  // since the file was last opened: a copy that fails is not opened again
    Replaceable<SoundStream> m_stream;
    std::atomic<int64_t> m_startedAt = 0;  // the frame at which Play began last
    std::atomic<bool> m_isMissed = false;  // Play was pressed while the file was missing; it may be available again

    // State of the reading thread.
    struct Reading {
        bool work();

        const std::shared_ptr<LoopView> view;
        std::mutex mutex;
        std::shared_ptr<SoundStream> stream {};  // guarded by the mutex
        std::vector<std::string> failures {};    // files with errors; guarded by the mutex
        // Set by Play, and by a jump while the song is stopped: look whether the file is still the same.
        std::atomic<bool> mayHaveChanged = false;
        std::atomic<bool> isOutdated = false;  // it is not
    };
    const std::shared_ptr<Reading> m_reading;
    std::unique_ptr<ReadingThread> m_reader;  // created with the first stream

    // Only used on the real-time thread.
    std::array<Voice, 2> m_voices;  // the current voice, and the previous one, which is fading out
    int64_t m_rest = 0;             // frame at which playback continues
    // With Sync, the song that was started last leads the host's song clock, and then the one before it.
    enum class Lead { None, Wanted, Has };
    Lead m_lead = Lead::None;
    double m_firstBeat = 0;  // the song's beat at the start of the file: later ones after repetitions
    double m_tempoOfFile = 0;
    // While it follows the clock: the last frame of the file, and the clock's beat there.
    struct Place {
        int64_t frame = 0;
        double beat = 0;
    };
    std::optional<Place> m_followed;
    bool m_joins = false;  // what is about to start waits for a bar of the clock
    bool m_joinsOutside = false;  // the same for the clock of another machine
    bool m_needsMetronome = false;
    bool m_playsOn = false;  // starts at once, without a count-in
};
