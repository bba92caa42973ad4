// Test fixture: runs the engine framework on the null device, faster than real time, and records its output.
//
//     Stage stage;
//     const int32_t piano = stage.addSampler(0);
//     stage.play(0.1);
//     stage.press(piano, 69);
//     stage.play(1);
//     EXPECT_NEAR(stage.measure(0.2, 0.8).frequency, 440, 1);       // of the last second
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <functional>
#include <thread>
#include <utility>

#include "kxaudioengine/tests/EngineHost.h"
#include "pelionpro/core/Engine/EngineAccess.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "pelionpro/core/tests/Catalogue.h"
#include "platform/base/Clock.h"
#include "platform/midi/MidiMessage.h"
#include "platform/testing/Sound.h"
#include "platform/testing/TemporaryFolder.h"

inline namespace pelion_tests {

class Stage {
public:
    static constexpr double kRate = 44100;

    explicit Stage(PnStartup startup = {.programName = "Test", .latencyStep = -3})
        : m_block(uint32_t(512 * std::exp2(startup.latencyStep)))
    {
        devices.nullDevice().setSpeed(0);
        EXPECT_EQ(PnApplicationInit(startup), 0);
        document = PnDocumentCreate();
        PnDocumentSetActiveDocument(document);
        m_device = std::thread([this] { run(); });
    }
    ~Stage()
    {
        PnDocumentDelete(document);
        PnApplicationExit();
        m_ends = true;
        m_device.join();
    }

    // Adds an instrument that plays a sine.
    int32_t addSampler(int32_t index)
    {
        const int32_t instance = PnStripCreate(document, kPnInstStrip, index);
        EXPECT_TRUE(PnInsertSet(document, instance, 0, plugIn("SAM1")));
        return instance;
    }

    void send(int32_t instance, uint8_t status, int data1, int data2)
    {
        PnSendCorvinaEvent(document, instance, eventFromMessage(status, uint8_t(data1), uint8_t(data2)));
    }
    // First applies pending routing on the main thread, as notes wait for it.
    void press(int32_t instance, int key, int velocity = 127)
    {
        if (std::this_thread::get_id() == m_mainThread)
            PnApplicationIdle(document);
        send(instance, 0x90, key, velocity);
    }
    void release(int32_t instance, int key) { send(instance, 0x80, key, 64); }

    // Plays for `seconds` and records them, replacing the last recording. `midway` is called halfway through.
    void play(double seconds, std::function<void()> midway = {})
    {
        devices.nullDevice().record(file());
        pass(seconds, std::move(midway));
        devices.nullDevice().stopRecording();
    }
    // Like play(), without recording.
    void pass(double seconds, std::function<void()> midway = {})
    {
        constexpr double idleInterval = 0.04;
        const uint64_t start = m_frames;
        const auto played = [&] { return double(m_frames - start) / kRate; };
        for (double next = 0; played() < seconds; std::this_thread::sleep_for(std::chrono::milliseconds(1))) {
            if (midway && played() >= seconds / 2)
                std::exchange(midway, nullptr)();
            if (played() >= next) {
                PnApplicationIdle(document);
                next = played() + idleInterval;
            }
        }
        if (midway) // a busy machine has missed the middle
            midway();
    }
    // Measures a part of the recording.
    Sound measure(double from = 0, double length = 1e4, int channel = 1) const
    {
        return measureSound(file(), channel, "trim " + std::to_string(from) + " " + std::to_string(length));
    }
    // The largest click in a part of the recording, which must be the tone of key 69.
    double click(double from = 0, double length = 1e4) const
    {
        return largestClick(file(), 440, "trim " + std::to_string(from) + " " + std::to_string(length));
    }
    // Seconds since the start, in the device's time. Thread-safe.
    double now() const { return double(m_frames) / kRate; }
    std::filesystem::path file() const { return folder.path() / "played.wav"; }

    AudioDevices devices;
    TemporaryFolder folder;
    PNDOCUMENT document = nullptr;
    std::atomic<double> speed = 8;  // relative to real time

private:
    // Runs the device as fast as the engine's threads can follow, but not so fast that the main thread falls behind.
    // Does not catch up after delays on a busy machine, as other threads were delayed, too.
    void run()
    {
        constexpr double mostLate = 0.005;  // in seconds
        double due = double(microsecondsNow()) / 1e6;
        while (!m_ends) {
            {
                const pelion::EnginePass pass;
                if (auto* engine = dynamic_cast<MD*>(pass.engine()))
                    waitForLevels(*engine);
            }
            devices.nullDevice().step();
            m_frames += m_block;
            const double now = double(microsecondsNow()) / 1e6;
            due = std::max(due + m_block / kRate / speed, now - mostLate);
            if (due > now + 0.001)
                sleepMicroseconds(uint64_t((due - now) * 1e6));
        }
    }

    const uint32_t m_block;
    std::atomic<uint64_t> m_frames = 0;
    std::atomic<bool> m_ends = false;
    const std::thread::id m_mainThread = std::this_thread::get_id();
    std::thread m_device;
};

}  // namespace pelion_tests
