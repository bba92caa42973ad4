// What a channel asks and tells its strip in the engine framework.
#include <QFileInfo>
#include <QScopedValueRollback>
#include <algorithm>

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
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
        return updateMultiOutputInstrument();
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
    for (const qint32 first : {BaseplateParameter::SendVolume, BaseplateParameter::SendMute}) {
        if (hasSendSlot(index - first))
            return sendPropertyDidChange(index - first);
    }
    if (index != BaseplateParameter::Mute && index != BaseplateParameter::Solo)
        return;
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
        PnStripSetParam(pelionDocument(), instID(), -1, kPnMute, muted);
}

void WsAbstractChannel::setSoloed(bool soloed)
{
    if (change("soloed", m_shared->isSoloed, soloed, &WsAbstractChannel::setSoloed, tr("Change Solo")))
        PnStripSetParam(pelionDocument(), instID(), -1, kPnSolo, soloed);
}

void WsAbstractChannel::applyMuteAndSolo()
{
    PnStripSetParam(pelionDocument(), instID(), -1, kPnMute, isMuted());
    PnStripSetParam(pelionDocument(), instID(), -1, kPnSolo, isSoloed());
}

int WsAbstractChannel::numChannels() const { return PnStripGetNumChannels(pelionDocument(), instID()); }

void WsAbstractChannel::setNumChannels(int count)
{
    const int old = numChannels();
    if (count == old)
        return;
    announceWillChange("numChannels");
    const bool hasChanged = PnStripSetNumChannels(pelionDocument(), instID(), count);
    announceDidChange("numChannels");
    if (!hasChanged)
        return;
    registerUndo([channel = self(this), old] { channel->setNumChannels(old); }, tr("Change Format"));
    makeConnectedChannels();
    updateSignalFlowEverywhere();
    postStateChange(WsChannelStateReason::NumChaChanged);
    if (sourceInstID())
        sourceDidChange();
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
    m_shared->hasYieldedInput &= !isActive;
    PnStripSetActive(pelionDocument(), instID(), isActive, isActive || silencesAtOnce ? 0 : fadeOutMilliseconds());
    if (isSilenced)
        PnStripSilence(pelionDocument(), instID());
    applyInputBypass();
}

void WsAbstractChannel::yieldInput()
{
    if (!isActive() && !std::exchange(m_shared->hasYieldedInput, true))
        applyInputBypass();
}

// What is played into an audio channel belongs to the new patch at once. External instruments still end their notes.
void WsAbstractChannel::applyInputBypass()
{
    const auto input = PnStripGetInput(pelionDocument(), instID());
    const bool hearsPlayer = type() == WsChannelType::Audio && input.kind == PnStripInput::DeviceInputs;
    const bool isCut = !isActive() && (hearsPlayer || m_shared->hasYieldedInput);
    PnStripSetInputBypassed(pelionDocument(), instID(), isBypassingInput() || isCut);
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
        if (!PnPlugInIsOffered(i))
            continue;
        const auto plugIn = std::make_shared<DfPlugIn>(i);
        if (plugIn->isInstrument() != (slot < plugInSlotBase()) || !plugIn->fitsChannels(numChannels()))
            continue;
        plugIns.append(plugIn);
        const auto& forms = PnPlugInRecordAt(i)->configurations;
        const auto multiOutput = std::ranges::find_if(forms, [](const auto& form) { return form.outputBuses > 1; });
        if (plugIn->isInstrument() && multiOutput != forms.end() && multiOutput != forms.begin())
            plugIns.append(std::make_shared<DfPlugIn>(i, qint32(multiOutput - forms.begin())));
    }
    std::ranges::sort(plugIns, [](const auto& a, const auto& b) {
        return a->menuName().compare(b->menuName(), Qt::CaseInsensitive) < 0;
    });
    return plugIns;
}

bool WsAbstractChannel::setCurrentPlugInForSlot(const std::shared_ptr<DfPlugIn>& plugIn, int slot)
{
    return plugIn ? setCurrentPlugInIndexForSlot(plugIn->catalogueIndex(), slot, plugIn->configuration())
                  : setCurrentPlugInIndexForSlot(-1, slot);
}

bool WsAbstractChannel::setCurrentPlugInIndexForSlot(qint32 plugIn, int slot, qint32 configuration)
{
    const bool isForInstrument = slot < plugInSlotBase();
    if (slot < 0 || slot >= numberOfSlots() || (plugIn >= 0 && DfPlugIn(plugIn).isInstrument() != isForInstrument))
        return false;
    const auto old = PnInsertGetData(pelionDocument(), instID(), slot);
    if (plugIn < 0 && old.empty())
        return true;
    const bool wasBypassed = parameter(kPnBypass + slot);
    const QScopedValueRollback changing(m_shared->isChangingPlugIns, true);
    if (!PnInsertSet(pelionDocument(), instID(), slot, plugIn, configuration)) {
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
    updateMultiOutputInstrument();
}

void WsAbstractChannel::updateMultiOutputInstrument()
{
    auto instrument = isSoftware() ? currentPlugInForSlot(0) : nullptr;
    if (instrument && instrument->numOutputBusses() < 2)
        instrument = nullptr;
    if (change("multiOutputInstrument", m_shared->multiOutputInstrument, instrument))
        updateFedAuxes();
}

ObjectRef WsAbstractChannel::multiOutputInstrumentValue() const { return multiOutputInstrument(); }

void WsAbstractChannel::plugInDidChange(int slot)
{
    updateMultiOutputInstrument();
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
    for (const char* key : {"longVolume", "intPan", "expression", "muted", "soloed", "numChannels", "numUsedSendSlots"})
        announceDidChange(key);
    updateSignalFlowEverywhere(true);
    for (int slot = 0; slot < numSendSlots(); ++slot)
        post(sendOutputChangedNotification, {slot});
}
