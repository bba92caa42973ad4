/*
 * Runs several instances of one plug-in as a single multichannel plug-in, with one instance for a
 * channel or for a stereo pair whose channels share a group. A control change in one instance is
 * copied to the others of its group, and outer control numbers combine the group with the inner
 * number. Load must come first: it prepares the instances and computes the stride that split
 * divides by. Published arrays of instances are not modified; publish swaps in a new array and
 * waits for other threads to leave the old one.
 */
#include "kxaudioengine/Engine/PlugIns/MDMultiMonoPlug.h"

#include <cstring>
#include <utility>

#include "frameworks/KxDSP/CHost.h"
#include "frameworks/KxDSP/KxDSPEditor.h"
#include "kxaudioengine/Engine/Host/CMDNodeInterface.h"
#include "kxaudioengine/Engine/Host/HostText.h"
#include "kxaudioengine/Engine/Host/PlugInSettings.h"
#include "kxaudioengine/Engine/MD.h"
#include "kxaudioengine/Engine/Playing/MDDelayLine.h"
#include "platform/base/Bytes.h"
#include "platform/base/Clock.h"

namespace {

constexpr int kNumGroups = MDMultiMonoPlug::kNumGroups;
constexpr int kNumLinkedGroups = 3;
constexpr int kFirstSingleGroup = 6;

// Groups below 3 link channels. From 6 on, a group belongs to the single slot group - 6, and the
// numbers 3 to 5 are invalid.
bool isGroup(Long group)
{
    return (group >= 0 && group < kNumLinkedGroups) || (group >= kFirstSingleGroup && group < kNumGroups);
}
bool isSlot(Long slot) { return slot >= 0 && slot < kNumChannelSlots; }
// The low-frequency channel starts in its own group, so changes to group 0 do not reach it.
int initialGroup(int slot) { return slot == kChannelLowFrequency ? kFirstSingleGroup + slot : 0; }

// Returns the first slot of the pair to which a slot belongs; nullopt for centre channels.
std::optional<int> pairOf(int slot)
{
    // Clearing the lowest bit gives the even slot of a pair: slots 0 and 1 both give 0.
    if (slot <= kChannelRightSurround)
        return slot & ~1;
    return slot >= kChannelLeftCentre ? std::optional<int>(kChannelLeftCentre) : std::nullopt;
}

std::optional<Long> configurationFor(MDPlug& plug, TAudioBusFormat format)
{
    // Input and output must both have the format. A plug-in that only turns mono into stereo
    // therefore does not count as stereo capable.
    for (Long configuration = 0; configuration < plug.PlugInfo(kInfoNumConfigurations); ++configuration) {
        if (plug.GetBusFormat(configuration, 1, 0) == format && plug.GetBusFormat(configuration, 0, 0) == format)
            return configuration;
    }
    return std::nullopt;
}

std::vector<uint8_t> settingsOf(MDPlug* plug) { return plug ? settingsOf(*plug) : std::vector<uint8_t>(); }

// Plug-ins may read as many bytes as their own settings have before they check the size.
Long applySettings(MDPlug& plug, std::span<const uint8_t> settings, Long mode = 0)
{
    // Having no settings is not an error: the plug-in stays as it is.
    if (settings.empty())
        return 0;
    // The copy is padded with zeros, but the plug-in is told the original size. For 40 stored
    // bytes and a plug-in whose own settings have 64, the buffer holds 64 and the size passed is
    // 40.
    std::vector whole(settings.begin(), settings.end());
    whole.resize(std::max(whole.size(), size_t(std::max(plug.GetSettings(nullptr), 0))));
    return plug.SetSettings(whole.data(), Long(settings.size()), mode);
}

// ---- The stored form

constexpr uint32_t kSignature = bytes::fourCC("MUMO");
constexpr uint32_t kSwappedSignature = bytes::fourCC("OMUM");
constexpr uint16_t kVersion = 1;
enum HeaderField : size_t {
    kAtTotalSize = 0,
    kAtVersion = 4,
    kAtByteOrder = 6,
    kAtControlCount = 8,
    kAtMaker = 12,
    kAtSignature = 16,
    kAtType = 20,
    kAtHeaderSize = 24,
    kAtGroups = 28,
    kAtBypasses = 44,
    kAtOffsets = 60,
    kHeaderSize = 220
};

// The spans point into the caller's data, which must outlive this object.
struct StoredChannels {
    uint32_t maker = 0;
    uint32_t type = 0;
    std::array<int, kNumChannelSlots> groups {};
    std::span<const uint8_t> bypassed;
    std::array<std::span<const uint8_t>, kNumGroups> blocks;
};

bool hasSignature(std::span<const uint8_t> data)
{
    // The signature occupies bytes 16 to 19, so kAtType, its end, is all the data needed here.
    // Both byte orders are accepted.
    const auto signature = data.size() >= kAtType ? bytes::loadBig<uint32_t>(&data[kAtSignature]) : 0;
    return signature == kSignature || signature == kSwappedSignature;
}

template <typename Number>
Number headerField(const uint8_t* header, size_t at)
{
    // A single byte marks little-endian numbers, so it can be read before the byte order is known.
    return header[kAtByteOrder] ? bytes::loadLittle<Number>(header + at) : bytes::loadBig<Number>(header + at);
}

// Returns nullopt if anything that the header describes lies outside of the data.
std::optional<StoredChannels> readChannels(std::span<const uint8_t> data)
{
    if (data.size() < kHeaderSize || !hasSignature(data))
        return std::nullopt;
    const auto word = [&](size_t at) { return headerField<uint32_t>(data.data(), at); };
    // The data may be longer than the total size in the header, in which case the excess is
    // ignored, but it may not be shorter.
    if (headerField<uint16_t>(data.data(), kAtVersion) != kVersion || word(kAtHeaderSize) != kHeaderSize
        || word(kAtTotalSize) < kHeaderSize || word(kAtTotalSize) > data.size())
        return std::nullopt;

    StoredChannels stored {word(kAtMaker), word(kAtType), {}, data.subspan(kAtBypasses, kNumChannelSlots), {}};
    // An invalid group becomes 0, so that the groups can index the blocks without another check.
    for (size_t slot = 0; slot < stored.groups.size(); ++slot)
        stored.groups[slot] = isGroup(data[kAtGroups + slot]) ? data[kAtGroups + slot] : 0;
    const auto body = data.subspan(kHeaderSize, word(kAtTotalSize) - kHeaderSize);
    const auto offsetOf = [&](size_t group) { return size_t(word(kAtOffsets + 4 * group)); };
    for (size_t group = 0; group < kNumGroups; ++group) {
        const size_t begin = offsetOf(group);
        size_t end = body.size();
        if (begin > end)
            return std::nullopt;
        // Block sizes are not stored: a block ends at the next larger offset or at the end of the
        // body. Offsets 0, 100 and 250 in a body of 400 bytes give blocks of 100, 150 and 150
        // bytes. Groups with equal offsets share a block.
        for (size_t other = 0; other < kNumGroups; ++other)
            end = offsetOf(other) > begin ? std::min(end, offsetOf(other)) : end;
        stored.blocks[group] = body.subspan(begin, end - begin);
    }
    return stored;
}

// For callers that pass no size: returns the first group's settings within a wrapper's settings, which must be valid.
const void* firstGroupIn(const void* settings)
{
    // The settings must have at least 20 bytes, as the signature is tested without knowing the
    // size. Only if it matches is the size taken from the header.
    const auto* header = static_cast<const uint8_t*>(settings);
    MultiMonoSettingInfo info;
    if (hasSignature({header, kAtType}))
        MultiMonoSettingGetInfo(&info, settings, headerField<Long>(header, kAtTotalSize));
    return header + info.offset;
}

// Set while this thread forwards a change to the other instances of a group, as these may report it again.
thread_local const MDMultiMonoPlug* s_mirroring = nullptr;

}  // namespace

bool MultiMonoSettingGetInfo(MultiMonoSettingInfo* info, const void* settings, Long size)
{
    const auto* data = static_cast<const uint8_t*>(settings);
    // Data in any other form is described as one block from offset 0 to its end. GetUsedFiles
    // relies on this and ignores the return value, so it can also take the plain settings of one
    // instance.
    const auto stored = readChannels({data, size_t(std::max(size, 0))});
    *info = {0, size};
    if (stored)
        *info = {Long(stored->blocks[0].data() - data), Long(stored->blocks[0].size())};
    return stored.has_value();
}

// ---- Instances

// Keeps the instances alive for threads other than the host thread. Never blocks.
class MDMultiMonoPlug::Use {
public:
    explicit Use(const MDMultiMonoPlug& plug) : m_numUses(plug.m_numUses)
    {
        // The count must rise before the pointer is read. publish swaps the pointer first and then
        // waits for the count, so a thread either is waited for or already sees the new array.
        ++m_numUses;
        m_instances = plug.m_instances;
    }
    ~Use() { --m_numUses; }
    Use(const Use&) = delete;
    Use& operator=(const Use&) = delete;

    const Instances& operator*() const { return *m_instances; }
    // Slot 0 is filled in each published array: make refuses a missing first instance, and
    // pairAnew publishes only if its new instances could be set up.
    MDPlug& first() const { return *(*m_instances)[0]; }

private:
    std::atomic<int>& m_numUses;
    const Instances* m_instances = nullptr;
};

// Represents the editor of an instance, which may be replaced while the window is open.
class MDMultiMonoPlug::Editor : public KxDSPEditor {
public:
    // Without a view, the editor answers with neutral values. This covers the time in pairAnew
    // between closing the old instance's editor and opening the new one.
    int32_t limit(int32_t control) override { return view ? view->limit(control) : 0; }
    int32_t position(int32_t control) override { return view ? view->position(control) : 0; }
    int32_t defaultPosition(int32_t control) override { return view ? view->defaultPosition(control) : 0; }
    std::string text(int32_t control, int32_t position) override { return view ? view->text(control, position) : ""; }
    std::optional<int32_t> positionOfText(int32_t control, const std::string& text) override
    {
        return view ? view->positionOfText(control, text) : std::nullopt;
    }
    void move(int32_t control, int32_t position) override
    {
        if (view)
            view->move(control, position);
    }
    uint32_t revision() const override { return view ? view->revision() : 0; }

    Long kind = 0;
    int group = 0;
    MDPlug* node = nullptr;
    KxDSPEditor* view = nullptr;
};

std::shared_ptr<MDMultiMonoPlug> MDMultiMonoPlug::make(MakeInstance makeInstance)
{
    // The constructor already queries this instance, so it has to exist before the wrapper. If
    // none can be made, the caller receives a null pointer.
    auto first = makeInstance();
    return std::shared_ptr<MDMultiMonoPlug>(
        first ? new MDMultiMonoPlug(std::move(makeInstance), std::move(first)) : nullptr);
}

// The first instance is queried and then moved into the array. Members are initialized in the
// order of their declaration, so m_isStereoCapable must be declared before m_instances.
MDMultiMonoPlug::MDMultiMonoPlug(MakeInstance makeInstance, std::shared_ptr<MDPlug> first)
    : m_makeInstance(std::move(makeInstance)),
      m_isStereoCapable(configurationFor(*first, kBusStereo).has_value()),
      m_instances(new Instances {std::move(first)})
{
    for (int slot = 0; Channel & channel : m_channels) {
        channel.owner = this;
        channel.group = initialGroup(slot++);
    }
}

MDMultiMonoPlug::~MDMultiMonoPlug()
{
    // The editor refers to an instance by a plain pointer and must therefore close while the
    // instances still exist.
    closeInstanceEditor();
    UnLoad();
    delete m_instances.load();
}

std::vector<MDPlug*> MDMultiMonoPlug::allInstances() const
{
    std::vector<MDPlug*> all;
    for (const auto& instance : *m_instances.load()) {
        if (instance)
            all.push_back(instance.get());
    }
    return all;
}

MDPlug* MDMultiMonoPlug::firstOfGroup(const Instances& instances, int group) const
{
    // The lowest slot with an instance represents the group. The second channel of a stereo pair
    // has no instance of its own and is passed over.
    for (size_t slot = 0; slot < instances.size(); ++slot) {
        if (instances[slot] && m_channels[slot].group == group)
            return instances[slot].get();
    }
    return nullptr;
}

// Creates the instance if necessary, and prepares it for the slot.
Long MDMultiMonoPlug::setUp(std::shared_ptr<MDPlug>& instance, int slot, TAudioBusFormat format)
{
    if (!instance)
        instance = m_makeInstance();
    const auto configuration = instance ? configurationFor(*instance, format) : std::nullopt;
    if (!configuration)
        return kParamErr;
    instance->SetIO(0, 0, *configuration);
    if (const Long error = instance->Load(m_load.blockSize, m_load.sampleRate, m_load.largestBlock))
        return error;
    // Each slot of the twin is told its partner: with a stereo instance in slot 0, slot 0 gets 1
    // and slot 1 gets 0. With mono instances, a slot gets its own number.
    if (const bool isStereo = format == kBusStereo; nodeTwin) {
        nodeTwin->SetNodeChannel(slot, isStereo ? slot + 1 : slot);
        nodeTwin->SetNodeChannel(slot + 1, isStereo ? slot : slot + 1);
    }
    // Keeps the latency of a bypassed channel.
    if (const Long latency = instance->PlugInfo(kInfoLatency); latency > 0) {
        // The delay has the length of the instance's latency, which is queried only after Load. If
        // the latency changes later, this delay does not follow by itself.
        instance->bypassDelay = std::make_shared<MDDelayLine>(format);
        if (const Long error = instance->bypassDelay->SetDelay(latency, true))
            return error;
    }
    // The callback receives the channel, which leads back to both the wrapper and the slot. The
    // elements of m_channels must therefore stay at their addresses.
    instance->SetAutomationCallBack(&instanceDidChange, &m_channels[size_t(slot)]);
    return 0;
}

// Returns when no thread uses the removed instances any more, and then destroys them.
void MDMultiMonoPlug::publish(Instances instances)
{
    // The instances get their stream before other threads can reach them.
    for (const auto& instance : instances) {
        if (instance)
            instance->setStream(stream);
    }
    const std::unique_ptr<const Instances> old(m_instances.exchange(new Instances(instances)));
    // The calling thread must not hold a Use here, or the count would never reach 0 and this loop
    // would not end.
    while (m_numUses > 0)
        sleepMicroseconds(100);
    for (const auto& instance : *old) {
        // Instances that were carried over into the new array are still in use and must stay
        // loaded.
        if (instance && std::ranges::count(instances, instance) == 0)
            instance->UnLoad();
    }
}

Long MDMultiMonoPlug::Load(Long blockSize, Long sampleRate, Long largestBlock)
{
    if (nodeTwin) {
        for (int slot = 0; slot < kNumChannelSlots; ++slot)
            nodeTwin->SetChannelGroup(TChannelID(slot), GetChannelGroup(TChannelID(slot)));
        nodeTwin->Load(blockSize, sampleRate, largestBlock);
    }
    // setUp reads these values, both below and when pairAnew creates instances later.
    m_load = {blockSize, sampleRate, largestBlock};

    // The work is done on a copy of the array, so an error returns without publishing a
    // half-filled one.
    Instances instances = *m_instances.load();
    for (int slot = 0; slot < kNumChannelSlots; ++slot) {
        const auto pair = pairOf(slot);
        const bool isPaired = m_isStereoCapable && pair
            && m_channels[size_t(*pair)].group.get() == m_channels[size_t(*pair + 1)].group.get();
        // A stereo instance lives in the pair's first slot and serves both channels, so the second
        // slot is skipped.
        if (!hasSlot(inputBusFormat[0], slot) || (isPaired && slot != *pair))
            continue;
        if (const Long error = setUp(instances[size_t(slot)], slot, isPaired ? kBusStereo : kBusMono))
            return error;
    }
    publish(std::move(instances));

    const Long count = first().PlugInfo(kInfoControlCount);
    // The stride exceeds the control count by at least half of it, or by 200 for large counts, and
    // is a multiple of 100. A count of 37 gives 37 + 18 = 55 and thus 100; a count of 250 gives
    // 375 and thus 400.
    const int64_t stride = ((int64_t(count) + std::min(count / 2, 200)) / 100 + 1) * 100;
    if ((kNumGroups - 1) * stride + count > INT16_MAX)
        return kParamErr;  // control numbers have 16 bits
    m_innerControlCount = count;
    m_stride = Long(stride);
    return 0;
}

// ---- Groups

// Gives the slot's pair one stereo instance or two mono instances, depending on its groups.
void MDMultiMonoPlug::pairAnew(int slot)
{
    const auto pair = pairOf(slot);
    if (!pair)
        return;
    Instances instances = *m_instances.load();
    auto& left = instances[size_t(*pair)];
    auto& right = instances[size_t(*pair + 1)];
    const bool isPaired =
        m_isStereoCapable && m_channels[size_t(*pair)].group.get() == m_channels[size_t(*pair + 1)].group.get();
    // Nothing happens before the pair has been set up, or if it already has the right form: a
    // stereo pair has no second instance, and a split pair has one.
    if (!left || isPaired == !right)
        return;

    const bool hasEditor = m_editor && (m_editor->node == left.get() || (right && m_editor->node == right.get()));
    const auto settings = settingsOf(left.get());
    // This clears only the local copy. The published array keeps the old instances playing, and
    // they also stay in use if setting up the new ones fails.
    left = right = nullptr;
    if (setUp(left, *pair, isPaired ? kBusStereo : kBusMono) != 0
        || (!isPaired && setUp(right, *pair + 1, kBusMono) != 0))
        return;
    // Both halves of a split pair start with the settings of the former stereo instance; a joined
    // pair takes those of its first channel.
    for (MDPlug* instance : {left.get(), right.get()}) {
        if (instance)
            applySettings(*instance, settings);
    }
    // publish releases the old instances, so an editor that belongs to one of them has to close
    // first.
    if (hasEditor)
        closeInstanceEditor();
    publish(std::move(instances));
    if (hasEditor) {
        m_editor->group = m_channels[size_t(*pair)].group;
        openEditor();
    }
}

void MDMultiMonoPlug::SetChannelGroup(TChannelID channel, TGroupID group)
{
    if (!isSlot(channel) || !isGroup(group))
        return;
    if (m_channels[size_t(channel)].group != group) {
        // The settings are read before the channel joins the group, or else the channel itself
        // could be taken for the group's first member. If the group has no instance yet, they are
        // empty and the channel keeps its own.
        const auto settings = settingsOf(firstOfGroup(*m_instances.load(), group));
        m_channels[size_t(channel)].group = group;
        // Regroup the pair first, or else the channel's partner would get the settings, too.
        pairAnew(channel);
        if (const auto& instance = (*m_instances.load())[size_t(channel)])
            applySettings(*instance, settings);
    }
    if (nodeTwin)
        nodeTwin->SetChannelGroup(channel, group);
}

TGroupID MDMultiMonoPlug::GetChannelGroup(TChannelID channel)
{
    return TGroupID(isSlot(channel) ? m_channels[size_t(channel)].group.get() : 0);
}

void MDMultiMonoPlug::SetChannelBypass(TChannelID channel, int bypassed)
{
    // The exchange returns the previous state, so the twin hears only of real changes.
    if (isSlot(channel) && m_channels[size_t(channel)].isBypassed.exchange(bypassed) != bool(bypassed) && nodeTwin)
        nodeTwin->SetChannelBypass(channel, bypassed);
}

Long MDMultiMonoPlug::GetChannelBypass(TChannelID channel)
{
    return isSlot(channel) && m_channels[size_t(channel)].isBypassed;
}

// ---- Facts

Long MDMultiMonoPlug::PlugInfo(short selector)
{
    switch (selector) {
    // The last group adds only its actual controls and not a full stride. With a stride of 100 and
    // 37 inner controls, its numbers end 36 above its base.
    case kInfoControlCount: return (kNumGroups - 1) * m_stride + m_innerControlCount;
    case 526: return 0;
    case 527:
    case 544: return 1;
    // Configuration 0 stands for kBusQuad, and GetBusFormat adds the same offset when it turns a
    // configuration into a format.
    case kInfoNumConfigurations: return kNumBusFormats - kBusQuad;
    case kInfoStride: return m_stride;
    default: return Use(*this).first().PlugInfo(selector);
    }
}

Long MDMultiMonoPlug::GetNumBuses(Long, Long ofInput) { return ofInput ? first().GetNumBuses(0, ofInput) : 1; }

Long MDMultiMonoPlug::GetBusFormat(Long configuration, Long ofInput, Long bus)
{
    return ofInput && bus > 0 ? Long(kBusStereo) : configuration + kBusQuad;
}

// ---- Controls

// Returns nullopt if the number is not a control of a group in use.
auto MDMultiMonoPlug::split(const Instances& instances, short control) const -> std::optional<GroupControl>
{
    // With a stride of 100, control 203 is inner control 3 of group 2. Inner control 0 is
    // rejected, so callers have to handle the wrapper's own control 0 themselves.
    const GroupControl which {control / m_stride, short(control % m_stride)};
    const bool isValid = which.control > 0 && which.control < m_innerControlCount && isGroup(which.group)
        && firstOfGroup(instances, which.group);
    return isValid ? std::optional(which) : std::nullopt;
}

Long MDMultiMonoPlug::GetControlName(short control, short size, char* name)
{
    // There is no Use here, so this must run on the host thread, like the other methods that read
    // m_instances directly.
    const auto which = split(*m_instances.load(), control);
    // Clearing the text first gives unused control numbers an empty name and a result of 0 instead
    // of an error.
    copyText("", size, name);
    return which ? first().GetControlName(which->control, size, name) : 0;
}

Long MDMultiMonoPlug::GetControlUnit(short control, short size, char* unit)
{
    const auto which = split(*m_instances.load(), control);
    copyText("", size, unit);
    return which ? first().GetControlUnit(which->control, size, unit) : 0;
}

Long MDMultiMonoPlug::GetControlValueString(short control, Long value, short size, char* text)
{
    // The Use keeps the instance alive during the call, so this may also run outside of the host
    // thread.
    const Use instances(*this);
    const auto which = split(*instances, control);
    copyText("", size, text);
    return which ? instances.first().GetControlValueString(which->control, value, size, text) : 0;
}

Long MDMultiMonoPlug::GetControlFlags(short control)
{
    const auto which = split(*m_instances.load(), control);
    return which ? first().GetControlFlags(which->control) : 0;
}

Long MDMultiMonoPlug::GetControlValueLimit(short control)
{
    const auto which = split(*m_instances.load(), control);
    return which ? first().GetControlValueLimit(which->control) : 0;
}

Long MDMultiMonoPlug::GetControlPath(short control, short size, char* path)
{
    const Instances& instances = *m_instances.load();
    std::string text;
    if (const auto which = split(instances, control)) {
        int numGroups = 0;
        for (int group = 0; group < kNumGroups; ++group)
            numGroups += firstOfGroup(instances, group) != nullptr;
        // The group appears in the path only if several are in use. Group 1 then reads "Group B",
        // and group 6 gets the label of slot 0.
        if (numGroups > 1) {
            text = which->group < kNumLinkedGroups ? std::string("Group ") + char('A' + which->group)
                                                   : GetChannelLabel(which->group - kFirstSingleGroup);
        }
        text += text.empty() ? "" : ":";
        text += textWrittenBy([&](short room, char* own) { first().GetControlPath(which->control, room, own); });
    }
    copyText(text, size, path);
    return 0;
}

Long MDMultiMonoPlug::GetControlValue(short control)
{
    const Use instances(*this);
    const auto which = split(*instances, control);
    MDPlug* instance = which ? firstOfGroup(*instances, which->group) : nullptr;
    // Control 0 and unused numbers have no instance and are answered by the base class.
    return instance ? instance->GetControlValue(which->control) : MDPlug::GetControlValue(control);
}

Long MDMultiMonoPlug::setInGroup(const Instances& instances, GroupControl which, Long value)
{
    Long result = 0;
    for (size_t slot = 0; slot < instances.size() && result == 0; ++slot) {
        MDPlug* instance = instances[slot].get();
        // Instances that already have the value are skipped, among them the one whose own change
        // is being copied. The loop stops at the first error, so later members may keep their old
        // value.
        if (instance && m_channels[slot].group == which.group && instance->GetControlValue(which.control) != value)
            result = instance->SetControlValue(which.control, value);
    }
    if (nodeTwin)
        CMDNodeInterface::CMDNodeAUSetGroupedControlValue(nodeTwin, TGroupID(which.group), which.control, value);
    return result;
}

Long MDMultiMonoPlug::SetControlValue(short control, Long value)
{
    if (control == 0)
        return MDPlug::SetControlValue(control, value);
    const Use instances(*this);
    const auto which = split(*instances, control);
    return which ? setInGroup(*instances, *which, value) : 0;
}

void MDMultiMonoPlug::SetAutomationCallBack(AutomationCallback callback, void* refCon)
{
    // Only the wrapper reports to this listener. The instances report to instanceDidChange, which
    // translates their control numbers.
    m_listener = {callback, refCon};
}

void MDMultiMonoPlug::instanceDidChange(void* context, Long control, TAutoCallbackHint hint)
{
    const auto& channel = *static_cast<const Channel*>(context);
    MDMultiMonoPlug& self = *channel.owner;
    // Setting the other members of the group can call this method again on the same thread. Those
    // reports end here, or else one change would be reported once for each member.
    if (s_mirroring == &self)
        return;
    // The previous value is restored at the end, so nested calls for different wrappers do not
    // disturb each other.
    const auto* outer = std::exchange(s_mirroring, &self);
    const int group = channel.group;
    if (hint >= 0 && hint <= Long(AutomationHint::PlugInMoved) && control > 0) {
        const Use instances(self);
        // The distance from the start of m_channels is the slot that reported. Its instance may be
        // missing if the pair has been regrouped meanwhile.
        if (const auto& instance = (*instances)[size_t(&channel - self.m_channels.data())])
            self.setInGroup(*instances, {group, short(control)}, instance->GetControlValue(short(control)));
    }
    // Inner control 3 of group 2 becomes 203 with a stride of 100. Negative numbers are no
    // controls of a group and pass unchanged.
    self.m_listener.report(control < 0 ? control : group * self.m_stride + control, hint);
    s_mirroring = outer;
}

// ---- Settings

Long MDMultiMonoPlug::SetProgram(Long program)
{
    for (MDPlug* instance : allInstances()) {
        // An error ends the loop, and instances before it keep the new program.
        if (const Long error = instance->SetProgram(program))
            return error;
    }
    return 0;
}

std::vector<uint8_t> MDMultiMonoPlug::writeSettings()
{
    ByteWriter writer;
    // The header starts as zeros and is filled in as the values become known. The byte order mark
    // stays 0, which headerField reads as big-endian.
    writer.writeZeros(kHeaderSize);
    writer.overwrite<uint16_t>(kAtVersion, kVersion);
    writer.overwrite<Long>(kAtControlCount, PlugInfo(kInfoControlCount));
    writer.overwrite<Long>(kAtMaker, first().PlugInfo(kInfoMakerCode));
    writer.overwrite<uint32_t>(kAtSignature, kSignature);
    writer.overwrite<Long>(kAtType, first().PlugInfo(kInfoTypeCode));
    writer.overwrite<uint32_t>(kAtHeaderSize, kHeaderSize);
    for (size_t slot = 0; slot < m_channels.size(); ++slot) {
        writer.overwrite<uint8_t>(kAtGroups + slot, uint8_t(m_channels[slot].group.get()));
        writer.overwrite<uint8_t>(kAtBypasses + slot, m_channels[slot].isBypassed);
    }
    for (int group = 0; group < kNumGroups; ++group) {
        const auto block = settingsOf(firstOfGroup(*m_instances.load(), group));
        // A group without settings keeps offset 0. When the data is read, it therefore shares the
        // block that starts the body.
        if (!block.empty())
            writer.overwrite<uint32_t>(kAtOffsets + 4 * size_t(group), uint32_t(writer.size() - kHeaderSize));
        writer.writeBytes(block);
    }
    // The total size is known only after the last block has been written.
    writer.overwrite<uint32_t>(kAtTotalSize, uint32_t(writer.size()));
    return writer.data();
}

Long MDMultiMonoPlug::GetSettings(void* settings)
{
    // The second call must return exactly the measured bytes, even if an instance has changed meanwhile.
    if (!settings || m_measuredSettings.empty())
        m_measuredSettings = writeSettings();
    const auto size = Long(m_measuredSettings.size());
    // Handing out the measured bytes also empties them, so the next call collects the settings
    // anew.
    if (settings)
        std::ranges::copy(std::exchange(m_measuredSettings, {}), static_cast<uint8_t*>(settings));
    return size;
}

void MDMultiMonoPlug::setChannels(std::span<const int> groups, std::span<const uint8_t> bypassed)
{
    for (int slot = 0; slot < kNumChannelSlots; ++slot) {
        // For these two hints, the listener receives the slot in place of a control number, and it
        // is told even if nothing has changed.
        SetChannelGroup(TChannelID(slot), TGroupID(groups[size_t(slot)]));
        m_listener.report(slot, AutomationHint::ChannelGroupChanged);
        SetChannelBypass(TChannelID(slot), bypassed[size_t(slot)] != 0);
        m_listener.report(slot, AutomationHint::ChannelBypassChanged);
    }
}

Long MDMultiMonoPlug::SetSettings(const void* settings, Long size, Long mode)
{
    const std::span data(static_cast<const uint8_t*>(settings), size_t(std::max(size, 0)));
    constexpr std::array<uint8_t, kNumChannelSlots> kNoneBypassed {};
    StoredChannels stored;
    if (hasSignature(data)) {
        const auto read = readChannels(data);
        // Maker and type are compared with those of the wrapped plug-in before any channel
        // changes, so foreign settings leave the state as it was.
        if (!read || Long(read->maker) != PlugInfo(kInfoMakerCode) || Long(read->type) != PlugInfo(kInfoTypeCode))
            return kParamErr;
        stored = *read;
    } else {
        // Data without the signature counts as the settings of a single instance: the channels
        // return to their initial groups, and each instance receives the same data.
        for (int slot = 0; slot < kNumChannelSlots; ++slot)
            stored.groups[size_t(slot)] = initialGroup(slot);
        stored.bypassed = kNoneBypassed;
        stored.blocks.fill(data);
    }

    // The groups come first because regrouping can replace instances, and new ones would miss
    // settings that were applied earlier.
    setChannels(stored.groups, stored.bypassed);
    Long result = 0;
    for (size_t slot = 0; const auto& instance : *m_instances.load()) {
        // The slot advances for empty entries too, which keeps the groups aligned with the
        // instances.
        const auto block = stored.blocks[size_t(stored.groups[slot++])];
        const Long error = instance ? applySettings(*instance, block, mode) : 0;
        // The first error is returned, but the remaining instances still receive their settings.
        result = result != 0 ? result : error;
    }
    if (nodeTwin && hasSignature(data))
        nodeTwin->SetSettings(settings, size, mode);
    return result;
}

Long MDMultiMonoPlug::SettingsCompatible(const void* settings)
{
    return first().SettingsCompatible(firstGroupIn(settings));
}

Long MDMultiMonoPlug::GetUsedFiles(const void* settings, Long size, std::vector<CFileRef>& files)
{
    MultiMonoSettingInfo info;
    MultiMonoSettingGetInfo(&info, settings, size);
    return first().GetUsedFiles(static_cast<const uint8_t*>(settings) + info.offset, info.size, files);
}

// ---- Displays

void MDMultiMonoPlug::openEditor()
{
    // If the group has no instance, the node and the view stay null, and MakeEditorNSView returns
    // null.
    m_editor->node = firstOfGroup(*m_instances.load(), m_editor->group);
    if (!m_editor->node)
        return;
    if (MD* engine = GetMD())
        CMDNodeInterface::SetGUIOpen(engine->parts().nodeMaster, this, 1);
    m_editor->view =
        static_cast<KxDSPEditor*>(m_editor->node->MakeEditorNSView(m_editor->kind, TGroupID(m_editor->group)));
}

void MDMultiMonoPlug::closeInstanceEditor()
{
    if (!m_editor || !m_editor->node)
        return;
    if (MD* engine = GetMD())
        CMDNodeInterface::SetGUIOpen(engine->parts().nodeMaster, this, 0);
    m_editor->view = nullptr;
    // The node is cleared before its editor closes, so a nested call of this method returns at
    // once.
    std::exchange(m_editor->node, nullptr)->CloseEditor();
}

void* MDMultiMonoPlug::MakeEditorNSView(Long kind, TGroupID group)
{
    CloseEditor();
    m_editor = std::make_unique<Editor>();
    m_editor->kind = kind;
    m_editor->group = group;
    openEditor();
    // The caller gets the wrapper's editor and not the instance's, so the pointer stays valid when
    // pairAnew replaces the instance. The cast fixes the type behind the void pointer, as
    // openEditor casts such pointers back to KxDSPEditor.
    return m_editor->view ? static_cast<KxDSPEditor*>(m_editor.get()) : nullptr;
}

void MDMultiMonoPlug::CloseEditor()
{
    closeInstanceEditor();
    m_editor = nullptr;
}

Long MDMultiMonoPlug::BlitMiniGraphic(Long left, Long top, Long width, Long height, void* target)
{
    return first().BlitMiniGraphic(left, top, width, height, target);
}

Long MDMultiMonoPlug::GetXYPath(Long kind, Long& count, float** x, float** y)
{
    return first().GetXYPath(kind, count, x, y);
}

// ---- Playing

void MDMultiMonoPlug::Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position,
    Long frames, Long latencyAhead, const float* centOffsets, eProcessLevel level)
{
    if (!inputs || !outputs)
        return;
    const Use instances(*this);
    for (size_t slot = 0; slot < kNumChannelSlots; ++slot) {
        MDPlug* instance = (*instances)[slot].get();
        if (!instance)
            continue;
        // The instance's own format decides how many neighbouring slots it handles: one for mono,
        // two for a stereo pair.
        const TAudioBusFormat format = instance->inputBusFormat[0];
        const std::span in(inputs->buses[0].channels + slot, size_t(channelCount(format)));
        const std::span out(outputs->buses[0].channels + slot, in.size());
        // If one of its buffers is missing, the instance is skipped and its outputs are not
        // written.
        if (std::ranges::count(in, nullptr) > 0 || std::ranges::count(out, nullptr) > 0)
            continue;

        // The delay always runs, so that a bypass starts without a gap. The instance overwrites its output.
        if (instance->bypassDelay)
            instance->bypassDelay->process(in.data(), out.data(), frames);
        // This tells whether the signal to be heard is still in the input buffer. With a delay it
        // is already in the output; without one, a bypassed channel has to be copied.
        bool soundsInInput = !instance->bypassDelay;
        if (!m_channels[slot].isBypassed && !instance->isHeld) {
            // Each instance gets its own view of the buses: bus 0 is narrowed to its slots, while
            // bus 1 keeps the shared side chain buffers and takes the instance's format.
            MDPlugInputBusList ownInputs = *inputs;
            ownInputs.numBuses = inputs->numBuses > 1 || numInputBuses > 1 ? 2 : 1;
            ownInputs.buses[0] = {format, in.data()};
            ownInputs.buses[1].format = format;
            MDPlugOutputBusList ownOutputs {1, {}};
            ownOutputs.buses[0] = {instance->outputBusFormat[0], out.data()};
            instance->Process(&ownInputs, &ownOutputs, position, frames, latencyAhead, centOffsets, level);
            // An instance that works in place leaves its result in the input, so the loop below
            // moves it to the output.
            soundsInInput = instance->inPlace;
        }
        // memmove permits the input and output to be the same buffer.
        for (size_t side = 0; soundsInInput && side < in.size(); ++side)
            std::memmove(out[side], in[side], size_t(frames) * sizeof(float));
    }
}

Long MDMultiMonoPlug::Prime()
{
    const Use instances(*this);
    Long result = 0;
    for (const auto& instance : *instances) {
        // All instances are primed even after a failure, and the first error is returned.
        const Long error = instance ? instance->Prime() : 0;
        result = result != 0 ? result : error;
    }
    return result;
}

Long MDMultiMonoPlug::UnLoad()
{
    Long result = 0;
    // One failing instance does not keep the others loaded; the first error is returned here, too.
    for (MDPlug* instance : allInstances()) {
        const Long error = instance->UnLoad();
        result = result != 0 ? result : error;
    }
    return result;
}

Long MDMultiMonoPlug::Idle()
{
    Long result = 0;
    // The largest answer of the instances stands for the whole wrapper.
    for (MDPlug* instance : allInstances())
        result = std::max(result, instance->Idle());
    return result;
}

void MDMultiMonoPlug::SetTempo(float tempo)
{
    for (MDPlug* instance : allInstances())
        instance->SetTempo(tempo);
}

void MDMultiMonoPlug::SetFreezeBypass()
{
    // The wrapper keeps its own bypass state in the base class, in addition to that of its
    // instances.
    MDPlug::SetFreezeBypass();
    for (MDPlug* instance : allInstances())
        instance->SetFreezeBypass();
}

void MDMultiMonoPlug::DelFreezeBypass()
{
    MDPlug::DelFreezeBypass();
    for (MDPlug* instance : allInstances())
        instance->DelFreezeBypass();
}

// Without a stream, instances would take themselves for unused: they would stop when their settings are read, and
// change their state while they are processed.
void MDMultiMonoPlug::setStream(MDStream* newStream)
{
    // The base class must have the new stream, because publish passes it on to instances that are
    // created later.
    MDPlug::setStream(newStream);
    for (MDPlug* instance : allInstances())
        instance->setStream(newStream);
}
