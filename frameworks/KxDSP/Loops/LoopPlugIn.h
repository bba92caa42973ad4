// Common base of Playback and Loopback: shared controls, requests to the host, count-in, level, and data sources.
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <utility>

#include "frameworks/KxDSP/CHost.h"
#include "frameworks/KxDSP/ControlledPlugIn.h"
#include "frameworks/KxDSP/Loops/LoopView.h"

class LoopPlugIn : public ControlledPlugIn {
public:
    enum Control : int32_t { Play = 1, ReturnToStart, Level, Metronome = 7, CountIn, Sync, Tempo = 14 };

    // Presses of momentary controls are stored until the next block, so that short presses are not missed.
    void SetControlValue(int32_t control, int32_t value) override;
    int32_t GetInfo(int32_t selector) const override;
    void SetSampleRate(float rate) override;
    void SetTempo(double bpm) override { m_tempo = bpm; }
    void Idle() override { m_view->tellNews(); }

    // What plays, for the plug-in that takes this one's place when the engine starts anew, or when the strip has
    // another number of channels. Call both while the plug-in is not processing; playOn() after the settings.
    struct Playing {
        bool isOn = false;        // Play
        bool isSounding = false;  // false before the end of a count-in
        double seconds = 0;       // the place in the sound
        bool needsMetronome = false;
        KxDSPSongClock::Loop loop = KxDSPSongClock::Loop::Gone;  // as the song clock knows it
        // The position of the engine at that place. Unset for another engine, whose positions start anew.
        std::optional<int32_t> position {};
        double tempo = 0;  // of a song; another one may lead the clock
    };
    virtual Playing playing() const = 0;
    bool isRecording() const { return m_view->isRecording; }
    // When Play was switched on last, in microseconds. Any thread.
    uint64_t startTime() const { return m_startTime; }
    virtual void playOn(const Playing& before) = 0;

    // A table of `count` controls in which only the shared controls are filled in.
    static std::vector<KxDSPControl> sharedControls(size_t count);
    static KxDSPControl button(std::string name);

protected:
    // Duration of the short fades that avoid clicks when a sound starts, stops or jumps.
    static constexpr double kDeclickSeconds = 0.005;

    LoopPlugIn(uint32_t plugInID, std::span<const KxDSPControl> controls);
    double sampleRate() const { return m_sampleRate; }
    const std::shared_ptr<LoopView>& view() const { return m_view; }
    bool isOn(int32_t control) const { return GetControlValue(control) != 0; }

    // ---- The real-time thread

    // Call it first in each block.
    void beginBlock(const KxDSPProcessRecord& block);
    // Whether the switches may be obeyed in this block: not while a press is still on its way to other songs. Ask after
    // reading them.
    bool isPressWhole() const { return int32_t(m_press - m_lastWholePress) <= 0; }
    // Returns whether the button was pressed since the last call.
    bool takePress(int32_t control);
    // Changes one of the plug-in's own controls, and notifies the host.
    void moveControl(int32_t control, int32_t value);
    void request(int32_t what) const;
    // Null if the host has no song clock. The plug-in's host stands for it there.
    KxDSPSongClock* songClock() const { return host() ? host()->GetSongClock() : nullptr; }
    KxDSPSongPosition song(int32_t position) const;
    // The number of frames from this song position to the next bar; 0 if a bar starts here.
    static int64_t framesToBar(const KxDSPSongPosition& song, double sampleRate);
    static double framesPerBar(const KxDSPSongPosition& song, double sampleRate);
    // Whether a sound that moves by so many frames keeps its place in the song's bars, but for what nobody hears.
    bool areWholeBars(int64_t frames, const KxDSPSongPosition& song) const;
    // The same position with the tempo and meter in which this plug-in's song leads.
    KxDSPSongPosition asLeader(KxDSPSongPosition song) const;

    // Starts a count-in of one bar, on the next bar if the song is playing. With `leads`, or if the song is stopped, it
    // counts up to this beat of the song.
    void beginCountIn(int32_t position, bool leads, double beats);
    // Starts on the next bar, or at once if a bar has just begun. With a count-in, that bar is counted.
    void waitForBar(int32_t position);
    // Whether the song has started or jumped since the last call, or the plug-in was bypassed.
    bool songHasJumped(const KxDSPSongPosition& song) { return std::exchange(m_jumpsOfSong, song.jumps) != song.jumps; }
    // Returns the frame closest to this one at which the sound's bars, counted from its start, are those of the song.
    // It can lie outside the sound.
    int64_t placeInSong(int64_t frame, const KxDSPSongPosition& song) const
    {
        return placeOnGrid(frame, song, song.beatsPerBar);
    }
    // Returns how far the sound has to jump from this frame to be in time with the song. That is 0 unless the song has
    // jumped, or a loop of this length is near its end: other tempos, clocks that drift, and files that are not cut
    // exactly take it off the beat. `lengthOfLoop` is 0 for a sound that is not repeated.
    int64_t wayToSong(int64_t frame, int64_t lengthOfLoop, bool hasJumped, const KxDSPSongPosition& song) const;
    // Also stops the song if it was started only for the count-in.
    void cancelCountIn();
    bool isCountingIn() const { return m_framesOfCountIn.has_value(); }
    // Whether the count-in was to begin on a bar of a song that has ended meanwhile.
    bool waitsForEndedSong() const;
    // Whether a recorded loop has started the song while this one had only started it for the count-in.
    bool hasLostCountIn() const;
    // Advances the count-in by one block. If it ends within the block, returns the frame.
    std::optional<int32_t> countIn(int32_t frames);

    // Applies the level with ramps. At 0 dB the samples are unchanged.
    void applyLevel(float* left, float* right, int32_t frames);

    std::atomic<bool> m_isRunning = false;
    int32_t m_now = 0;         // position of the last block
    int32_t m_endOfBlock = 0;  // position after it

private:
    int64_t placeOnGrid(int64_t frame, const KxDSPSongPosition& song, double beats) const;
    int64_t wayBeforeSeam(int64_t toSeam, int64_t length, const KxDSPSongPosition& song) const;

    const std::shared_ptr<LoopView> m_view = std::make_shared<LoopView>();
    double m_sampleRate = 44100;
    std::atomic<double> m_tempo = 120;
    std::atomic<uint32_t> m_presses = 0;  // one bit for each control
    std::atomic<uint32_t> m_press = 0;    // that has set the latest value: see Press
    uint32_t m_lastWholePress = 0;
    std::atomic<uint64_t> m_startTime = 0;
    std::optional<int64_t> m_framesOfCountIn;
    bool m_waitsForSong = false;  // the count-in begins on a bar of what played before
    std::optional<uint32_t> m_jumpsOfSong;
    bool m_hasPaused = false;  // before the last block
    float m_level = 1;
    uint32_t m_levelChanges = 0;
    float m_wantedLevel = 1;
};
