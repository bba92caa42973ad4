/*
 * Starts, watches and restarts the audio engine for the chosen devices, sample rate and latency.
 * The callbacks from installAnswers() give the engine its preferences and mostly just note its
 * requests in flags; idle(), which has to be called regularly, acts on them by moving the running
 * engine or by ending it and starting a new one. m_choice holds what the user wants and m_names
 * what the engine is told to open, so a replacement device does not overwrite the choice. A change
 * goes ahead only while plug-ins respond and the audio server does not hang.
 */
#include "pelionpro/core/Engine/AudioHost.h"

#include <algorithm>
#include <cmath>
#include <thread>
#include <utility>

#include "kxaudioengine/Engine/Devices/CoreAudioDriverList.h"
#include "kxaudioengine/Engine/Devices/MDCoreAudioDriver.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/Engine/MD.h"
#include "pelionpro/core/Engine/EngineAccess.h"
#include "pelionpro/core/Engine/EngineMessages.h"
#include "pelionpro/core/Engine/OwnNodes.h"
#include "pelionpro/core/Engine/PnApogee.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/Files/EngineFiles.h"
#include "pelionpro/core/PnAlert.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/audio/AudioDevices.h"
#include "platform/audio/NullDevice.h"
#include "platform/base/Clock.h"
#include "platform/base/Log.h"
#include "platform/base/Notices.h"
#include "platform/base/Settings.h"

namespace pelion {

namespace {

constexpr uint64_t kSecond = 1'000'000;
constexpr uint64_t kLongSilence = 2 * kSecond;
constexpr uint64_t kGlance = kSecond / 10;
constexpr uint64_t kOverloadsWithin = 10 * kSecond;
constexpr size_t kManyOverloads = 3;
constexpr Long kSilentMeter = 1 << 20;  // 2^-11 of full scale

int preference(ESelector selector, int32_t latencyStep)
{
    switch (selector) {
    case kPrefDecodeWhilePlaying:
    case kPrefResetModulation:
    case kPrefResetSustain:
    case kPrefResetPitchBend:
    case kPrefChainLookAhead:
    case kPrefSilentFallback: return 1;
    case kPrefSurroundOutput:
    case kPrefSurroundInput: return -1;
    case kPrefDeviceBlock: return latencyStep;
    case kPrefNumInstruments: return PnStripLimit(kPnInstStrip);
    case kPrefNumBuses: return PnStripLimit(kPnBusStrip);
    case kPrefNumAuxes: return PnStripLimit(kPnAuxStrip) + 3;  // the last three are for auditions, the tuner and the metronome
    case kPrefNumSends: return kPnNumSends;
    default: return 0;
    }
}

std::string nameForEngine(const std::string& driver) { return driver == "None" ? std::string() : driver; }

// While the chosen output is away, the engine plays where the system does.
std::string outputToOpen(const AudioHost::Choice& choice)
{
    const auto name = nameForEngine(choice.drivers[size_t(AudioSide::Output)]);
    // An empty name means that no device is wanted, and is passed on as it is. Only a named device
    // that the driver list lacks is replaced.
    const bool isAway = !name.empty() && FindCoreAudioDriver(name.c_str(), AudioSide::Output) < 0;
    return isAway ? kSystemDefaultDevice : name;
}

// 0 if there is no such device.
AudioDeviceId outputOf(const AudioHost::Choice& choice)
{
    const auto name = nameForEngine(choice.drivers[size_t(AudioSide::Output)]);
    return GetCoreAudioDriverAudioDeviceID(FindCoreAudioDriver(name.c_str(), AudioSide::Output), AudioSide::Output);
}

// A sound server offers only its own rate. With another one, the engine would resample all the time.
bool isOffered(CDriver& engine, Long rate)
{
    // The engine's list of rates ends with a 0.
    for (int i = 0; const Long offered = engine.GetSupportedSampleRate(i, true); ++i) {
        if (offered == rate)
            return true;
    }
    return false;
}

bool isServerHanging()
{
    const auto* devices = AudioDevices::current();
    return devices && devices->isServerHanging();
}

}  // namespace

AudioHost::AudioHost(Client client) : m_client(std::move(client))
{
    m_preferences.rampMilliseconds = 10;
    installAnswers();
}

AudioHost::~AudioHost() { end(); }

// The callbacks capture `this`, so the host must stay at its address for as long as the engine can
// call them.
void AudioHost::installAnswers()
{
    using Configuration = CMDConfiguration;
    using Host = CMDPelionInterface;
    for (const auto feature : { kFeatureSeparateInputDevice, kFeatureStreamSleep, kFeatureReducedEngine })
        Configuration::SelectFeature(feature, true);
    for (const auto feature : { kFeatureSurround, kFeatureLowLatencyMode, kFeatureDSPHost32, kFeatureDSPHost4 })
        Configuration::SelectFeature(feature, false);
    Configuration::SetGetIntPreferenceCB([this](ESelector selector, int) {
        // Recording counts as playing, even in silence.
        if (selector == kPrefIsPlaying)
            return int(isPlaying() || PnRuntime::shared().recorder.isOn());
        // Read from m_choice whenever the engine asks, so start() has to store the choice before
        // it calls launch().
        return preference(selector, m_choice.latencyStep);
    });
    Configuration::SetGetStringPreferenceCB([this](ESelector selector, int side) {
        // The pointer refers to the string in m_names and is valid only until that name is
        // assigned again.
        return selector == kPrefDeviceName && (side == 0 || side == 1) ? m_names[size_t(side)].c_str() : nullptr;
    });
    Configuration::SetGetMDPreferenceCB([this](ESelector, int) { return &m_preferences; });
    // The engine has replaced a lost device. From then on it follows the system, too.
    Configuration::SetStoreDeviceNameCB(
        [this](int side, const std::string&) { m_names[size_t(side & 1)] = kSystemDefaultDevice; });

    installFileAnswers();
    // Changes take effect immediately, as there is no timeline for them.
    Host::SetAutomationSamplePositionCB([] { return -1; });
    Host::SetGetProcessLookAHeadCB([] { return 0; });
    Host::SetGetVirtualInstrumentPrimeDeviceCB([] { return 1; });
    Host::SetGetAudioDeviceNameCB([this](int side) { return m_names[size_t(side & 1)]; });
    // These callbacks are called from within the engine's functions, so their requests must be deferred.
    Host::SetLaunchAudioDeviceCB([this](int) {
        m_wantsRelaunch = true;
        return short(0);
    });
    Host::SetMDalertCB([this](EMsgID message, const MessageArgument& first, const MessageArgument& second) {
        // The thread that loads instruments also sends messages.
        if (message == kMsgNewDevice)
            m_hasNewDevices = true;
        return answerEngineMessage(message, first, second);
    });
    Host::SetApogeeDeviceFoundCB(
        [](eApogeeDeviceID model, const std::string&) { apogeeDeviceFound(apogee::Model(model)); });
    Host::SetSendApogeeSettingsCB([](eApogeeDeviceID) { sendApogeeSettings(); });
    Host::SetMDalmmessCB([this](EAlmMsgID message) {
        // Only the time is noted here; watchOverload() does the counting.
        if (message == kAlmOverload)
            m_overloads.push_back(microsecondsNow());
        else if (message == kAlmDevices || message == kAlmNames || message == kAlmInputs)
            m_hasNewDevices = true;
    });
}

// ---- Life ----------------------------------------------------------------------------------------------------------

int32_t AudioHost::start(const Choice& choice)
{
    // Without devices, no engine is created and m_choice stays as it was.
    if (!AudioDevices::current()) {
        logText("There are no audio devices.");
        return kNoDevice;
    }
    m_choice = choice;
    if (settings::value("SmallDiscBuffer").isNone())
        settings::setValue("SmallDiscBuffer", true);
    // The names are looked up in the scanned list, so the scan must come first.
    ScanCoreAudioDrivers();
    m_names = {outputToOpen(choice), nameForEngine(choice.drivers[size_t(AudioSide::Input)])};
    int32_t error = launch();
    if (error != 0) {
        logMessage("The audio device \"%s\" fails (%d).", m_names[0].c_str(), error);
        // The second try uses the null device and no input. m_choice is left alone, and the caller
        // gets the error of this try.
        m_names = { AudioDevices::current()->nullDevice().name(), std::string() };
        error = launch();
    }
    return error;
}

// Requires that there is no engine, as m_engine is overwritten; restart() therefore calls end()
// first. On failure, m_engine is null again, which the other methods test for.
int32_t AudioHost::launch()
{
    OwnNode::install();
    // use() compares this value with later choices to find out whether the safety buffer requires
    // a restart.
    m_preferences.options = m_choice.hasSafetyBuffer ? 1 : 0;
    m_engine = MDCoreAudioNewDriver();
    if (const Long error = m_engine->Init(1, false)) {
        m_engine->DisposeDriver();
        m_engine = nullptr;
        return error;
    }
    m_engine->DrvSetInfo(kDrvStereoStreams, 1);
    for (short output = 0; output < m_engine->DrvGetInfo(kDrvNumOutputs); ++output)
        m_engine->SetStreamVolume(kOutputStream, output, kUnityLevel, kUnityLevel);
    if (const auto rate = Long(m_choice.sampleRate); rate != m_engine->GetSampleRate() && isOffered(*m_engine, rate))
        m_engine->SetSampleRate(rate);
    // From here on, the values that idle() compares with are set to the new engine's state, so
    // that the launch itself is not reported as a move or counted as silence.
    m_devices = devices();
    m_wantsRelaunch = false;
    m_wantsRestart = false;
    m_playedSilence = 0;
    m_position = m_engine->DrvGetInfo(kDrvPosition);
    m_client.didStart();
    m_engine->SetInputMonitoring(1);
    // Read after the client and the input monitoring are set up, so that watchStarts() does not
    // report starts caused by them.
    m_numStarts = m_engine->DrvGetInfo(kDrvNumStarts);
    // Published last, when the engine is ready for use. end() withdraws it first, in the opposite
    // order.
    engineAccess::publish(m_engine);
    return 0;
}

void AudioHost::end()
{
    if (!m_engine)
        return;
    engineAccess::publish(nullptr);
    m_client.willStop();
    m_engine->SetInputMonitoring(0);
    m_engine->Exit();
    // m_engine is already null while the driver is disposed of, so a callback during that time
    // finds no engine.
    std::exchange(m_engine, nullptr)->DisposeDriver();
}

void AudioHost::stop() { end(); }

bool AudioHost::canStop() const { return !isPlugInHanging() && !isServerHanging(); }

// Without an engine, nothing can hang.
bool AudioHost::isPlugInHanging() const { return m_engine && !m_engine->parts().plan.waitForPlayers(); }

// Restarts nothing: the safety buffer takes effect with the next launch(), the latency step when
// the engine next asks for it.
void AudioHost::setLatency(int32_t latencyStep, bool hasSafetyBuffer)
{
    m_choice.latencyStep = latencyStep;
    m_choice.hasSafetyBuffer = hasSafetyBuffer;
}

CDriver* AudioHost::engine() const { return m_engine; }

// A hanging plug-in refuses the change. A hanging server only delays it: the choice is stored, and
// m_wantsRelaunch lets idle() try again.
bool AudioHost::checkBeforeChange(const Choice& choice)
{
    if (isPlugInHanging())
        return false;
    if (isServerHanging()) {
        m_choice = choice;
        m_wantsRelaunch = true;
        return false;
    }
    return true;
}

// Moves the running engine to the chosen devices if it can, and restarts it only if the rate or
// the safety buffer changes, the server must be left or the move fails.
void AudioHost::use(const Choice& choice)
{
    if (!checkBeforeChange(choice))
        return;
    // The running engine follows the server, so that songs play on. When nothing plays, idle() restarts it.
    if (std::exchange(m_requestsBlock, false) && AudioDevices::current())
        requestBlockOf(choice);
    // Must be computed before m_choice is overwritten. The safety buffer is compared with the
    // preferences of the last launch, because setLatency() may already have put the new value into
    // m_choice.
    const bool needsRestart =
        choice.sampleRate != m_choice.sampleRate || choice.hasSafetyBuffer != (m_preferences.options != 0);
    m_choice = choice;
    // Cleared before the move, so that a request which the engine makes during it is kept for the
    // next idle().
    m_wantsRelaunch = false;
    ScanCoreAudioDrivers();
    m_names = {outputToOpen(choice), nameForEngine(choice.drivers[size_t(AudioSide::Input)])};
    if (m_engine && !needsRestart && !mustLeaveServer() && m_engine->moveToChosenDevices())
        tellMoves();
    else
        restart(Choice(choice));
}

// If the user chooses no device, other programs hear nothing either. An engine that only moves would stay connected to
// them. Outputs that have all come loose are only away for a while: held keys sound on.
bool AudioHost::mustLeaveServer() const
{
    // The method requires an engine; use() tests m_engine before calling it.
    if (m_choice.drivers[size_t(AudioSide::Output)] == kSystemDefaultDevice)
        return false;
    const auto* devices = AudioDevices::current();
    const auto none = devices ? devices->nullDevice().id() : 0;
    // True only if the choice leads to the null device while the engine still plays on another
    // one.
    return none != 0 && outputOf(m_choice) == none && AudioDeviceId(m_engine->DrvGetInfo(kDrvOutputDevice)) != none;
}

void AudioHost::restart(const Choice& choice)
{
    if (!checkBeforeChange(choice))
        return;
    // A restart would cost the client its plug-ins. Until it agrees, the choice is kept and
    // m_wantsRestart makes idle() try again; launch() clears the flag.
    if (!m_client.canLosePlugIns()) {
        m_choice = choice;
        m_wantsRestart = true;
        return;
    }
    notices::post(audioDriverWillChangeNotification);
    // Defers alerts about plug-ins, as the caller must not block.
    auto& isIdling = PnRuntime::shared().isIdling;
    const bool wasIdling = std::exchange(isIdling, true);
    {
        // The lock spans the time without an engine and is released before any alert or
        // notification.
        const MidiLock lock;
        end();
        start(choice);
    }
    // Restored rather than cleared: if the runtime was already idling, it still is, and the alerts
    // stay postponed.
    isIdling = wasIdling;
    if (!isIdling)
        showPostponedAlerts();
    notices::post(audioDriverChangeNotification);
}

bool AudioHost::requestBlockOf(const Choice& choice)
{
    auto device = AudioDevices::current()->find(outputOf(choice));
    if (!device && m_engine)  // another one plays in its place
        device = AudioDevices::current()->find(AudioDeviceId(m_engine->DrvGetInfo(kDrvOutputDevice)));
    // The clamp keeps the shift in range: step -1 gives 256 frames, 0 gives 512, 3 gives 4096 and
    // -9 gives 1.
    const int32_t step = std::clamp(choice.latencyStep, -9, 3);
    const auto frames = uint32_t(step < 0 ? 512 >> -step : 512 << step);
    const auto hasBlock = [&] { return device->blockSizes().contains(frames); };
    // The test for null must come first, as hasBlock() uses the device. False also means that the
    // size was available already; after a successful request, the caller is blocked for up to
    // about a second.
    if (!device || hasBlock() || !device->requestBlockSize(frames))
        return false;
    // The server reports the new size on its own thread.
    for (const uint64_t start = microsecondsNow(); !hasBlock() && microsecondsNow() < start + kSecond;)
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    return hasBlock();
}

// ---- Idle ----------------------------------------------------------------------------------------------------------

void AudioHost::idle()
{
    if (!m_engine)
        return;
    const Long error = m_engine->Idle();
    m_engine->GetActMeters(0);
    watchSilence();

    // Cleared before acting on it, so that devices which arrive during a restart are noticed by
    // the next call.
    const bool devicesCame = std::exchange(m_hasNewDevices, false);
    // A different format alone is no reason to interrupt anything: it waits until nothing plays
    // and the plug-ins may go. A lost device or a pending request goes straight on to restart(),
    // which makes its own checks.
    const bool mustRestart =
        m_wantsRestart || error == kDeviceChanged || (hasOtherFormat() && !isPlaying() && m_client.canLosePlugIns());
    const bool mustMove = m_wantsRelaunch || (devicesCame && wantedDriverIsBack());
    // A copy is passed because m_choice is assigned while the argument is still in use.
    if (mustRestart)
        restart(Choice(m_choice));
    else if (mustMove)
        use(Choice(m_choice));
    // This also finds moves that the engine made by itself. tellMoves() stores the devices as it
    // compares them, so a move that use() has already told is not told twice.
    tellMoves();
    // Kept across calls, because the client may have to wait through many of them until the wanted
    // devices are in use.
    m_hasNews = m_hasNews || devicesCame || mustRestart || mustMove;
    if (m_hasNews && !m_wantsRelaunch && !m_wantsRestart && isWanted(AudioSide::Output) && isWanted(AudioSide::Input)) {
        // The program would save the active devices as the user's choice: do not notify it while replacements are in
        // use.
        m_hasNews = false;
        m_client.devicesChanged();
    }
    // A failed restart leaves no engine.
    if (m_engine)
        watchStarts();
}

bool AudioHost::isSilent() const { return m_playedSilence > kLongSilence; }

void AudioHost::watchSilence()
{
    const Long position = m_engine->DrvGetInfo(kDrvPosition);
    // The unsigned difference stays right when the position wraps: from 0xFFFFFF00 to 0x100 it is
    // 512 frames. As a call adds at most 0.1 seconds below, isSilent() needs more than 20 quiet
    // calls in a row.
    const auto frames = uint32_t(position) - uint32_t(std::exchange(m_position, position));
    // After a lost period, the engine is mute until idle() comes: a long time without it is no silence.
    m_playedSilence += std::min(frames * kSecond / uint64_t(m_engine->GetSampleRate()), kGlance);
    const Long outputs = m_engine->DrvGetInfo(kDrvNumOutputs);
    for (short output = 0; output < outputs; ++output) {
        // One loud output is enough to start over. Compared as unsigned, a negative reading counts
        // as loud, not as silence.
        if (uint32_t(m_engine->GetMeter(kOutputStream, output, 0)) > uint32_t(kSilentMeter))
            m_playedSilence = 0;
    }
}

bool AudioHost::isPlaying() const { return !isSilent() || m_client.isPlaying(); }

// After some device changes, the engine restarts by itself.
void AudioHost::watchStarts()
{
    const Long starts = m_engine->DrvGetInfo(kDrvNumStarts);
    // The exchange updates the count, so a restart is reported once. Those made by launch() are
    // not reported, as it stores the count itself.
    if (starts != std::exchange(m_numStarts, starts))
        m_client.didReset();
}

void AudioHost::watchPlugIns()
{
    constexpr uint64_t interval = 2 * kSecond;
    const uint64_t now = microsecondsNow();
    if (now - m_lastCheck < interval)
        return;
    m_lastCheck = now;
    // Hanging plug-ins that can be bypassed are bypassed by the second check.
    m_numHangs = isPlugInHanging() ? m_numHangs + 1 : 0;
    // Testing for exactly 2 shows one alert per hang, though the count goes on rising. When the
    // plug-ins respond again, the count returns to 0 and the condition passed along turns false.
    if (m_numHangs == 2)
        showAlertAbout({},
            "A plug-in does not respond, which stops all sound. Save your concert and start the program again.", {},
            [this] { return m_numHangs > 0; });
}

// Occasional dropouts can have any cause; frequent ones mean that the latency setting is too low.
void AudioHost::watchOverload(uint64_t now)
{
    // Overloads at 0, 4 and 9 seconds lead to a notification; with 0, 6 and 12 seconds, the first
    // is dropped at 12 and two are too few. Clearing the list means that the next notification
    // takes three new ones.
    std::erase_if(m_overloads, [now](uint64_t time) { return now - time > kOverloadsWithin; });
    if (m_overloads.size() >= kManyOverloads) {
        m_overloads.clear();
        notices::post(audioEngineResetNotification);
    }
}

// ---- Devices -------------------------------------------------------------------------------------------------------

std::array<Long, 2> AudioHost::devices() const
{
    return {m_engine->DrvGetInfo(kDrvOutputDevice), m_engine->DrvGetInfo(kDrvInputDevice)};
}

void AudioHost::tellMoves()
{
    if (m_engine && devices() != std::exchange(m_devices, devices()))
        notices::post(audioDevicesMovedNotification);
}

// If another program determines the block size and the sample rate, they may have changed. Until the engine restarts,
// latency is higher than necessary, and the engine resamples.
bool AudioHost::hasOtherFormat() const
{
    const auto deviceOf = [this](short selector) {
        return AudioDevices::current()->find(AudioDeviceId(m_engine->DrvGetInfo(selector)));
    };
    const auto output = deviceOf(kDrvOutputDevice);
    const auto input = deviceOf(kDrvInputDevice);
    // A device that is gone or dead says nothing about the format, so it is no reason for a
    // restart here.
    if (!output || !output->isAlive() || (input && !input->isAlive()))
        return false;
    // Only additional channels matter; a device with fewer channels than the engine uses does not
    // count as another format.
    if (m_engine->DrvGetInfo(kDrvDeviceOutputs) > m_engine->DrvGetInfo(kDrvNumOutputs)
        || m_engine->DrvGetInfo(kDrvDeviceInputs) > m_engine->DrvGetInfo(kDrvNumInputs))
        return true;
    const auto rates = output->rates();
    // Only a single fixed rate counts, such as 48000 to 48000 while the engine runs at 44100. A
    // device with a choice of rates is left alone.
    if (rates.size() == 1 && rates.front().minimum == rates.front().maximum
        && Long(rates.front().minimum) != m_engine->GetSampleRate())
        return true;
    // Finds the block that a restart would get: the wanted size, limited by a separate input and
    // then by the output. If 128 frames are wanted, the output allows only 256 and the engine
    // still uses 512, the result is true.
    auto frames = uint32_t(m_engine->DrvGetInfo(kDrvBlockWanted));
    if (input && input != output)
        frames = input->blockSizes().clamp(frames);
    return Long(output->blockSizes().clamp(frames)) != m_engine->DrvGetInfo(kDrvDeviceBlock);
}

bool AudioHost::wantedDriverIsBack() const
{
    // The test with isWanted() keeps a device that is already in use from causing a move whenever
    // the device list changes.
    return std::ranges::any_of(std::array { AudioSide::Output, AudioSide::Input }, [this](AudioSide side) {
        const auto name = nameForEngine(m_choice.drivers[size_t(side)]);
        // The engine itself follows the system.
        return !name.empty() && name != kSystemDefaultDevice && FindCoreAudioDriver(name.c_str(), side) >= 0
            && !isWanted(side);
    });
}

int AudioHost::activeDriver(AudioSide side) const
{
    const short selector = side == AudioSide::Output ? kDrvOutputDevice : kDrvInputDevice;
    const auto device = m_engine ? AudioDeviceId(m_engine->DrvGetInfo(selector)) : 0;
    // Translates the engine's device into an index of the driver list. The result is -1 without an
    // engine, without a device, or if the list does not contain it.
    for (int i = 0; device != 0 && GetCoreAudioDriverInfo(i, side); ++i) {
        if (GetCoreAudioDriverAudioDeviceID(i, side) == device)
            return i;
    }
    return -1;
}

int AudioHost::nextDriver(AudioSide side) const
{
    const auto name = nameForEngine(m_choice.drivers[size_t(side)]);
    // With no change pending, or when following the system, the next driver is the active one.
    if ((!m_wantsRelaunch && !m_wantsRestart) || name == kSystemDefaultDevice)
        return activeDriver(side);
    const int chosen = name.empty() ? -1 : FindCoreAudioDriver(name.c_str(), side);
    // No device gives -1. A chosen device that is away gives the active driver.
    return name.empty() || chosen >= 0 ? chosen : activeDriver(side);
}

bool AudioHost::isWanted(AudioSide side) const
{
    const auto name = nameForEngine(m_choice.drivers[size_t(side)]);
    // When following the system, whatever device is active is right. If no device is chosen, the
    // side is as wanted when activeDriver() finds none.
    return name == kSystemDefaultDevice
        || activeDriver(side) == (name.empty() ? -1 : FindCoreAudioDriver(name.c_str(), side));
}

}  // namespace pelion
