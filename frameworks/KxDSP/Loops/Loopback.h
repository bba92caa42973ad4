// The Loopback plug-in, a looper: records the input, repeats it, and overdubs. The input signal passes through
// unchanged.
//
// The first take determines the loop's length. With Sync, takes start and end on bars of the song, also if Record is
// pressed a moment after the bar; if the song is stopped, its tempo is derived from the first take.
#pragma once

#include <array>
#include <mutex>
#include <thread>
#include <vector>

#include "frameworks/KxDSP/Loops/LoopPlugIn.h"
#include "frameworks/KxDSP/Loops/Replaceable.h"
#include "frameworks/KxDSP/Loops/Tape.h"
#include "platform/base/Semaphore.h"

class Loopback : public LoopPlugIn {
public:
    static constexpr uint32_t kPlugInID = 275;
    enum OwnControl : int32_t {
        Record = 4,
        Clear = 5,
        Begin = 15  // where in the common time of the loops the first frame is
    };

    Loopback();
    ~Loopback() override;

    std::string GetName() const override { return "Loopback"; }
    int32_t GetNumConfigurations() const override { return 2; }
    TAudioBusFormat GetInputBusFormat(int32_t configuration, int32_t) const override;
    TAudioBusFormat GetOutputBusFormat(int32_t configuration, int32_t) const override;
    void SelectConfiguration(int32_t configuration) override { m_channels = configuration == 0 ? 1 : 2; }
    void SetControlValue(int32_t control, int32_t value) override;
    void SetSampleRate(float rate) override;
    int32_t Start() override;
    void Stop() override;

    void Prime() override;
    void Process(const KxDSPProcessRecord& block) override;
    void Idle() override;
    // Whether enough memory is allocated ahead of the recording. Poll this when processing faster than real time. Main
    // thread only.
    bool isReadAhead() const;

    // If the recording has changed, getting the settings or files first writes it to a new file.
    std::vector<std::string> GetUsedFiles() const override { return filesToStore(); }
    int32_t SetUsedFiles(const std::vector<std::string>& paths) override;

    // A take that was being recorded ends.
    Playing playing() const override;
    void playOn(const Playing& before) override;

    // Loopback has no markers.
    KxDSPDataSource* MakeViewDataSource(int kind) override;

private:
    // A playback and recording position on the tape. Both gains are ramped to avoid clicks.
    struct Head {
        Tape* tape = nullptr;  // null: stopped
        int64_t frame = 0;
        float playing = 0;
        float recording = 0;
        bool hasRecorded = false;
        int64_t wayAfterTake = 0;  // by which the other loops have followed the song meanwhile
    };
    enum : size_t { Main, Ending };
    enum class Take { None, Waiting, First, Later };
    static constexpr int32_t kFramesAtOnce = 256;
    using Sound = std::array<std::array<float, kFramesAtOnce>, 2>;

    // Main thread
    std::vector<std::string> filesToStore() const override;
    void takeStoredFiles(const std::vector<std::string>& paths) override;
    std::shared_ptr<Tape> read(const std::string& path) const;
    void use(std::shared_ptr<Tape> tape);
    void growTape();
    void makeRoomForLatest();

    // Real-time thread
    Tape* tape() const { return m_tape.current(); }
    bool isEmpty() const { return !tape() || tape()->length == 0; }
    void obeyControls(int32_t position);
    void endLoop();
    void stop();
    bool findRest(int32_t position);
    int64_t restAt(double timeOfLoops) const;
    int64_t restInSong(int32_t position) const;
    std::optional<double> timeOfLoops(int32_t position) const;
    double quartersOf(int64_t frames) const { return double(frames) / sampleRate() * quantity(Tempo) / 60; }
    KxDSPSongPosition songSinceBegin(int32_t position) const;
    bool isInTimeWith(const KxDSPSongPosition& song) const;
    void followSong(int32_t position);
    int64_t placeInTape() const;
    void tellClock();
    void forgetTake();
    void clear();
    void playFrom(int64_t frame);
    // `frame`: where in the block the button was pressed. Without a song to follow, takes begin and end there.
    void wantTake(int32_t position, uint32_t frame);
    void waitForNearBar(const KxDSPSongPosition& now);
    void beginWithSong(int32_t position);
    void waitForMovedBar(int32_t position);
    void keepSongPlaying(int32_t position);
    void remember(const Sound& input, int32_t frames);
    void beginTake(int32_t position);
    void recordLatest(int64_t frames);
    void wantEndOfTake(int32_t position, uint32_t frame);
    void endFirstTake(int32_t position, int64_t length);
    void storeBegin(int32_t position, int64_t length);
    void endFullTape(int32_t position);
    void endLaterTake();
    void takeTempo(int32_t position, int64_t length);
    void tapeChanged();
    void storeTempo(double tempo);
    int32_t framesToNextEvent(int32_t frames) const;
    void act(int32_t position);
    void render(const KxDSPProcessRecord& block, int32_t start, int32_t frames);
    void run(size_t number, const Sound& input, Sound& output, int32_t frames);
    void show();

    int32_t m_channels = 2;

    // Only used on the main thread
    mutable std::string m_path;  // file to which the tape was last written, or from which it was read
    // The file that was read last. Stays open, so that a save finds it if the user has renamed it.
    mutable std::unique_ptr<KxDSPSoundFile> m_file;
    mutable uint32_t m_storedTakes = 0;
    Replaceable<Tape> m_tape;
    std::atomic<uint32_t> m_takes = 0;          // number of changes of the tape
    std::atomic<bool> m_isMissed = false;       // Play was pressed without a loop; its file may be available again
    std::atomic<uint32_t> m_frameOfPress = 0;   // where in the next block Record or Play was pressed
    std::mutex m_mutex;
    std::shared_ptr<Tape> m_tapeToGrow;  // guarded by m_mutex
    Semaphore m_needsRoom;
    std::atomic<int64_t> m_wantedRoom = 0;
    std::atomic<bool> m_ends = false;
    std::thread m_grower;

    // Only used on the real-time thread
    std::array<Head, 2> m_heads;  // the second one fades out after a jump
    Take m_take = Take::None;
    std::optional<int64_t> m_rest;            // frame at which playback continues; unset if it has yet to begin
    std::optional<int32_t> m_positionOfRest;  // when the loop was there, if it has played on since
    bool m_othersPlayed = false;              // in the last block
    std::optional<int64_t> m_wait;            // frames until a take starts or, for overdubs, ends
    bool m_isBeforeSong = false;              // the first take has begun without the song's bars
    int64_t m_lateness = 0;                   // frames since the bar on which the take that starts now should have
    std::optional<int64_t> m_endOfFirst;      // intended length of the first take
    bool m_recordWasOn = false;
    KxDSPSongClock::Loop m_toldClock = KxDSPSongClock::Loop::Gone;
    std::array<std::vector<float>, 2> m_latest;  // the last input, for takes that start late: a ring
    int64_t m_numLatest = 0;                     // frames written to it
};
