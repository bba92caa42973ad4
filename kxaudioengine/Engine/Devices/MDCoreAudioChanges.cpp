// Handles changes of the devices while the engine is running: by other programs, and when devices are connected or
// disconnected.
#include <algorithm>
#include <utility>

#include "kxaudioengine/Engine/Devices/CoreAudioDriverList.h"
#include "kxaudioengine/Engine/Devices/DriverNotifications.h"
#include "kxaudioengine/Engine/Devices/MDCoreAudioDriver.h"
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "platform/audio/AudioDevices.h"
#include "platform/audio/NullDevice.h"
#include "platform/base/Clock.h"
#include "platform/base/Notices.h"

namespace {

constexpr uint32_t kSettlingTicks = 60;      // device lists change in bursts
constexpr uint32_t kReturnTicks = 300;
constexpr uint32_t kQuickChangeTicks = 300;
constexpr uint32_t kMaxQuickChanges = 6;

bool isOn(EFeatureFlag feature) { return CMDConfiguration::IsFeatureEnabled(feature); }
bool isHostPlaying() { return CMDConfiguration::GetIntPreference(kPrefIsPlaying, 0) != 0; }

// Returns a device's name for messages.
std::string shownName(std::string name)
{
    std::replace(name.begin(), name.end(), '[', '(');
    std::replace(name.begin(), name.end(), ']', ')');
    const auto first = name.find_first_not_of(' ');
    return first == std::string::npos ? "" : name.substr(first, name.find_last_not_of(' ') - first + 1);
}

bool isListed(AudioDeviceId device, AudioSide side)
{
    for (int i = 0; GetCoreAudioDriverInfo(i, side); ++i) {
        if (GetCoreAudioDriverAudioDeviceID(i, side) == device)
            return true;
    }
    return false;
}

}  // namespace

// Called on the thread that reports device events.
void MDCoreAudioDriver::hear(const AudioEvent& event)
{
    // A sound card can lose its output alone.
    const bool isOutputFormat = event.property == AudioProperty::Format && event.side == AudioSide::Output;
    if (event.property == AudioProperty::Devices || isOutputFormat) {
        m_otherDevicesTick = ticksNow();
        m_hasOtherDevices = true;
    }
    switch (event.property) {
    case AudioProperty::DefaultOutput:
    case AudioProperty::DefaultInput: m_systemPrefersOthers = true; break;
    case AudioProperty::Rate:
    case AudioProperty::Volume:
    case AudioProperty::Format:
    case AudioProperty::ChannelName:
    case AudioProperty::BlockSizes:
    case AudioProperty::Configuration:
        if (event.device != 0 && (event.device == m_output.id || event.device == m_input.id))
            m_events.add(event);
        break;
    case AudioProperty::Devices:
    case AudioProperty::Gain:
    case AudioProperty::GainRange:
    case AudioProperty::Mute:
    case AudioProperty::DataSource:
    case AudioProperty::ClockSource:
    case AudioProperty::Connections:
    case AudioProperty::Alive: break;  // a device that is gone is also missing from the list
    }
}

Long MDCoreAudioDriver::Idle()
{
    Long error = 0;
    if (m_output.device && !m_parts.state.offlineBounce) {
        if (m_outputStream && m_outputStream->takeOverload())
            CMDPelionInterface::MDalmmess(kAlmOverload);
        error = actOnDeviceEvents();
        forgetReturnedDevices();
        if (followSystem() || followDeviceList())
            return 0;
    }
    return error ? error : MD::Idle();
}

// ---- Changes of a device -------------------------------------------------------------------------------------------

Long MDCoreAudioDriver::actOnDeviceEvents()
{
    bool hasOtherConfiguration = false;
    AudioProperty before {};
    while (const auto event = m_events.take()) {
        const bool isRepeated = std::exchange(before, event->property) == event->property;
        switch (event->property) {
        case AudioProperty::Rate: takeBackRate(*event); break;
        case AudioProperty::BlockSizes: readLatencies(); break;
        case AudioProperty::ChannelName:
            if (!isRepeated)
                CMDPelionInterface::MDalmmess(kAlmNames);
            break;
        case AudioProperty::Volume:
            if (!isRepeated)
                CMDPelionInterface::MDalmmess(kAlmVolumes);
            break;
        case AudioProperty::Format: {
            // The device callback handles any number of channels, so only the count must be updated.
            const auto format = m_input.device ? m_input.device->format(AudioSide::Input) : std::nullopt;
            const Long channels = format ? Long(format->channels) : 0;
            if (event->side == AudioSide::Input && m_parts.sizes.numInputs == 2 && channels + m_numInputChannels == 3) {
                m_numInputChannels = channels;
                CMDPelionInterface::MDalmmess(kAlmInputs);
            }
            break;
        }
        case AudioProperty::Configuration: hasOtherConfiguration = true; break;
        default: break;
        }
    }
    if (hasOtherConfiguration && Started())
        return kDeviceChanged;
    // The engine resamples to the device's new rate, which changes how far its levels run ahead.
    if (hasOtherConfiguration && m_inputMonitoring > 0) {
        SetInputMonitoring(0);
        SetInputMonitoring(1);
    }
    return 0;
}

// Another program has changed the sample rate. Restores our rate, unless that program keeps changing it or the device
// accepts no other rate.
void MDCoreAudioDriver::takeBackRate(const AudioEvent& event)
{
    const auto device = event.device == m_output.device->id() ? m_output.device : m_input.device;
    const auto rate = device->rate();
    if (!rate || *rate == m_parts.state.deviceRate)
        return;
    const uint32_t now = GetTickCount();
    if (now - std::exchange(m_lastRateChange, now) > kQuickChangeTicks)
        m_numRateChanges = 0;
    else if (m_numRateChanges++ >= kMaxQuickChanges) {
        DeviceCallback::prepareFilters(m_parts.state.currentRate, Long(*rate));
        m_parts.state.deviceRate = Long(*rate);
        return;
    }

    if (device != m_output.device) {
        measureInputRate();
        const bool isDigital = device->dataSource(AudioSide::Input) == bytes::fourCC("spdf");
        const bool isOurs = isOn(kFeatureReducedEngine)
            || (!isOn(kFeatureSeparateInputDevice) && device->transport() == bytes::fourCC("bltn"));
        // A digital input provides its own clock.
        if (isDigital || !isOurs)
            return;
    }
    Stop(0);
    SetSampleRate(GetSampleRate());
}

// ---- Other devices -------------------------------------------------------------------------------------------------

bool MDCoreAudioDriver::isOutputLost() const
{
    const auto* devices = AudioDevices::current();
    return m_output.device.get() == &devices->nullDevice() || !devices->has(m_output.id, AudioSide::Output);
}

// The system takes a moment to prefer a device again. One that it then leaves out is like any other from then on.
void MDCoreAudioDriver::forgetReturnedDevices()
{
    const uint32_t now = ticksNow();
    const auto forget = [now](auto& lost, AudioSide side) {
        for (auto& [device, lastMissing] : lost) {
            if (!AudioDevices::current()->has(device, side))
                lastMissing = now;
        }
        std::erase_if(lost, [now](const auto& entry) { return now - entry.second >= kReturnTicks; });
    };
    forget(m_lostOutputs, AudioSide::Output);
    forget(m_lostInputs, AudioSide::Input);
}

bool MDCoreAudioDriver::followSystem()
{
    if (!m_systemPrefersOthers)
        return false;
    const auto other = [](const Side& side, AudioSide which) {
        const auto preferred = side.followsSystem ? AudioDevices::current()->defaultDevice(which) : nullptr;
        return preferred && preferred != side.device ? preferred->id() : 0;
    };
    const AudioDeviceId output = other(m_output, AudioSide::Output);
    const AudioDeviceId input = other(m_input, AudioSide::Input);
    const bool isUrgent = output != 0 && (isOutputLost() || m_lostOutputs.contains(output));
    const bool isInputBack = input != 0 && (output == 0 || isUrgent) && m_lostInputs.contains(input);
    const bool isPlaying = isHostPlaying();
    // While something plays, the rest has to wait for a later call.
    m_systemPrefersOthers = isPlaying && ((output != 0 && !isUrgent) || (input != 0 && !isInputBack));
    if ((output == 0 && input == 0) || (isPlaying && !isUrgent && !isInputBack))
        return false;
    RescanCoreAudioDrivers();
    changeDevices(isInputBack);
    return true;
}

bool MDCoreAudioDriver::followDeviceList()
{
    const bool isSettled = ticksNow() - m_otherDevicesTick >= kSettlingTicks;
    if (!m_hasOtherDevices || (!isSettled && !(m_canMove && isOutputLost())))
        return false;
    m_hasOtherDevices = false;
    // If the output was away for a moment only, the stream has moved on by itself.
    if (m_canMove && !isOutputLost())
        (void)moveStream();
    const auto* found = RescanCoreAudioDrivers();
    if (found && offerDevice(CoreAudioDriverInfo(*found)))
        return true;
    return replaceLostDevices();
}

bool MDCoreAudioDriver::offerDevice(const CoreAudioDriverInfo& entry)
{
    constexpr int useIt = 1;
    if (CMDPelionInterface::MDalert(kMsgNewDevice, shownName(entry.name)) != useIt)
        return false;
    const bool isReduced = isOn(kFeatureReducedEngine);
    if (isReduced)
        notices::post(audioDriverWillChangeNotification);
    if (entry.outputDevice != 0)
        choose(FindCoreAudioDriver(entry.name.c_str(), AudioSide::Output), AudioSide::Output);
    if (entry.inputDevice != 0 && isOn(kFeatureSeparateInputDevice))
        choose(FindCoreAudioDriver(entry.name.c_str(), AudioSide::Input), AudioSide::Input);
    changeDevices();
    if (isReduced)
        notices::post(audioDriverChangeNotification);
    return true;
}

bool MDCoreAudioDriver::replaceLostDevices()
{
    const bool hasSeparateInput = isOn(kFeatureSeparateInputDevice);
    const bool isOutputLost = !isListed(m_output.device->id(), AudioSide::Output);
    // A sound server connects it again when it is back. Until then only this input is silent.
    const bool canLackInput = m_canMove;
    const bool isInputLost =
        hasSeparateInput && m_input.device && !canLackInput && !isListed(m_input.device->id(), AudioSide::Input);
    if (!isOutputLost && !isInputLost) {
        CMDPelionInterface::MDalmmess(kAlmDevices);
        return false;
    }
    if (!isOn(kFeatureDSPHost32) && !isOn(kFeatureReducedEngine)) {
        CMDPelionInterface::MDalert(kMsgDeviceLostStopped);
        CMDPelionInterface::LaunchAudioDevice(m_parts.deviceNumber);
        CMDPelionInterface::MDalmmess(kAlmDeviceLost);
        return true;
    }

    const char* replacement = kSystemDefaultDevice;
    if (!m_output.followsSystem && !m_input.followsSystem) {
        constexpr int takeBuiltIn = 2;
        const auto& lost = isOutputLost ? m_output : m_input;
        if (CMDPelionInterface::MDalert(kMsgDeviceLost, shownName(lost.name)) != takeBuiltIn) {
            CMDPelionInterface::MDalmmess(kAlmDeviceLost);
            return false;
        }
        replacement = nullptr;
    }
    const int output = FindCoreAudioDriver(replacement, AudioSide::Output);
    if (isOutputLost && output >= 0 && !m_output.followsSystem)
        choose(output, AudioSide::Output);
    if (isInputLost && output >= 0)
        choose(FindCoreAudioDriver(replacement, AudioSide::Input), AudioSide::Input);
    changeDevices();
    return true;
}

// Stores an entry as the host's choice.
void MDCoreAudioDriver::choose(int index, AudioSide side)
{
    const std::string name = GetCoreAudioDriverName(index, side);
    RememberCoreAudioDriver(index, side);
    CMDConfiguration::StoreDeviceName(int(side), name);
    SetCurrentCoreAudioDeviceNameFromUserDefaults(name, side);
    SetCurrentCoreAudioAudioDeviceIDFromUserDefaults(GetCoreAudioDriverAudioDeviceID(index, side), side);
    (side == AudioSide::Output ? gCoreAudio : gCoreAudio2) = index;
}

// Moves to the chosen devices. If that is not possible, requests a new engine from the host, and stays silent until
// then. If the host refuses, this engine continues.
void MDCoreAudioDriver::changeDevices(bool isInputBack)
{
    // Another microphone that opens by itself while others sing could howl.
    if (m_canMove && moveToChosenDevices(isHostPlaying() && !isInputBack ? Move::Output : Move::Both))
        return CMDPelionInterface::MDalmmess(kAlmDevices);
    m_isSuspended = true;
    if (CMDPelionInterface::LaunchAudioDevice(m_parts.deviceNumber) != 0)
        m_isSuspended = false;
    CMDPelionInterface::MDalmmess(kAlmDevices);
}
