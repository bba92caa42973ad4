// What Playback and Loopback share: the first controls, the requests to the host, the count-in, the level, and the
// data sources.
#pragma once

#include <atomic>
#include <memory>
#include <optional>

#include "frameworks/KxDSP/CHost.h"
#include "frameworks/KxDSP/ControlledPlugIn.h"
#include "frameworks/KxDSP/Loops/LoopView.h"

class LoopPlugIn : public ControlledPlugIn {
public:
    enum Control : int32_t { Play = 1, ReturnToStart, Level, Metronome = 7, CountIn, Sync, Tempo = 14 };

    // A press of a momentary control waits for the next block, however short it is.
    void SetControlValue(int32_t control, int32_t value) override;
    int32_t GetInfo(int32_t selector) const override;
    void SetSampleRate(float rate) override;
    void SetTempo(double bpm) override { m_tempo = bpm; }
    void Idle() override { m_view->tellNews(); }

    // The descriptions of the shared controls; the others are unused.
    static std::vector<KxDSPControl> sharedControls(size_t count);
    static KxDSPControl button(std::string name);

protected:
    // Of sounds that begin, end or jump where they are not silent. It is too short to be heard as a fade.
    static constexpr double kDeclickSeconds = 0.005;

    LoopPlugIn(uint32_t plugInID, std::span<const KxDSPControl> controls);
    double sampleRate() const { return m_sampleRate; }
    const std::shared_ptr<LoopView>& view() const { return m_view; }
    bool isOn(int32_t control) const { return GetControlValue(control) != 0; }

    // ---- The real-time thread

    // Whether the button has been pressed since it was asked last.
    bool takePress(int32_t control);
    // The plug-in moves one of its own controls, and tells the host.
    void moveControl(int32_t control, int32_t value);
    void request(int32_t what) const;
    KxDSPSongPosition song(int32_t position) const;
    // The frames from `position` on to the song's next bar; 0 when one begins there.
    static int64_t framesToBar(const KxDSPSongPosition& song, double sampleRate);
    static double framesPerBar(const KxDSPSongPosition& song, double sampleRate);

    // One bar of the metronome ahead of a start, which falls on a bar if the song plays; else the song starts with it.
    void beginCountIn(int32_t position);
    void endCountIn();
    bool isCountingIn() const { return m_framesOfCountIn.has_value(); }
    // Counts the block, and returns the frame in it where the count-in ends.
    std::optional<int32_t> countIn(int32_t frames);

    // Multiplies by the level, which glides. At 0 dB the samples stay exactly as they are.
    void applyLevel(float* left, float* right, int32_t frames);

    std::atomic<bool> m_isRunning = false;

private:
    const std::shared_ptr<LoopView> m_view = std::make_shared<LoopView>();
    double m_sampleRate = 44100;
    std::atomic<double> m_tempo = 120;
    std::atomic<uint32_t> m_presses = 0;  // a bit for each control
    std::optional<int64_t> m_framesOfCountIn;
    float m_level = 1;
    uint32_t m_levelChanges = 0;
    float m_wantedLevel = 1;
};
