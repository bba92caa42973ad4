// Records what the musician plays, repeats it, and takes more on top. The signal itself passes through as it is.
//
// The first take sets the loop's length. With Sync, takes begin and end on the song's bars; when the song stands still,
// its tempo follows from the first take.
#pragma once

#include <array>
#include <mutex>
#include <thread>

#include "frameworks/KxDSP/Loops/LoopPlugIn.h"
#include "frameworks/KxDSP/Loops/Replaceable.h"
#include "frameworks/KxDSP/Loops/Tape.h"
#include "platform/base/Semaphore.h"

class Loopback : public LoopPlugIn {
public:
    static constexpr uint32_t kPlugInID = 275;
    enum OwnControl : int32_t { Record = 4, Clear = 5 };

    Loopback();
    ~Loopback() override;

    std::string GetName() const override { return "Loopback"; }
    int32_t GetNumConfigurations() const override { return 2; }
    TAudioBusFormat GetInputBusFormat(int32_t configuration, int32_t) const override;
    TAudioBusFormat GetOutputBusFormat(int32_t configuration, int32_t) const override;
    void SelectConfiguration(int32_t configuration) override { m_channels = configuration == 0 ? 1 : 2; }
    void SetSampleRate(float rate) override;
    int32_t Start() override;
    void Stop() override;

    void Prime() override;
    void Process(const KxDSPProcessRecord& block) override;
    void Idle() override;
    // Whether the tape has grown ahead of the recording. Who records faster than time waits for this now and then. Main
    // thread only.
    bool isReadAhead() const;

    // A tape that has changed is written as a new file when its settings or files are asked for.
    std::vector<std::string> GetUsedFiles() const override { return filesToStore(); }
    int32_t SetUsedFiles(const std::vector<std::string>& paths) override;

    // It has no markers.
    KxDSPDataSource* MakeViewDataSource(int kind) override;

private:
    // A place on the tape where it plays and records. Both gains move, so that nothing clicks.
    struct Head {
        Tape* tape = nullptr;  // null: it stands still
        int64_t frame = 0;
        float playing = 0;
        float recording = 0;
        bool hasRecorded = false;
    };
    enum : size_t { Main, Ending };
    enum class Take { None, Waiting, First, Later };
    static constexpr int32_t kFramesAtOnce = 256;
    using Sound = std::array<std::array<float, kFramesAtOnce>, 2>;

    // The main thread
    std::vector<std::string> filesToStore() const override;
    void takeStoredFiles(const std::vector<std::string>& paths) override;
    std::shared_ptr<Tape> read(const std::string& path) const;
    void use(std::shared_ptr<Tape> tape);
    void growTape();

    // The real-time thread
    Tape* tape() const { return m_tape.current(); }
    bool isEmpty() const { return !tape() || tape()->length == 0; }
    void obeyControls(int32_t position);
    void stop();
    int64_t placeInSong(int32_t position) const;
    void forgetTake();
    void clear();
    void playFrom(int64_t frame);
    void wantTake(int32_t position);
    void beginTake();
    void wantEndOfTake(int32_t position);
    void endFirstTake(int64_t length);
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

    // The main thread's
    mutable std::string m_path;  // of the tape as it was written or read last
    mutable uint32_t m_storedTakes = 0;
    mutable uint32_t m_takesNotStored = 0;  // the user knows
    Replaceable<Tape> m_tape;
    std::atomic<uint32_t> m_takes = 0;  // counts changes of the tape
    std::mutex m_mutex;
    std::shared_ptr<Tape> m_tapeToGrow;  // with the mutex
    Semaphore m_needsRoom;
    std::atomic<int64_t> m_wantedRoom = 0;
    std::atomic<bool> m_ends = false;
    std::thread m_grower;

    // The real-time thread's
    std::array<Head, 2> m_heads;  // the second fades out after a jump
    Take m_take = Take::None;
    int64_t m_rest = 0;                   // where it will play on
    std::optional<int64_t> m_wait;        // frames to the beginning of a take, or to the end of a later one
    std::optional<int64_t> m_endOfFirst;  // the length that the first take is to get
    bool m_recordWasOn = false;
};
