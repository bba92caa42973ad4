/*
 * Gives clients plain functions for the audio devices, latency and sample rate of the shared
 * AudioHost. Driver numbers are turned into names before they reach the host, which stores its
 * choice by name. Setters change a copy of the current choice, so the other settings stay, and
 * then let the host move or restart the engine. Queries read the running engine, and mostly give 0
 * without one.
 */
#include "pelionpro/core/Engine/PnAudio.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "kxaudioengine/Engine/Devices/CoreAudioDriverList.h"
#include "kxaudioengine/Engine/Host/CDriver.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "pelionpro/core/PnRuntime.h"
#include "platform/audio/AudioDevices.h"

using namespace pelion;

namespace {

AudioHost& audio() { return PnRuntime::shared().audio; }

Long engineInfo(short selector) { return audio().engine() ? audio().engine()->DrvGetInfo(selector) : 0; }

std::string nameOf(int driver, AudioSide side)
{
    switch (driver) {
    case kPnDriverNone: return "None";
    case kPnDriverOfSystem: return kSystemDefaultDevice;
    case kPnDriverAsBefore: return audio().choice().drivers[size_t(side)];
    default: return GetCoreAudioDriverName(driver, side);
    }
}

}  // namespace

int PnAudioGetNumDrivers(AudioSide side)
{
    int count = 0;
    while (GetCoreAudioDriverInfo(count, side))
        ++count;
    return count;
}

AudioDeviceId PnAudioGetDeviceID(int driver, AudioSide side) { return GetCoreAudioDriverAudioDeviceID(driver, side); }

bool PnAudioIsReflectorDriver(int, AudioSide) { return false; }

std::optional<std::string> PnAudioGetDriverName(int driver, AudioSide side)
{
    const auto* entry = GetCoreAudioDriverInfo(driver, side);
    return entry ? std::optional(entry->name) : std::nullopt;
}

std::optional<std::string> PnAudioGetDriverNameCF(int driver, AudioSide side)
{
    return CFGetCoreAudioDriverName(driver, side);
}

PnActiveDriver PnAudioGetActiveDriver(AudioSide side)
{
    // Comes from the stored choice, as the active driver's number does not tell whether it was
    // chosen as the system's default.
    const bool followsSystem = audio().choice().drivers[size_t(side)] == kSystemDefaultDevice;
    return {audio().activeDriver(side), audio().nextDriver(side), followsSystem};
}

void PnAudioSetActiveDrivers(int input, int output)
{
    // They are looked for by name, which may have been that of an equal device before.
    PnAudioRememberDriver(input, AudioSide::Input);
    // Both drivers must be remembered before nameOf() turns them into names below.
    PnAudioRememberDriver(output, AudioSide::Output);
    auto choice = audio().choice();
    // The array is ordered by AudioSide, so the output comes first, unlike in the parameters.
    choice.drivers = { nameOf(output, AudioSide::Output), nameOf(input, AudioSide::Input) };
    audio().use(choice);
}

void PnAudioRememberDriver(int driver, AudioSide side) { RememberCoreAudioDriver(driver, side); }

void PnAudioSetLatency(int32_t latencyStep, bool hasSafetyBuffer) { audio().setLatency(latencyStep, hasSafetyBuffer); }

void PnAudioRequestLatency() { audio().requestBlock(); }

int PnAudioGetSharedBuffer()
{
    const auto* devices = AudioDevices::current();
    const auto device = devices ? devices->find(AudioDeviceId(engineInfo(kDrvOutputDevice))) : nullptr;
    const auto sizes = device ? device->blockSizes() : AudioRange<uint32_t>();
    // A range of a single size means that the device's block is fixed. 0 means that it can be
    // chosen, or that no device was found.
    return sizes.minimum == sizes.maximum ? int(sizes.minimum) : 0;
}

// Estimates the latency in milliseconds for a block of `frames`, which need not be the current
// one.
float PnAudioCalcCoreAudioLatency(int frames, bool isRoundtrip)
{
    const Long block = engineInfo(kDrvDeviceBlock);
    const double rate = PnAudioGetSampleRate();
    if (rate <= 0)
        return 0;
    const bool isShared = PnAudioGetSharedBuffer() > 0 && block > 0;
    const auto ofDevice = [&](short latency) {
        // The reported latency contains the current block, which is replaced by `frames` below.
        // With latency 1100, block 256 and 512 frames, a shared device has 844 / 256 * 512 + 76 =
        // 1612 samples, any other 844.
        const Long delay = engineInfo(latency) - block;
        // A sound server adds further buffers of the same size, so the latency scales with it.
        return isShared ? delay / block * frames + delay % block : delay;
    };
    const bool hasSafetyBuffer = audio().choice().hasSafetyBuffer;
    // The safety buffer counts as a second block, on the output side only.
    Long samples = ofDevice(kDrvOutputLatency) + frames * (hasSafetyBuffer ? 2 : 1);
    if (isRoundtrip)
        samples += ofDevice(kDrvInputLatency) + frames;
    return float(samples * 1000.0 / rate);
}

double PnAudioSetSampleRate(double rate)
{
    CDriver* engine = audio().engine();
    if (!engine)
        return rate;
    // Rates that the device does not support would require resampling.
    Long nearest = 0;
    // The list ends with 0. Of two equally near rates, the first one stays: with 44100 and 48000
    // on offer, 46050 gives 44100.
    for (int i = 0; const Long offered = engine->GetSupportedSampleRate(i, true); ++i) {
        if (nearest == 0 || std::abs(offered - rate) < std::abs(nearest - rate))
            nearest = offered;
    }
    // A restart makes clients recreate their streams, so it is avoided if the rate stays the same.
    if (nearest != 0 && nearest != engine->GetSampleRate()) {
        auto choice = audio().choice();
        choice.sampleRate = nearest;
        audio().restart(choice);
    }
    // Asks the host again, as the restart may have replaced `engine`. If the restart has to wait,
    // this is still the old rate.
    return PnAudioGetSampleRate();
}

double PnAudioGetSampleRate() { return audio().engine() ? audio().engine()->GetSampleRate() : 0; }

double PnAudioGetSupportedSampleRate(int index)
{
    CDriver* engine = audio().engine();
    if (!engine)
        return 0;
    // Decided by the first entry for every index, so that a caller who counts up stays in one
    // list.
    const bool hasOwnList = engine->GetSupportedSampleRate(0, true) != 0;
    return engine->GetSupportedSampleRate(index, hasOwnList);
}

bool PnAudioIsSilent() { return audio().isSilent(); }

int PnAudioGetNumOutputs() { return std::min(engineInfo(kDrvDeviceOutputs), engineInfo(kDrvNumOutputs)); }
// An odd last output counts as a pair: 5 outputs give 3.
int PnAudioGetNumOutputPairs() { return (PnAudioGetNumOutputs() + 1) / 2; }
int PnAudioGetNumInputs() { return std::min(engineInfo(kDrvDeviceInputs), engineInfo(kDrvNumInputs)); }
