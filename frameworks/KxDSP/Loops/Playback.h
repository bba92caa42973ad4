// Plays a sound file beside the musician: a backing track, or a loop. The file is streamed, and sounds as it is, also
// where it begins again. Positions are in seconds; the file's markers can be jumped to.
#pragma once

#include <array>
#include <mutex>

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
    // Who plays faster than time waits for this now and then. Main thread only.
    bool isReadAhead() const;

    // One file, or none. Not 0, and nothing has changed, for a file that cannot be played.
    std::vector<std::string> GetUsedFiles() const override;
    int32_t SetUsedFiles(const std::vector<std::string>& paths) override;

    KxDSPDataSource* MakeViewDataSource(int kind) override;

private:
    struct Voice {
        SoundStream* stream = nullptr;  // null: silent
        int64_t frame = 0;
        float gain = 1;
    };
    enum : size_t { Playing, Ending };

    // The main thread
    std::vector<std::string> filesToStore() const override { return GetUsedFiles(); }
    void takeStoredFiles(const std::vector<std::string>& paths) override;
    std::shared_ptr<SoundStream> open(const std::string& path) const;
    void play(std::shared_ptr<SoundStream> stream);
    void tellFailures();

    // The real-time thread
    void takeStream();
    void obeyControls(int32_t position);
    void start(int32_t position);
    void endVoice();
    void beginVoice(int64_t frame);
    std::optional<int64_t> wantedFrame();
    std::optional<int64_t> markerBeside(bool isNext) const;
    void render(float* left, float* right, int32_t frames);
    int32_t renderPiece(size_t number, float* left, float* right, int32_t frames);
    void showPosition();

    std::string m_path;  // also of a file that has not been found
    Replaceable<SoundStream> m_stream;
    std::atomic<bool> m_isMissed = false;  // Play was pressed without it; it may be there again

    // What the reading thread has.
    struct Reading {
        bool work();

        const std::shared_ptr<LoopView> view;
        std::mutex mutex;
        std::shared_ptr<SoundStream> stream {};  // with the mutex,
        std::vector<std::string> failures {};    // and so are these files
    };
    const std::shared_ptr<Reading> m_reading;
    std::unique_ptr<ReadingThread> m_reader;  // from the first stream on

    // Only used on the real-time thread.
    std::array<Voice, 2> m_voices;  // the one that plays, and the one that it has taken over from
    int64_t m_rest = 0;             // where it will play on
};
