/*
 * Opens the devices listed in the kit, lays their channels end to end in one numbering and drives
 * them block by block. OpenReWire builds a record for each usable device, DriveReWireDevices walks
 * these records on the real-time thread, and CloseReWire drops them once every open is matched by
 * a close. The two threads share the single Mixer and meet in atomics: isOpen, areBusesStale and
 * the two ends of MidiQueue. Closing a device also waits on `driving`, which each block passes
 * through. Requests from a device go back to the host right after its audio is done.
 */
#include "kxaudioengine/Engine/ReWire/ReWireGlue.h"

#include <algorithm>
#include <atomic>
#include <fstream>
#include <memory>

#include "frameworks/KxCore/core/CMusicalContext.h"
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/Position.h"
#include "kxaudioengine/Engine/ReWire/ReWireKit.h"
#include "platform/base/Folders.h"
#include "platform/base/GracePeriod.h"
#include "platform/base/MainThread.h"
#include "platform/base/plist/PropertyList.h"

ReWireKit& ReWireKit::shared()
{
    // Never deleted, so it stays usable while other static objects are destroyed at exit.
    static auto& instance = *new ReWireKit;
    return instance;
}

namespace {

constexpr Long kLastBus = 254;
constexpr Long kNoDevice = 15;
constexpr auto kIdleInterval = std::chrono::milliseconds(100);

// Queue from one writing thread to the real-time thread.
class MidiQueue {
public:
    // At most 511 events can be pending, one less than this, so the array that take() fills cannot
    // overflow.
    static constexpr size_t kNumSlots = 512;

    void add(const MidiRegion& event, uint8_t bus)
    {
        const size_t end = m_end;
        if (end - m_begin < kNumSlots - 1) {
            // The slot is filled before m_end moves past it; in the other order the reader could
            // see a half-written event.
            at(end) = {event.time, event.status, event.data1, event.data2, bus};
            m_end = end + 1;
        }
    }
    // Moves the reader's end of the queue, so it must not overlap with take(), which stores its
    // own value there when it finishes.
    void clear() { m_begin = m_end.load(); }

    // Removes the events that are due by the end of the block, immediate ones first. Returns their number.
    size_t take(Long position, Long frames, std::span<ReWireMidiEvent, kNumSlots> events)
    {
        const size_t end = m_end;
        size_t next = m_begin;
        // Moves immediate events in front of timed ones and keeps the order within both groups:
        // times 100, kAtOnce, 120, kAtOnce become kAtOnce, kAtOnce, 100, 120. Only pending slots
        // are swapped, which the writer does not touch.
        for (size_t index = next; index < end; ++index) {
            for (size_t i = index; i > next && at(i).time == kAtOnce && at(i - 1).time != kAtOnce; --i)
                std::swap(at(i), at(i - 1));
        }
        size_t count = 0;
        const auto frameOf = [&](const Slot& slot) { return framesUntil(slot.time, position); };
        // Stops at the first event that is not due yet. Frames never decrease and overdue events
        // get frame 0: at position 1000 with 256 frames, the times 990, 1100 and 1050 give the
        // frames 0, 100 and 100.
        for (Long frame = 0; next < end && frameOf(at(next)) <= frames; ++next) {
            const Slot& slot = at(next);
            frame = std::max(frame, frameOf(slot));
            // In MIDI, a note-on with velocity 0 means note-off, so the device gets it as one. The
            // low four bits of the status are the channel: 0x93 gives channel 3.
            const auto kind = midi::kindOf(slot.status);
            events[count++] = {frame, slot.bus, uint8_t(slot.status & 0x0F),
                uint8_t(kind == midi::NoteOn && slot.data2 == 0 ? midi::NoteOff : kind), slot.data1, slot.data2};
        }
        // Hands the slots back to the writer, so this has to come after their contents have been
        // copied.
        m_begin = next;
        return count;
    }

private:
    struct Slot {
        Long time;
        uint8_t status, data1, data2, bus;
    };
    Slot& at(size_t index) { return m_slots[index % kNumSlots]; }

    std::array<Slot, kNumSlots> m_slots {};
    // Both keep counting up and are only reduced to a slot number in at(). Their difference is the
    // number of pending events.
    std::atomic<size_t> m_begin = 0;
    std::atomic<size_t> m_end = 0;
};

// What the mixer keeps for one device. The info is read once, here, and the vectors for the
// real-time thread get their final size, so that driving a block need not resize them.
struct ReWireDeviceRecord {
    explicit ReWireDeviceRecord(ReWireDevice& of) : device(of), info(of.info())
    {
        // ReWireDriveOutput::delivered has one bit per channel and no more than this, so further
        // channels are ignored.
        info.channelNames.resize(std::min<size_t>(info.channelNames.size(), kReWireMostChannels));
        buffers.resize(info.channelNames.size());
        outputEvents.resize(size_t(std::max(info.mostOutputEvents, 0)));
    }
    Long numChannels() const { return Long(buffers.size()); }

    ReWireDevice& device;
    ReWireDeviceInfo info;
    Long firstChannel = 0;
    // Set and cleared on the main thread; the real-time thread checks it before each call into the
    // device.
    std::atomic<bool> isOpen = false;
    ReWireBuses buses;
    // Also set on the real-time thread, when the device reports a change. The main thread then
    // reads the buses.
    std::atomic<bool> areBusesStale = true;
    MidiQueue midi;

    // Only used on the real-time thread.
    std::array<ReWireMidiEvent, MidiQueue::kNumSlots> inputEvents {};
    std::vector<ReWireDeviceEvent> outputEvents;
    std::vector<float*> buffers;
};

struct Mixer {
    int openCount = 0;
    Long sampleRate = 44100;
    Long mostFrames = 2048;
    Long numChannels = 0;
    std::vector<std::unique_ptr<ReWireDeviceRecord>> records;
    std::optional<MainThreadTimer> idleTimer;  // only exists while there are devices
    // Lets closeDevice() wait for the block in progress. It is declared before `driver`, which is
    // constructed from it.
    GracePeriod driving;
    Reader driver {driving};
};

Mixer& mixer()
{
    static auto& instance = *new Mixer;
    return instance;
}

ReWireDeviceRecord* recordOf(Long device)
{
    return device >= 0 && size_t(device) < mixer().records.size() ? mixer().records[size_t(device)].get() : nullptr;
}

std::optional<Long> deviceOfChannel(Long channel)
{
    // Channel ranges follow each other without gaps. If the devices have 2 and 4 channels, channel
    // 3 belongs to device 1, whose first channel is 2.
    for (Long device = 0; const auto* record = recordOf(device); ++device) {
        if (channel >= record->firstChannel && channel < record->firstChannel + record->numChannels())
            return device;
    }
    return std::nullopt;
}

const ReWireBusInfo* busOf(Long device, Long bus)
{
    const auto* record = recordOf(device);
    return record && bus <= kLastBus && record->buses.contains(bus) ? &record->buses.at(bus) : nullptr;
}

void UpdateReWireDeviceMIDIInfo(ReWireDeviceRecord& record)
{
    // The mark is removed before reading, so a change reported during the read sets it again and
    // is not lost. A closed device keeps its mark, because the exchange is then not reached.
    if (!record.isOpen || !record.areBusesStale.exchange(false))
        return;
    if (auto buses = record.device.buses())
        record.buses = std::move(*buses);
    else
        record.areBusesStale = true;
}

bool openDevice(ReWireDeviceRecord& record)
{
    if (!record.device.open()) {
        CMDPelionInterface::MDalert(kMsgReWireDeviceFails, record.info.name);
        return false;
    }
    // The device learns the format before isOpen lets the real-time thread drive it. isOpen also
    // has to be set before the buses are read, since closed devices are skipped there.
    record.device.setAudioInfo(mixer().sampleRate, mixer().mostFrames);
    record.isOpen = true;
    record.areBusesStale = true;
    UpdateReWireDeviceMIDIInfo(record);
    return true;
}

// Does nothing if the device objects; it then stays open and is still driven.
void closeDevice(ReWireDeviceRecord& record)
{
    if (!record.isOpen || !record.device.isCloseOK())
        return;
    // The order matters: new blocks skip the device from here on, the wait lets a running block
    // finish, and only then is the device closed. Otherwise close() could run during driveAudio().
    record.isOpen = false;
    mixer().driving.wait();
    record.device.close();
}

void ReWireIdleTimerProc()
{
    for (const auto& record : mixer().records)
        record->device.idle();
}

void ReWireMusicalContextCallback(Long position, Long frames, CMusicalContext* context)
{
    CMDPelionInterface::CalcReWireParams(position, frames, context, true);
}

void passOnToHost(const ReWireDeviceEvent& event, ReWireDeviceRecord& record)
{
    using enum ReWireDeviceEvent::Type;
    const auto& tell = CMDPelionInterface::ReWireMessageReceived;
    const auto [first, second, third] = event.values;
    switch (event.type) {
    case Reposition: return tell(kReWireReposition, first, 0);
    case Signature: return tell(kReWireSignature, first, second);
    case Tempo: return tell(kReWireTempo, first, 0);
    case Loop: tell(kReWireLoopRange, first, second); return tell(kReWireLoopOn, third, 0);
    case Play: return tell(kReWirePlay, 0, 0);
    case Stop: return tell(kReWireStop, 0, 0);
    case RevealEventTarget: return tell(kReWireRevealTarget, first, second);
    // This runs on the real-time thread, so it only leaves a mark; the names themselves are
    // replaced on the main thread.
    case EventTargetChanged: record.areBusesStale = true; return tell(kReWireTargetsChanged, 0, 0);
    }
}

}  // namespace

// ---- For the host

ReWireDevice* GetReWireDeviceHandle(Long device)
{
    auto* record = recordOf(device);
    return record && record->isOpen ? &record->device : nullptr;
}

const char* GetReWireDeviceName(Long device)
{
    const auto* record = recordOf(device);
    return record ? record->info.name.c_str() : nullptr;
}

const char* GetReWireMidiBusName(Long device, Long bus)
{
    const auto* found = busOf(device, bus);
    return found ? found->name.c_str() : nullptr;
}

const char* GetReWireMidiChaName(Long device, Long bus, Long channel)
{
    const auto* found = busOf(device, bus);
    return found && found->channelNames.contains(channel) ? found->channelNames.at(channel).c_str() : nullptr;
}

void ReWireUpdateMIDIInfos()
{
    for (const auto& record : mixer().records)
        UpdateReWireDeviceMIDIInfo(*record);
}

bool ReWireOpenPanel(Long device)
{
    auto* handle = GetReWireDeviceHandle(device);
    return handle && handle->launchPanel();
}

bool ReWireIsPanelRunning(Long device)
{
    auto* handle = GetReWireDeviceHandle(device);
    return handle && handle->isPanelLaunched();
}

void MDReWire2MIDIInput(const MidiRegion* event, uint8_t device, uint8_t bus)
{
    if (auto* record = recordOf(device))
        record->midi.add(*event, bus);
}

Long GetRewireMainChannels(uint8_t* channels)
{
    Long count = 0;
    for (const auto& record : mixer().records) {
        // Two bytes are written per device, so the caller's array needs room for that. First
        // channels 0 and 6 give 0, 1, 6, 7 and the result 4.
        channels[count++] = uint8_t(record->firstChannel);
        channels[count++] = uint8_t(record->firstChannel + 1);
    }
    return count;
}

// Counts one more open only if there is one already, so it never opens the mixer itself.
bool RetainReWire() { return mixer().openCount > 0 && ++mixer().openCount > 0; }

bool ReleaseReWire()
{
    // Has to be read before closing, which may bring the count to 0.
    const bool wasOpen = mixer().openCount > 0;
    CloseReWire();
    return wasOpen;
}

int ReWireCanQuit()
{
    const auto& records = mixer().records;
    if (records.empty())
        return 1;
    // All devices are asked before the first one is closed, so a refusal leaves none of them
    // closed.
    if (std::ranges::any_of(
            records, [](const auto& record) { return record->isOpen && !record->device.isCloseOK(); })) {
        CMDPelionInterface::MDalert(kMsgReWireDeviceOpen);
        return 0;
    }
    for (const auto& record : records)
        closeDevice(*record);
    if (!ReWireKit::shared().refusesToClose)
        return 1;
    CMDPelionInterface::MDalert(kMsgReWireDeviceOpen);
    // The records were kept, so the devices that open again have the same device and channel
    // numbers as before.
    for (const auto& record : records)
        openDevice(*record);
    return 0;
}

// ---- For the engine

Long OpenReWire(Long blockFrames)
{
    Mixer& self = mixer();
    const ReWireKit& kit = ReWireKit::shared();
    // A nested call gets the existing channel count, and its blockFrames is ignored. The count is
    // raised even if the opening fails below, so a call that returns 0 needs its CloseReWire()
    // too.
    if (++self.openCount > 1)
        return self.numChannels;
    if (MelodyneReWireDeviceIsOld()) {
        CMDPelionInterface::MDalert(kMsgReWireDeviceOld);
        return 0;
    }
    self.mostFrames = blockFrames;
    if (kit.openResult == ReWireKit::OpenResult::OpenElsewhere)
        CMDPelionInterface::MDalert(kMsgReWireMixerOpen);
    if (kit.openResult != ReWireKit::OpenResult::Opened)
        return 0;

    for (ReWireDevice* device : kit.devices) {
        auto record = std::make_unique<ReWireDeviceRecord>(*device);
        // Devices that fail to open or have no channels get no record. Device numbers are indices
        // of the records, so they can differ from the indices in kit.devices.
        if (!openDevice(*record))
            continue;
        if (record->numChannels() == 0) {
            closeDevice(*record);
            continue;
        }
        // Devices with 2 and 8 channels start at 0 and 2, and 10 is returned.
        record->firstChannel = self.numChannels;
        self.numChannels += record->numChannels();
        self.records.push_back(std::move(record));
    }
    CMDPelionInterface::SetCanQuitFunction(&ReWireCanQuit);
    if (!self.records.empty())
        self.idleTimer.emplace(kIdleInterval, &ReWireIdleTimerProc).start();
    return self.numChannels;
}

void CloseReWire()
{
    Mixer& self = mixer();
    // A surplus call is ignored, so the count cannot become negative.
    if (self.openCount == 0 || --self.openCount > 0)
        return;
    for (const auto& record : self.records)
        closeDevice(*record);
    self.records.clear();
    self.numChannels = 0;
    self.idleTimer.reset();
}

void ResetReWireMIDIQueues()
{
    for (const auto& record : mixer().records)
        record->midi.clear();
}

Long GetReWireDeviceOfChannel(Long channel) { return deviceOfChannel(channel).value_or(kNoDevice); }

const char* GetReWireChannelName(Long channel, bool* isStereo)
{
    // Without a device the number becomes -1, for which recordOf() returns null.
    const auto* record = recordOf(deviceOfChannel(channel).value_or(-1));
    const auto index = size_t(record ? channel - record->firstChannel : 0);
    // One bit describes two neighbouring channels. Channel 9 of a device that starts at 2 has
    // index 7 and uses bit 3.
    if (isStereo)
        *isStereo = record && record->info.stereoPairs[index / 2];
    return record ? record->info.channelNames[index].c_str() : "";
}

void DriveReWireDevices(Long position, Long frames, Long sampleRate, const std::function<float*(Long)>& bufferOf)
{
    using PlayState = ReWireDriveInput::PlayState;
    Mixer& self = mixer();
    // Held for the whole block; closeDevice() waits for its end.
    const Pass pass(self.driver);
    const auto words = CMusicalContext(position, frames, &ReWireMusicalContextCallback).words;
    const bool wantsSound = words[1] != 0;
    const bool isPlaying = frames > 0 && words[10] != 0;

    // The devices are only asked when a block is longer than before or the sample rate differs; a
    // shorter block keeps the old maximum. If one of them refuses, the stored values stay, so the
    // next such block asks again.
    if (const Long most = std::max(frames, self.mostFrames); most > self.mostFrames || sampleRate != self.sampleRate) {
        const auto agrees = [&](const auto& record) {
            return !record->isOpen || record->device.setAudioInfo(sampleRate, most);
        };
        if (std::ranges::all_of(self.records, agrees)) {
            self.sampleRate = sampleRate;
            self.mostFrames = most;
        }
    }

    for (const auto& record : self.records) {
        // Closed devices get their buffers too, because these have to be cleared below.
        for (Long channel = 0; float*& buffer : record->buffers)
            buffer = wantsSound ? bufferOf(record->firstChannel + channel++) : nullptr;
        ReWireDriveOutput output {{}, record->outputEvents, 0};
        if (record->isOpen) {
            // Events for a closed device are not taken and stay in its queue.
            const size_t numEvents = record->midi.take(position, frames, record->inputEvents);
            const ReWireDriveInput input {frames, std::span(record->inputEvents).first(numEvents), record->buffers,
                !isPlaying           ? PlayState::Stopped
                    : words[12] != 0 ? PlayState::ChaseAndPlay
                                     : PlayState::Playing,
                {words[5], words[1], words[2], words[3], words[4], words[8], words[9], words[11]}};
            record->device.driveAudio(input, output);
        }
        // Nothing is marked as delivered at first, so a closed device yields silence instead of
        // old buffer contents.
        for (size_t channel = 0; channel < record->buffers.size(); ++channel) {
            if (record->buffers[channel] && !output.delivered[channel])
                std::fill_n(record->buffers[channel], frames, 0.0F);
        }
        // The device sets numEvents itself, so it is limited to the events that fit into the
        // buffer.
        for (size_t event = 0; event < std::min(output.numEvents, record->outputEvents.size()); ++event)
            passOnToHost(record->outputEvents[event], *record);
    }
}

bool MelodyneReWireDeviceIsOld()
{
    constexpr int64_t kFirstGoodVersion = 3220;
    const auto path = applicationSupportFolder(Domain::Machine)
        / "Propellerhead Software/ReWire/MelodyneRewireDevice.plugin/Contents/Info.plist";
    std::error_code error;
    if (!std::filesystem::is_regular_file(path, error))
        return false;
    std::ifstream file(path, std::ios::binary);
    const std::vector<uint8_t> contents(std::istreambuf_iterator<char>(file), {});
    const auto description = plist::read(contents);
    const std::string* text = description["CFBundleVersion"].text();
    int64_t version = 0;
    for (const char character : text ? *text : std::string()) {
        if (character >= '0' && character <= '9')
            version = std::min(10 * version + (character - '0'), kFirstGoodVersion);
    }
    // 0 means that the version is missing or has no digits; this does not count as old.
    return version > 0 && version < kFirstGoodVersion;
}
