/*
 * Runs the engine on one output device and an optional input device. Init() picks them from the
 * host's preferences, settles their formats, opens the streams and then initializes the base
 * class. While the streams run, play() hands each block to DriverCallback() and advances the
 * positions from which GetDriverLocation() computes the current one. Start, Stop, monitoring and
 * rate changes share runState and start or stop the same streams. If m_canMove is set, one stream
 * serves both sides and can move to other devices; otherwise an input on another device gets a
 * stream of its own.
 */
#include "kxaudioengine/Engine/Devices/MDCoreAudioDriver.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "kxaudioengine/Engine/Devices/CoreAudioDriverList.h"
#include "kxaudioengine/Engine/Devices/DeviceFormats.h"
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "platform/audio/AudioDevices.h"
#include "platform/audio/NullDevice.h"
#include "platform/base/Log.h"
#include "platform/base/Settings.h"

namespace {

constexpr Long kMaxChannels = 384;
constexpr uint32_t kRateChangeTicks = 60;

bool isOn(EFeatureFlag feature) { return CMDConfiguration::IsFeatureEnabled(feature); }

const char* deviceName(AudioSide side) { return CMDConfiguration::GetStringPreference(kPrefDeviceName, int(side)); }

bool isSystemDefault(const char* name) { return name && std::string_view(name) == kSystemDefaultDevice; }

// The block size that the host prefers.
Long preferredBlock()
{
    // A step of 0 gives 512 frames, 1 gives 1024 and -2 gives 128. The limits of 9 keep the result
    // between 1 and 262144.
    const int step = std::clamp(CMDConfiguration::GetIntPreference(kPrefDeviceBlock, 0), -9, 9);
    return step < 0 ? 512 >> -step : 512 << step;
}

}  // namespace

MDCoreAudioDriver* MDCoreAudioNewDriver() { return new MDCoreAudioDriver; }

MDCoreAudioDriver::~MDCoreAudioDriver() { MDCoreAudioDriver::Exit(); }

// ---- Opening the devices -------------------------------------------------------------------------------------------

Long MDCoreAudioDriver::Init(int fileBlockFactor, bool dspHost32)
{
    if (const Long error = chooseDevices())
        return error;
    // Must come before openDevices(), which takes the channel counts from the formats that are
    // current by then.
    const DeviceFormats formats = settleFormats(*m_output.device, m_input.device.get());
    m_parts.state.deviceRate = formats.rate;
    for (const Long rate : formats.rates)
        AddAvailableHWSampleRate(rate);

    Long error = openDevices();
    if (error == 0) {
        if (const MDPref* preferences = CMDConfiguration::GetMDPreference(kPrefRecord, 0))
            m_preferences = preferences;
        m_parts.deviceNumber = 1;
        error = MD::Init(fileBlockFactor, dspHost32);
    }
    // openDevices() can fail with one stream already open, so everything is released here.
    if (error != 0)
        Exit();
    return error;
}

Long MDCoreAudioDriver::chooseDevices()
{
    const char* const wanted = deviceName(AudioSide::Output);
    int index = FindCoreAudioDriver(wanted, AudioSide::Output);
    const bool isFound = index >= 0;
    if (!isFound)
        index = FindCoreAudioDriver(nullptr, AudioSide::Output);
    const auto* entry = GetCoreAudioDriverInfo(index, AudioSide::Output);
    if (!entry)
        return wanted && *wanted ? kDeviceMissing : kNoDevice;
    if (wanted && std::string_view(wanted).find("Digidesign") != std::string_view::npos
        && CMDPelionInterface::GetAudioDriver(0))
        return kDeviceTaken;
    // A chosen device that is not in the list is replaced by the entry found for a null name. The
    // host hears of it unless the preference silences the message.
    if (!isFound && CMDConfiguration::GetIntPreference(kPrefSilentFallback, 0) == 0)
        m_parts.errors.write(engineError::kDeviceReplaced);
    take(*entry, m_output, AudioSide::Output);
    // Set after take(), which clears it. A replacement does not follow the system, even if the
    // system default was wanted.
    m_output.followsSystem = isFound && isSystemDefault(wanted);
    take(*entry, m_input, AudioSide::Input);

    // The input is chosen apart from the output only with this feature. An empty name then means
    // no input, while a name that is not in the list leaves the input of the output's entry in
    // place.
    if (isOn(kFeatureSeparateInputDevice)) {
        const char* const input = deviceName(AudioSide::Input);
        m_input.chosenName = input ? input : "";
        if (!input || !*input) {
            m_input.device.reset();
            m_input.id = 0;
            m_input.followsSystem = false;
        } else if (const auto* found
            = GetCoreAudioDriverInfo(FindCoreAudioDriver(input, AudioSide::Input), AudioSide::Input)) {
            take(*found, m_input, AudioSide::Input);
            m_input.followsSystem = isSystemDefault(input);
        }
    }
    // It may have been disconnected since the scan.
    if (!m_output.device)
        return kDeviceMissing;
    if (entry->apogeeModel != 0)
        CMDPelionInterface::SendApogeeSettings(entry->apogeeModel);
    return 0;
}

void MDCoreAudioDriver::take(const CoreAudioDriverInfo& entry, Side& side, AudioSide which)
{
    constexpr int duet = 2;
    side.id = which == AudioSide::Input ? entry.inputDevice : entry.outputDevice;
    side.device = AudioDevices::current()->find(side.id);
    side.name = entry.name;
    side.followsSystem = false;
    side.isDuet = entry.apogeeModel == duet;
}

// A missing device or format counts as 0 channels, which openDevices() treats as an error for the
// output only.
Long MDCoreAudioDriver::channelsOf(const AudioDevice* device, AudioSide side)
{
    const auto format = device ? device->format(side) : std::nullopt;
    return format ? Long(std::min<uint32_t>(format->channels, kMaxChannels)) : 0;
}

Long MDCoreAudioDriver::openDevices()
{
    auto& sizes = m_parts.sizes;
    m_numInputChannels = channelsOf(m_input.device.get(), AudioSide::Input);
    sizes.numInputs = m_numInputChannels == 1 ? 2 : m_numInputChannels.get();
    const Long outputs = channelsOf(m_output.device.get(), AudioSide::Output);
    sizes.numOutputs = outputs == 1 && isOn(kFeatureDSPHost32) ? 2 : outputs;
    if (outputs == 0)
        return kNoOutputChannels;
    const auto* const devices = AudioDevices::current();
    const bool lacksInput = !m_input.device || m_input.device.get() == &devices->nullDevice();
    // Both sides must be movable, but a missing input or the null device does not prevent it.
    m_canMove = m_output.device->hasMovableStreams() && (lacksInput || m_input.device->hasMovableStreams());
    if (m_canMove) {
        // The stream may later move to any of these devices, and the channel counts are not raised
        // again then. With a stereo output in use and another device of 32 channels present,
        // numOutputs becomes 32.
        for (const auto& device : devices->devices()) {
            sizes.numInputs = std::max(sizes.numInputs, channelsOf(device.get(), AudioSide::Input));
            sizes.numOutputs = std::max(sizes.numOutputs, channelsOf(device.get(), AudioSide::Output));
        }
    }

    m_blockWanted = preferredBlock();
    // The input's limits apply first and the output's last, so the output decides in a conflict.
    // If 512 is wanted, the input allows at most 256 and the output 64 to 2048, the block is 256.
    auto frames = uint32_t(m_blockWanted);
    if (m_input.device && !isOneDevice())
        frames = m_input.device->blockSizes().clamp(frames);
    sizes.deviceBlock = Long(m_output.device->blockSizes().clamp(frames));

    m_isSuspended = false;
    const bool hasInputs = m_numInputChannels > 0;
    sizes.separateInput = hasInputs && !isOneDevice() && !m_canMove;
    m_inputChannels.resize(size_t(sizes.numInputs));
    m_outputStream = open(*m_output.device, m_canMove || (hasInputs && isOneDevice()), true, m_outputCalls);
    if (sizes.separateInput)
        m_inputStream = open(*m_input.device, true, false, m_inputCalls);
    if (!m_outputStream || (sizes.separateInput && !m_inputStream)
        || (m_canMove && !m_outputStream->moveTo(AudioSide::Input, m_input.device)))
        return kDeviceFails;
    // Registered last, so that a failure above leaves no listener behind.
    m_listener = AudioDevices::current()->listen([this](const AudioEvent& event) { hear(event); });
    return 0;
}

bool MDCoreAudioDriver::moveStream()
{
    // On the null device, the stream plays on without a connection.
    const bool hasOtherRate =
        m_output.device->hasMovableStreams() && m_output.device->rate() != double(m_parts.state.deviceRate);
    return !hasOtherRate && m_outputStream->moveTo(AudioSide::Output, m_output.device)
        && m_outputStream->moveTo(AudioSide::Input, m_input.device);
}

bool MDCoreAudioDriver::moveToChosenDevices(Move sides)
{
    // chooseDevices() overwrites both sides even if it fails later, so copies are needed to go
    // back.
    const Side output = m_output;
    const Side input = m_input;
    const bool isChosen = m_outputStream && chooseDevices() == 0;
    // An input that is lost is not replaced: it is connected as soon as it is back.
    const auto* devices = AudioDevices::current();
    // The input counts as lost only if the host still wants the same name, the list no longer has
    // it and its former device is gone too.
    const char* const inputName = deviceName(AudioSide::Input);
    const bool isLost = inputName && inputName == input.chosenName
        && FindCoreAudioDriver(inputName, AudioSide::Input) < 0 && !devices->find(input.id);
    if (sides == Move::Output || isLost)
        m_input = input;
    // Streams that cannot move keep their devices and block size. For them this succeeds only if
    // the new choice equals the old one; otherwise the caller has to request a new engine.
    const bool isUnchanged = m_output.id == output.id && m_input.id == input.id && preferredBlock() == m_blockWanted;
    if (!isChosen || !(m_canMove ? moveStream() : isUnchanged)) {
        m_output = output;
        m_input = input;
        return false;
    }
    // Remembers a device that vanished, with the time. If A is lost and B replaces it, A is noted;
    // on the return from B to A, only A is removed. A change from B to a device that was not noted
    // clears the list.
    const auto noteLost = [devices](auto& lost, AudioDeviceId former, AudioDeviceId current, AudioSide side) {
        if (current == former || former == devices->nullDevice().id())
            return;
        if (!devices->has(former, side))
            lost[former] = ticksNow();
        else if (lost.erase(current) == 0)
            lost.clear();  // the user has chosen another one
    };
    noteLost(m_lostOutputs, output.id, m_output.id, AudioSide::Output);
    noteLost(m_lostInputs, input.id, m_input.id, AudioSide::Input);
    m_numInputChannels = channelsOf(m_input.device.get(), AudioSide::Input);
    m_blockWanted = preferredBlock();
    readLatencies();
    m_isSuspended = false;
    return true;
}

std::unique_ptr<AudioStream> MDCoreAudioDriver::open(AudioDevice& device, bool hasInputs, bool hasOutputs,
                                                     std::atomic<int>& running)
{
    const auto procedure = [this, &running](const AudioBlock& block) {
        if (m_isSuspended)
            return;
        // Each stream has its own counter. A call that overlaps another one of the same stream
        // finds 1 here and only reports an error, since play() works on shared buffers and
        // positions.
        if (running.fetch_add(1) == 0)
            play(block);
        else
            m_parts.errors.write(engineError::kReentered);
        running.fetch_sub(1);
    };
    const auto& sizes = m_parts.sizes;
    AudioStreamSetup setup {.hasInputs = hasInputs, .hasOutputs = hasOutputs, .frames = uint32_t(sizes.deviceBlock)};
    if (m_canMove)
        setup.minimumChannels = {uint32_t(sizes.numOutputs), uint32_t(sizes.numInputs)};
    setup.replacesLostOutput = m_canMove;
    setup.procedure = procedure;
    return device.open(std::move(setup));
}

Long MDCoreAudioDriver::Exit()
{
    // The order matters: first no more events reach hear(), then the streams go, whose procedure
    // uses this object, and only then the base class shuts down. The devices are released last.
    m_listener.reset();
    m_inputStream.reset();
    m_outputStream.reset();
    m_parts.state.runState = 0;
    m_inputMonitoring = 0;
    const Long result = MD::Exit();
    m_input.device.reset();
    m_output.device.reset();
    return result;
}

// ---- The device's thread -------------------------------------------------------------------------------------------

void MDCoreAudioDriver::play(const AudioBlock& block)
{
    const auto frames = Long(block.frames);
    IODriverAudioPB period;
    // With separate streams a call carries one side only, and only the position of that side
    // advances.
    if (!block.inputs.empty()) {
        const bool isMono = block.inputs.size() == 1;  // feeds two streams
        for (size_t i = 0; i < m_inputChannels.size(); ++i) {
            const size_t channel = isMono && i == 1 ? 0 : i;
            m_inputChannels[i] = channel < block.inputs.size() ? block.inputs[channel] : nullptr;
        }
        period.inputs = { m_inputChannels, frames, m_inputTime };
        m_inputTime.add(frames);
    }
    if (!block.outputs.empty()) {
        period.outputs = {block.outputs, frames, m_outputTime};
        m_outputTime.add(frames);
        // Taken after the position has advanced, so it marks the end of this block.
        // GetDriverLocation() subtracts the block again.
        m_outputMoment = DeviceMoment::now(m_outputTime);
    }
    DriverCallback(period);
}

// ---- Running -------------------------------------------------------------------------------------------------------

void MDCoreAudioDriver::resetTime(Position start)
{
    m_inputTime = m_outputTime = start;
    // A time of 0 means that no block has been played yet, and GetDriverLocation() returns 0 until
    // then.
    m_outputMoment = DeviceMoment();
}

Long MDCoreAudioDriver::startProcedures()
{
    readLatencies();
    auto& state = m_parts.state;
    // This is 0 right after resetTime(), but SetSampleRate() restarts the streams without a reset,
    // and the sides may have advanced by different amounts.
    state.recordShift = Long(m_outputTime - m_inputTime);
    // Usually negative: with no offset, blocks of 512 and delays of 100 and 150 it is -1274.
    state.recordLatency = CMDConfiguration::GetIntPreference(kPrefRecordOffset, 0)
        - (2 * m_parts.sizes.deviceBlock + m_input.delay() + m_output.delay());
    bool isStarted = m_outputStream && m_outputStream->start();
    // start() stands before isStarted so that the input is started even if the output has failed.
    if (m_inputStream)
        isStarted = m_inputStream->start() && isStarted;
    return isStarted ? 0 : kDeviceFails;
}

void MDCoreAudioDriver::stopProcedures()
{
    if (m_inputStream)
        m_inputStream->stop();
    if (m_outputStream)
        m_outputStream->stop();
}

void MDCoreAudioDriver::PrepareForStart(Long touchMemory)
{
    MD::PrepareForStart(touchMemory);
    if (m_primedState > 0) {
        resetTime(0);
        m_primedState = 2;
        readLatencies();
    }
    EndPrepareForStart();
}

Long MDCoreAudioDriver::Start(unsigned char)
{
    // PrepareForStart() sets 2. Without it nothing starts, and this is not reported as an error.
    if (m_primedState != 2)
        return 0;
    const Long error = startProcedures();
    if (error == 0)
        m_parts.state.runState = 1;
    return error;
}

Long MDCoreAudioDriver::Stop(unsigned char)
{
    auto& state = m_parts.state;
    if (state.runState > 0) {
        // Read while runState is still set, because GetDriverLocation() returns 0 once it is
        // cleared.
        const Long reached = GetLocation();
        m_locationBefore = std::exchange(m_location, reached);
    } else if (state.runState == 0 && m_inputMonitoring != 0) {
        // PrepareForStart has paused monitoring, but the transport was never started.
        m_inputMonitoring = 0;
        // Needs m_inputMonitoring to be 0, or it would do nothing.
        SetInputMonitoring(1);
        return 0;
    }
    if (CheckMonitoring())
        return 0;
    state.runState = 0;
    stopProcedures();
    CMDNodeInterface::Stop(m_parts.nodeMaster);
    return 0;
}

// m_inputMonitoring is 0 when off, 1 when this method has started the streams, and -1 when
// monitoring was requested while runState was already set. Switching it off stops the streams only
// if runState is negative, so a transport that was started with Start() plays on.
void MDCoreAudioDriver::SetInputMonitoring(short mode)
{
    auto& state = m_parts.state;
    if (!mode) {
        if (m_inputMonitoring != 0 && state.runState < 0) {
            stopProcedures();
            state.runState = 0;
        }
        m_inputMonitoring = 0;
    } else if (m_inputMonitoring == 0 && state.runState != 0) {
        m_inputMonitoring = -1;
    } else if (m_inputMonitoring == 0) {
        resetTime(m_parts.sizes.firstPosition);
        PrepareForMonitoring();
        if (m_parts.errors.write(startProcedures()) == 0)
            m_inputMonitoring = 1;
        else
            state.runState = 0;
    }
}

Position MDCoreAudioDriver::GetDriverLocation()
{
    // One copy, so that position and time belong to the same block.
    const DeviceMoment last = m_outputMoment;
    if (m_parts.state.runState == 0 || last.time == 0)
        return 0;
    // If the last block of 512 ended at 1024 and 5 ms have passed at 44100, this is 1024 + 220 -
    // 512 = 732.
    const Position played = last.positionNow(m_parts.state.deviceRate, m_outputTime) - m_parts.sizes.deviceBlock;
    return std::max<Position>(played, 0);
}

// ---- Rates and latencies -------------------------------------------------------------------------------------------

Long MDCoreAudioDriver::SetSampleRate(Long rate)
{
    const bool wasRunning = m_parts.state.runState != 0;
    stopProcedures();
    MD::SetSampleRate(rate);
    const Long error = setDeviceRates(m_parts.state.deviceRate);
    readLatencies();
    if (settings::value("PrintCoreAudioLatencies2Console").toBool())
        logLatencies();
    if (wasRunning)
        startProcedures();

    measureInputRate();
    const auto clockOf = [](const Side& side) { return side.device ? side.device->clockDomain() : 0; };
    // Two different devices count as the same if they share a clock domain. 0 stands for no known
    // clock, so two zeros do not match.
    m_parts.state.sameDevice = clockOf(m_output) != 0 && clockOf(m_input) == clockOf(m_output);
    return error;
}

// If the output device does not accept the rate, the engine resamples.
Long MDCoreAudioDriver::setDeviceRates(Long rate)
{
    for (AudioDevice* device : { m_output.device.get(), isOneDevice() ? nullptr : m_input.device.get() }) {
        const auto current = device ? device->rate() : std::nullopt;
        if (!current || *current == rate)
            continue;
        if (device->setRate(rate)) {
            // The device may take on the new rate only after setRate() has returned. The wait ends
            // after 60 ticks even if it has not.
            for (uint32_t tick = 0; tick < kRateChangeTicks && device->rate() != rate; ++tick)
                ThreadDelay(1);
        } else if (device == m_output.device.get()) {
            // The output is handled first, so the input keeps its rate in this case. A refusal by
            // the input alone is not reported.
            m_parts.state.deviceRate = Long(*current);
            return kDeviceFails;
        }
    }
    return 0;
}

// Values that a device does not report count as 0. Called again after each move, start and rate
// change, since the values can differ then.
void MDCoreAudioDriver::readLatencies()
{
    for (const auto& [side, which] :
        { std::pair(&m_output, AudioSide::Output), std::pair(&m_input, AudioSide::Input) }) {
        const AudioDevice* device = side->device.get();
        side->latency = device ? Long(device->latency(which).value_or(0)) : 0;
        side->safetyOffset = device ? Long(device->safetyOffset(which).value_or(0)) : 0;
    }
}

void MDCoreAudioDriver::logLatencies() const
{
    const Long frames = m_parts.sizes.deviceBlock;
    const Long rate = m_parts.state.deviceRate;
    const bool hasSafetyBuffer = m_parts.sizes.threadLevels != 7;
    logMessage("---- Core Audio Latencies ------------");
    logMessage("Driver = %s", m_output.name.c_str());
    logMessage("Sample Rate = %d", rate);
    logMessage("I/O Buffer Size = %d", frames);
    logMessage("I/O Safety Buffer = %d", hasSafetyBuffer);
    logMessage("Input Latency = %d", m_input.latency.get());
    logMessage("Safety Offset Input = %d", m_input.safetyOffset.get());
    logMessage("Output Latency = %d", m_output.latency.get());
    logMessage("Safety Offset Output = %d", m_output.safetyOffset.get());
    logMessage("--------------------------------------");
    // With blocks of 512, delays of 100 and 150 and the safety buffer, the input takes 612 samples
    // and the output 1174. The round trip of 1786 is 40.50 ms at 44100.
    const Long input = frames + m_input.delay();
    const Long output = frames + m_output.delay() + (hasSafetyBuffer ? frames : 0);
    const auto logReal = [rate](const char* what, Long samples) {
        logMessage("Real %s Latency = %d (%.2f ms)", what, samples, double(float(samples) * (1000.0F / float(rate))));
    };
    logReal("Roundtrip", input + output);
    logReal("Output", output);
    logReal("Input", input);
    logMessage("--------------------------------------");
}
