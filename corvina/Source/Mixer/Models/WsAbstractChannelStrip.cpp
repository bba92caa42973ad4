// What a channel asks and tells its strip in the engine framework.
#include <QFileInfo>
#include <QScopedValueRollback>
#include <algorithm>

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "pelionpro/core/PnAudio.h"
#include "pelionpro/core/PnEvent.h"
#include "pelionpro/core/PnPlugIn.h"
#include "pelionpro/core/PnStrip.h"
#include "platform/model/NotificationCenter.h"
#include "platform/model/UserSettings.h"

namespace {

constexpr int panCenter = 64;

struct Parameter {
    const char* key;
    const char* undoName;
    qint32 highest;
};

const Parameter* parameterWithIndex(qint32 index)
{
    static constexpr Parameter volume {
        "longVolume", QT_TRANSLATE_NOOP("WsAbstractChannel", "Change Volume"), kPnVolumeMax};
    static constexpr Parameter pan {"intPan", QT_TRANSLATE_NOOP("WsAbstractChannel", "Change Pan"), 127};
    static constexpr Parameter expression {
        "expression", QT_TRANSLATE_NOOP("WsAbstractChannel", "Change Expression"), 127};
    switch (index) {
    case BaseplateParameter::Volume: return &volume;
    case BaseplateParameter::Pan: return &pan;
    case BaseplateParameter::Expression: return &expression;
    default: return nullptr;
    }
}

using StateReason = WsDocument::ChannelStateChange::Reason;

void postStateChange(const WsAbstractChannel& channel, StateReason reason)
{
    if (auto* document = channel.document(); document && document->willPostNotifications())
        NotificationCenter::defaultCenter().post(
            WsDocument::channelStateChangedNotification, document, {reason, channel.channelID()});
}

int fadeOutMilliseconds()
{
    return int(1000 * std::clamp(UserSettings::standard().doubleForKey("fadeOutInactivePatches"), 0.0, 3600.0));
}

}  // namespace

PNDOCUMENT WsAbstractChannel::pelionDocument() const { return m_document ? m_document->pelionDocument() : nullptr; }

std::shared_ptr<WsMixerModel> WsAbstractChannel::mixerModel() const
{
    return m_document ? m_document->mixerModel() : nullptr;
}

void WsAbstractChannel::setStrip(qint32 instID)
{
    m_channelEngine->instID = instID;
    if (instID < 0)
        return;
    const auto project = pelionDocument();
    PnStripSetName(project, instID, name().toStdString());
    PnStripSetIcon(project, instID, iconID());
    applyMuteAndSolo();
    applyInputBypass();
    PnStripSetActive(project, instID, isActive());
    updatePlugIns();
}

// ---- Values ----

qint32 WsAbstractChannel::parameter(qint32 index) const
{
    return PnStripGetParam(pelionDocument(), instID(), -1, index);
}

void WsAbstractChannel::setParameter(qint32 index, qint32 value)
{
    const auto& [key, undoName, highest] = *parameterWithIndex(index);
    const auto old = parameter(index);
    value = std::clamp(value, 0, highest);
    if (value == old || instID() < 0)
        return;
    registerUndo([channel = self(this), index, old] { channel->setParameter(index, old); }, tr(undoName));
    announceWillChange(key);
    PnStripSetParam(pelionDocument(), instID(), -1, index, value);
    announceDidChange(key);
}

void WsAbstractChannel::parameterDidChange(qint32 index)
{
    if (const auto* changed = parameterWithIndex(index))
        return announceDidChange(changed->key);
    if (index >= BaseplateParameter::Bypass && index < BaseplateParameter::Bypass + plugInSlotCount)
        return post(insertChangedNotification, {index - BaseplateParameter::Bypass});
    if (index != BaseplateParameter::Mute && index != BaseplateParameter::Solo)
        return;
    if (!isActive())
        return applyMuteAndSolo();
    const char* key = index == BaseplateParameter::Mute ? "muted" : "soloed";
    announceWillChange(key);
    (index == BaseplateParameter::Mute ? m_shared->isMuted : m_shared->isSoloed) = parameter(index) != 0;
    announceDidChange(key);
}

qint32 WsAbstractChannel::longVolume() const { return parameter(BaseplateParameter::Volume); }
void WsAbstractChannel::setLongVolume(qint32 volume) { setParameter(BaseplateParameter::Volume, volume); }
float WsAbstractChannel::floatVolume() const { return float(longVolume()) / float(kPnVolumeMax); }

int WsAbstractChannel::intPan() const { return instID() < 0 ? 0 : parameter(BaseplateParameter::Pan) - panCenter; }

void WsAbstractChannel::setIntPan(int pan)
{
    setParameter(BaseplateParameter::Pan, std::clamp(pan, -panCenter, panCenter - 1) + panCenter);
}

float WsAbstractChannel::floatPan() const { return float(intPan()) / (intPan() < 0 ? panCenter : panCenter - 1); }

int WsAbstractChannel::expression() const { return parameter(BaseplateParameter::Expression); }
void WsAbstractChannel::setExpression(int expression) { setParameter(BaseplateParameter::Expression, expression); }

void WsAbstractChannel::setMuted(bool muted)
{
    if (change("muted", m_shared->isMuted, muted, &WsAbstractChannel::setMuted, tr("Change Mute")))
        applyMuteAndSolo();
}

void WsAbstractChannel::setSoloed(bool soloed)
{
    if (change("soloed", m_shared->isSoloed, soloed, &WsAbstractChannel::setSoloed, tr("Change Solo")))
        applyMuteAndSolo();
}

void WsAbstractChannel::applyMuteAndSolo()
{
    PnStripSetParam(pelionDocument(), instID(), -1, kPnMute, isMuted() || m_shared->isSilenced);
    PnStripSetParam(pelionDocument(), instID(), -1, kPnSolo, isSoloed() && isActive());
}

int WsAbstractChannel::numChannels() const { return PnStripGetNumChannels(pelionDocument(), instID()); }

void WsAbstractChannel::setNumChannels(int count)
{
    const int old = numChannels();
    const auto oldInputs = inputChannels();
    if (count == old)
        return;
    announceWillChange("numChannels");
    const bool hasChanged = PnStripSetNumChannels(pelionDocument(), instID(), count);
    announceDidChange("numChannels");
    if (!hasChanged)
        return;
    registerUndo([channel = self(this), old] { channel->setNumChannels(old); }, tr("Change Format"));
    makeConnectedChannels();
    postSignalFlowChange(oldInputs, inputChannels());
    postStateChange(*this, StateReason::NumChaChanged);
    post(numLevelsChangedNotification);
}

// ---- Patches ----

void WsAbstractChannel::setActiveState(bool isActive, bool silencesAtOnce)
{
    const bool isSilenced = !isActive && (silencesAtOnce || m_shared->isSilenced);
    if (!isActivatedByNode() || (isActive == this->isActive() && isSilenced == m_shared->isSilenced))
        return;
    m_shared->isActive = isActive;
    m_shared->isSilenced = isSilenced;
    PnStripSetActive(pelionDocument(), instID(), isActive, isActive || silencesAtOnce ? 0 : fadeOutMilliseconds());
    applyMuteAndSolo();
    applyInputBypass();
}

// What is played into an audio channel belongs to the new patch at once. External instruments still end their notes.
void WsAbstractChannel::applyInputBypass()
{
    const auto input = PnStripGetInput(pelionDocument(), instID());
    const bool hearsPlayer = type() == WsChannelType::Audio && input.kind == PnStripInput::DeviceInputs;
    PnStripSetInputBypassed(pelionDocument(), instID(), isBypassingInput() || (!isActive() && hearsPlayer));
}

// ---- Meters ----

int WsAbstractChannel::numLevels() const { return isOutput() || isMaster() ? 2 : std::min(numChannels(), 2); }

namespace {

float levelIn(const PnLevels& levels, const std::array<float, 8>& values, int index)
{
    return index >= 0 && index < levels.count ? values[size_t(index)] : 0;
}

}  // namespace

float WsAbstractChannel::levelAtIndex(int index) const
{
    const auto levels = PnStripGetLevels(pelionDocument(), instID(), PnMeterPoint::Output);
    return levelIn(levels, levels.level, index);
}

float WsAbstractChannel::peakLevelAtIndex(int index) const
{
    const auto levels = PnStripGetLevels(pelionDocument(), instID(), PnMeterPoint::Output);
    return levelIn(levels, levels.peak, index);
}

float WsAbstractChannel::inputLevelAtIndex(int index) const
{
    const auto levels = PnStripGetLevels(pelionDocument(), instID(), PnMeterPoint::Input);
    return levelIn(levels, levels.level, index);
}

float WsAbstractChannel::peakInputLevelAtIndex(int index) const
{
    const auto levels = PnStripGetLevels(pelionDocument(), instID(), PnMeterPoint::Input);
    return levelIn(levels, levels.peak, index);
}

float WsAbstractChannel::msecProcessingDelay() const
{
    const double rate = PnAudioGetSampleRate();
    return rate > 0 ? float(1000 * PnStripGetDelay(pelionDocument(), instID()) / rate) : 0;
}

// ---- Inputs and outputs ----

std::optional<WsChannelRoute> WsAbstractChannel::getInputIndex() const
{
    const auto input = PnStripGetInput(pelionDocument(), instID());
    if (input.kind != PnStripInput::DeviceInputs && input.kind != PnStripInput::Bus)
        return std::nullopt;
    return WsChannelRoute {input.index, input.kind == PnStripInput::Bus};
}

void WsAbstractChannel::setInputIndexIsBus(qint32 index, bool isBus)
{
    if (index < 0)
        setInput({});
    else
        setInput({isBus ? PnStripInput::Bus : PnStripInput::DeviceInputs, index});
}

void WsAbstractChannel::setInput(const PnStripInput& input)
{
    const auto old = PnStripGetInput(pelionDocument(), instID());
    const auto oldChannels = inputChannels();
    if (input == old || !PnStripSetInput(pelionDocument(), instID(), input))
        return;
    registerUndo([channel = self(this), old] { channel->setInput(old); }, tr("Change Input"));
    applyInputBypass();
    makeConnectedChannels();
    const auto newChannels = inputChannels();
    post(inputChangedNotification, {oldChannels, newChannels});
    postSignalFlowChange(oldChannels, newChannels);
    post(sourceChangedNotification);
}

void WsAbstractChannel::setBypassingInput(bool bypasses)
{
    m_shared->isBypassingInput = bypasses;
    applyInputBypass();
}

std::optional<WsChannelRoute> WsAbstractChannel::getOutputIndex() const
{
    if (!hasAudioOutput())
        return std::nullopt;
    const auto output = PnStripGetOutput(pelionDocument(), instID());
    return output.kind == PnStripOutput::None ? WsChannelRoute()
                                              : WsChannelRoute {output.index, output.kind == PnStripOutput::Bus};
}

void WsAbstractChannel::setOutputIndexIsBus(qint32 index, bool isBus)
{
    if (index < 0)
        setOutput({});
    else
        setOutput({isBus ? PnStripOutput::Bus : PnStripOutput::Outputs, index});
}

void WsAbstractChannel::setOutput(const PnStripOutput& output)
{
    const auto old = PnStripGetOutput(pelionDocument(), instID());
    if (output == old || !PnStripSetOutput(pelionDocument(), instID(), output))
        return;
    registerUndo([channel = self(this), old] { channel->setOutput(old); }, tr("Change Output"));
    makeConnectedChannels();
    postSignalFlowChange(connectedChannels(old, false), connectedChannels(output, false));
    postStateChange(*this, StateReason::OutputChanged);
}

QString WsAbstractChannel::nameForOutputBusAtIndex(qint32 index) const
{
    const auto mixer = mixerModel();
    const auto bus = mixer ? mixer->channelForChannelID(WsChannelID(WsChannelType::Bus, index)) : nullptr;
    if (!bus)
        return mixer ? mixer->nameForBusWithIndex(index) : QString();
    const auto auxes = parent() ? parent()->effectiveAuxesForBus(*bus) : WsChannels();
    return auxes.size() == 1 ? auxes.first()->name() : bus->name();
}

void WsAbstractChannel::makeConnectedChannels()
{
    connectedChannels(PnStripGetInput(pelionDocument(), instID()), true);
    connectedChannels(PnStripGetOutput(pelionDocument(), instID()), true);
}

WsChannels WsAbstractChannel::connectedChannels(const PnStripInput& input, bool createIfMissing) const
{
    WsChannels channels;
    const auto add = [&, mixer = mixerModel()](WsChannelType type, int index) {
        if (const auto channel = mixer->getChannelWithTypeIndexCreateIfMissing(type, index, createIfMissing))
            channels.append(channel);
    };
    if (!mixerModel())
        return channels;
    if (input.kind == PnStripInput::Bus)
        add(WsChannelType::Bus, input.index);
    // Input channels are stereo pairs of the device's inputs.
    if (input.kind == PnStripInput::DeviceInputs) {
        const int first = input.index * numChannels();
        for (int pair = first / 2; pair <= (first + numChannels() - 1) / 2; ++pair)
            add(WsChannelType::Input, pair);
    }
    return channels;
}

WsChannels WsAbstractChannel::connectedChannels(const PnStripOutput& output, bool createIfMissing) const
{
    const auto mixer = mixerModel();
    if (!mixer || output.kind == PnStripOutput::None)
        return {};
    const bool isBus = output.kind == PnStripOutput::Bus;
    const auto channel = mixer->getChannelWithTypeIndexCreateIfMissing(
        isBus ? WsChannelType::Bus : WsChannelType::Output, output.index, createIfMissing);
    if (!channel)
        return {};
    const auto node = parent();
    return isBus && node ? WsChannels {channel} + node->effectiveAuxesForBus(*channel) : WsChannels {channel};
}

WsChannels WsAbstractChannel::inputChannels() const
{
    return connectedChannels(PnStripGetInput(pelionDocument(), instID()), false);
}

WsChannels WsAbstractChannel::signalFlowChannels() const
{
    const auto mixer = mixerModel();
    if (isOutput() && mixer && mixer->masterChannel())
        return {mixer->masterChannel()};
    return inputChannels() + connectedChannels(PnStripGetOutput(pelionDocument(), instID()), false);
}

void WsAbstractChannel::signalFlowAuxesChangedForBus(
    const WsAbstractChannel& bus, const WsChannels& oldChannels, const WsChannels& newChannels)
{
    if (const auto output = getOutputIndex(); output && output->isBus && output->index == bus.index())
        postSignalFlowChange(oldChannels, newChannels);
}

void WsAbstractChannel::postSignalFlowChange(const WsChannels& oldChannels, const WsChannels& newChannels)
{
    if (newChannels != oldChannels)
        post(signalFlowChangedNotification, {oldChannels, newChannels});
}

int WsAbstractChannel::signalFlowUseCount() const
{
    const auto mixer = mixerModel();
    if (!mixer)
        return 0;
    const auto isThis = [this](const auto& channel) { return channel.get() == this; };
    return int(std::ranges::count_if(mixer->channels(),
        [&](const auto& channel) { return std::ranges::any_of(channel->signalFlowChannels(), isThis); }));
}

bool WsAbstractChannel::isUnused() const
{
    return isDeleteAllowed() && (isOutput() || isBus()) && parent() && signalFlowUseCount() == 0;
}

// ---- Plug-ins ----

int WsAbstractChannel::numberOfSlots() const
{
    return instID() < 0 || isMaster() ? 0 : plugInSlotCount - 1 + plugInSlotBase();
}

int WsAbstractChannel::numUsedPlugInSlots() const
{
    return m_shared->plugIns.isEmpty() ? 0 : m_shared->plugIns.lastKey() + 1;
}

std::shared_ptr<DfPlugIn> WsAbstractChannel::currentPlugInForSlot(int slot) const
{
    return m_shared->plugIns.value(slot);
}

QList<std::shared_ptr<DfPlugIn>> WsAbstractChannel::sortedPlugInsFromSlot(int slot) const
{
    QList<std::shared_ptr<DfPlugIn>> plugIns;
    for (qint32 i = 0; i < PnPlugInCount(); ++i) {
        const auto plugIn = std::make_shared<DfPlugIn>(i);
        if (plugIn->isInstrument() == (slot < plugInSlotBase()) && plugIn->fitsChannels(numChannels()))
            plugIns.append(plugIn);
    }
    std::ranges::sort(plugIns, [](const auto& a, const auto& b) {
        return a->menuName().compare(b->menuName(), Qt::CaseInsensitive) < 0;
    });
    return plugIns;
}

bool WsAbstractChannel::setCurrentPlugInForSlot(const std::shared_ptr<DfPlugIn>& plugIn, int slot)
{
    return setCurrentPlugInIndexForSlot(plugIn ? plugIn->catalogueIndex() : -1, slot);
}

bool WsAbstractChannel::setCurrentPlugInIndexForSlot(qint32 plugIn, int slot)
{
    const bool isForInstrument = slot < plugInSlotBase();
    if (slot < 0 || slot >= numberOfSlots() || (plugIn >= 0 && DfPlugIn(plugIn).isInstrument() != isForInstrument))
        return false;
    const auto old = PnInsertGetData(pelionDocument(), instID(), slot);
    if (plugIn < 0 && old.empty())
        return true;
    const bool wasBypassed = parameter(kPnBypass + slot);
    const QScopedValueRollback changing(m_shared->isChangingPlugIns, true);
    if (!PnInsertSet(pelionDocument(), instID(), slot, plugIn)) {
        PnInsertSetData(pelionDocument(), instID(), slot, old);
        PnStripSetParam(pelionDocument(), instID(), -1, kPnBypass + slot, wasBypassed);
        return false;
    }
    registerUndo([channel = self(this), slot, old, wasBypassed] { channel->setPlugInData(slot, old, wasBypassed); },
        tr("Change Plug-in"));
    plugInReplaced(slot);
    return true;
}

bool WsAbstractChannel::loadSettingFromFileForSlot(const QString& path, int slot)
{
    const auto plugIn = currentPlugInForSlot(slot);
    const auto old = PnInsertGetData(pelionDocument(), instID(), slot);
    const bool wasBypassed = parameter(kPnBypass + slot);
    if (!plugIn || plugIn->loadSettingFromFile(path) != 0)
        return false;
    registerUndo([channel = self(this), slot, old, wasBypassed] { channel->setPlugInData(slot, old, wasBypassed); },
        tr("Load Setting"));
    return true;
}

void WsAbstractChannel::setPlugInData(int slot, const std::vector<uint8_t>& data, bool isBypassed)
{
    const auto old = PnInsertGetData(pelionDocument(), instID(), slot);
    const bool wasBypassed = parameter(kPnBypass + slot);
    registerUndo([channel = self(this), slot, old, wasBypassed] { channel->setPlugInData(slot, old, wasBypassed); },
        tr("Change Plug-in"));
    const QScopedValueRollback changing(m_shared->isChangingPlugIns, true);
    PnInsertSetData(pelionDocument(), instID(), slot, data);
    PnStripSetParam(pelionDocument(), instID(), -1, kPnBypass + slot, isBypassed);
    plugInReplaced(slot);
}

void WsAbstractChannel::plugInReplaced(int slot)
{
    m_shared->plugIns.remove(slot);
    updatePlugIns();
    post(insertChangedNotification, {slot});
    post(latencyChangedNotification);
    followPlugInWithName();
}

// Finds the plug-ins that the strip holds. Those that are known keep their objects.
void WsAbstractChannel::updatePlugIns()
{
    announceWillChange("numUsedPlugInSlots");
    for (int slot = 0; slot < numberOfSlots(); ++slot) {
        if (!PnInsertGet(pelionDocument(), instID(), slot))
            m_shared->plugIns.remove(slot);
        else if (!m_shared->plugIns.contains(slot))
            m_shared->plugIns[slot] = std::make_shared<DfPlugIn>(self(m_shared->channels.front()), slot);
    }
    announceDidChange("numUsedPlugInSlots");
}

void WsAbstractChannel::plugInDidChange(int slot)
{
    post(insertChangedNotification, {slot});
    if (slot < plugInSlotBase())
        followPlugInWithName();
}

void WsAbstractChannel::followPlugInWithName()
{
    if (!isSoftware() || isNameCustom())
        return;
    const auto instrument = currentPlugInForSlot(0);
    const auto setting = instrument ? QFileInfo(instrument->settingName()).completeBaseName() : QString();
    // It follows from the instrument, whose undo brings the old name back.
    const UndoRegistrationDisabled disabled(m_document ? m_document->undoManager() : nullptr);
    setNameIsCustom(setting.isEmpty() ? labelAbbreviated(false) : setting, false);
}

// ---- All at once ----

void WsAbstractChannel::reset()
{
    m_shared->isMuted = false;
    m_shared->isSoloed = false;
    PnStripDelete(pelionDocument(), instID());
    PnStripCreate(pelionDocument(), qint32(type()), index());
    stripReplaced();
}

void WsAbstractChannel::configureFromChannel(const WsAbstractChannel& channel)
{
    const UndoRegistrationDisabled disabled(m_document ? m_document->undoManager() : nullptr);
    const auto input = PnStripGetInput(pelionDocument(), instID());
    const auto output = PnStripGetOutput(pelionDocument(), instID());
    PnStripSetData(pelionDocument(), instID(), PnStripGetData(pelionDocument(), channel.instID()), true);
    PnStripSetInput(pelionDocument(), instID(), input);
    if (PnStripGetOutput(pelionDocument(), instID()).kind == PnStripOutput::None)
        PnStripSetOutput(pelionDocument(), instID(), output);
    setNameIsCustom(channel.name(), channel.isNameCustom());
    setColor(channel.color());
    setIconID(channel.iconID());
    m_shared->isMuted = channel.isMuted();
    m_shared->isSoloed = channel.isSoloed();
    stripReplaced();
}

void WsAbstractChannel::stripReplaced()
{
    m_shared->plugIns.clear();
    setStrip(instID());
    makeConnectedChannels();
    for (const char* key : {"longVolume", "intPan", "expression", "muted", "soloed", "numChannels"})
        announceDidChange(key);
}
