// Reads and changes the values of the strip in the engine framework.
#include <QScopedValueRollback>
#include <algorithm>
#include <array>

#include "corvina/Source/Mappings/SavedValues.h"
#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/Source/Mixer/Models/ChannelStripSetting.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/PlugInMappings.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/Listening/PnFeedback.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

// The engine counts pan from 0 to 127, the model from -64 to 63; this is the engine value that the
// model shows as 0.
constexpr int panCenter = 64;

// Ties an engine index to the key that observers listen to, the undo name, which stays
// untranslated until setParameter passes it to tr, and the upper limit. The lower limit is 0 for
// all of them.
struct Parameter {
    const char* key;
    const char* undoName;
    qint32 highest;
};

// Returns null for an index that is no plain value, such as a mute or a bypass. parameterDidChange
// uses this to go on to its other cases. setParameter uses the result without a test, so it must
// be called with one of the three indexes listed here.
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

// How long the notes of a former patch may ring out.
int ringOutMilliseconds()
{
    // The setting is in seconds, so 2.5 gives 2500. The limit of one hour keeps the product, at
    // most 3600000, within the range of int.
    return int(1000 * std::clamp(UserSettings::standard().doubleForKey("fadeOutInactivePatches"), 0.0, 3600.0));
}

}  // namespace

PNDOCUMENT WsAbstractChannel::pelionDocument() const { return m_document ? m_document->pelionDocument() : nullptr; }

std::shared_ptr<WsMixerModel> WsAbstractChannel::mixerModel() const
{
    return m_document ? m_document->mixerModel() : nullptr;
}

// Binds the channel to a strip and writes the state that the model keeps into it. replaceStrip
// calls this with the unchanged ID to give a replaced strip the name, icon, mute and active state
// of the channel again. With a negative ID there is no strip to write to, and just the instrument
// is updated.
void WsAbstractChannel::setStrip(qint32 instID)
{
    m_channelEngine->instID = instID;
    if (instID < 0)
        return updateInstrument();
    const auto project = pelionDocument();
    PnStripSetName(project, instID, name().toStdString());
    PnStripSetIcon(project, instID, iconID());
    applyMuteAndSolo();
    applyInputBypass();
    PnStripSetActive(project, instID, isActive());
    PnStripSetFeedbackProtected(project, instID, isFeedbackProtectionEnabled());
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
    // Clamping comes before the comparison. Asking for pan 200 when it is already 127 therefore
    // counts as no change and leaves no undo step.
    value = std::clamp(value, 0, highest);
    if (value == parameter(index) || instID() < 0)
        return;
    willEditStrip();
    // Read after willEditStrip, so that undo returns to what the strip holds right before the new
    // value is written. Undo goes through setParameter too, and so announces the value and
    // registers the opposite step.
    const auto old = parameter(index);
    registerUndo([channel = self(this), index, old] { channel->setParameter(index, old); }, tr(undoName));
    announceWillChange(key);
    PnStripSetParam(pelionDocument(), instID(), -1, index, value);
    announceDidChange(key);
    savedValues::didEditStrip(*this, index);
}

// Takes in a value that has already changed in the engine: tells the observers and brings the
// model's own copies into line. It writes no value back for the parameter itself and registers no
// undo step for it. The index is tested against the plain values, the bypass range, the two send
// ranges and finally mute and solo.
void WsAbstractChannel::parameterDidChange(qint32 index)
{
    // Pedals change the expression only temporarily.
    if (index != BaseplateParameter::Expression && index != BaseplateParameter::Mute
        && index != BaseplateParameter::Solo)
        ChannelStripSetting::of(*this).didChange(*this);
    if (const auto* changed = parameterWithIndex(index))
        return announceDidChange(changed->key);
    // Each slot has its own bypass index, counted from the first: Bypass + 2 reports a change in
    // slot 2.
    if (index >= BaseplateParameter::Bypass && index < BaseplateParameter::Bypass + plugInSlotCount)
        return post(insertChangedNotification, {index - BaseplateParameter::Bypass});
    // Send volumes and send mutes are two ranges, each counted from its first index. The distance
    // from that index is the send slot; if there is no such slot, the index does not belong to
    // this range.
    for (const qint32 first : {BaseplateParameter::SendVolume, BaseplateParameter::SendMute}) {
        if (!hasSendSlot(index - first))
            continue;
        if (first == BaseplateParameter::SendMute && !parameter(index)) {
            // The setting reacts to a change that came from the engine, so what it does in
            // response must not become an undo step of its own.
            const UndoRegistrationDisabled disabled(m_document ? m_document->undoManager() : nullptr);
            m_shared->setting->didUnmuteSend(*this, index - first);
        }
        return sendPropertyDidChange(index - first);
    }
    if (index != BaseplateParameter::Mute && index != BaseplateParameter::Solo)
        return;
    const char* key = index == BaseplateParameter::Mute ? "muted" : "soloed";
    // The flags in m_shared are copies of the engine's values. The copy has to change between the
    // two announcements, so that observers can read the old value before and the new one after.
    announceWillChange(key);
    (index == BaseplateParameter::Mute ? m_shared->isMuted : m_shared->isSoloed) = parameter(index) != 0;
    announceDidChange(key);
    if (index == BaseplateParameter::Mute && !isMuted()) {
        // Unmuting the channel in the engine also unmutes its sends, as setMuted does, but here
        // without an undo step.
        const UndoRegistrationDisabled disabled(m_document ? m_document->undoManager() : nullptr);
        m_shared->setting->unmuteSends(*this);
    }
}

qint32 WsAbstractChannel::longVolume() const { return parameter(BaseplateParameter::Volume); }
void WsAbstractChannel::setLongVolume(qint32 volume) { setParameter(BaseplateParameter::Volume, volume); }
float WsAbstractChannel::floatVolume() const { return float(longVolume()) / float(kPnVolumeMax); }

// Without a strip, pan is reported as centered. Otherwise the engine values 0, 64 and 127 become
// -64, 0 and 63.
int WsAbstractChannel::intPan() const { return instID() < 0 ? 0 : parameter(BaseplateParameter::Pan) - panCenter; }

void WsAbstractChannel::setIntPan(int pan)
{
    // Limits the value on the model's scale before shifting it: -100 becomes -64 and is stored as
    // 0, while 63 is stored as 127.
    setParameter(BaseplateParameter::Pan, std::clamp(pan, -panCenter, panCenter - 1) + panCenter);
}

// There are 64 steps to the left but 63 to the right. With a divisor for each side, both ends are
// reached exactly: -64 / 64 is -1 and 63 / 63 is 1.
float WsAbstractChannel::floatPan() const { return float(intPan()) / (intPan() < 0 ? panCenter : panCenter - 1); }

int WsAbstractChannel::expression() const { return parameter(BaseplateParameter::Expression); }
void WsAbstractChannel::setExpression(int expression) { setParameter(BaseplateParameter::Expression, expression); }

// Otherwise undo would take a switch for unchanged that the patch which it shows has just restored.
void WsAbstractChannel::catchUpWithPlaying(qint32 index)
{
    // If the engine's value and the model's flag differ, parameterDidChange first updates the flag
    // and announces it. The setter that called this then compares the new value with what is
    // really playing.
    if (instID() >= 0 && (parameter(index) != 0) != (index == BaseplateParameter::Mute ? isMuted() : isSoloed()))
        parameterDidChange(index);
}

void WsAbstractChannel::setMuted(bool muted)
{
    catchUpWithPlaying(BaseplateParameter::Mute);
    if (!change("muted", m_shared->isMuted, muted, &WsAbstractChannel::setMuted, tr("Change Mute")))
        return;
    PnStripSetParam(pelionDocument(), instID(), -1, kPnMute, muted);
    savedValues::didEditStrip(*this, BaseplateParameter::Mute);
    if (!muted && !isUndoingOrRedoing())  // undo restores the sends by itself
        m_shared->setting->unmuteSends(*this);
}

void WsAbstractChannel::setSoloed(bool soloed)
{
    catchUpWithPlaying(BaseplateParameter::Solo);
    if (!change("soloed", m_shared->isSoloed, soloed, &WsAbstractChannel::setSoloed, tr("Change Solo")))
        return;
    PnStripSetParam(pelionDocument(), instID(), -1, kPnSolo, soloed);
    savedValues::didEditStrip(*this, BaseplateParameter::Solo);
}

// Writes the flags of the model into the strip, without undo or announcements. Code that replaces
// a strip must therefore set the flags first.
void WsAbstractChannel::applyMuteAndSolo()
{
    PnStripSetParam(pelionDocument(), instID(), -1, kPnMute, isMuted());
    PnStripSetParam(pelionDocument(), instID(), -1, kPnSolo, isSoloed());
}

int WsAbstractChannel::numChannels() const { return PnStripGetNumChannels(pelionDocument(), instID()); }

void WsAbstractChannel::setNumChannels(int count)
{
    if (count == numChannels())
        return;
    // Comparing ends before the old count is read, so that undo returns to the format of the strip
    // that is then in use.
    setCompareActive(false);
    const int old = numChannels();
    announceWillChange("numChannels");
    const bool hasChanged = PnStripSetNumChannels(pelionDocument(), instID(), count);
    announceDidChange("numChannels");
    // The engine can refuse the format. The undo step is registered after this test, so a refusal
    // leaves none behind, while the announcements above stay paired.
    if (!hasChanged)
        return;
    willEditStrip();
    registerUndo([channel = self(this), old] { channel->setNumChannels(old); }, tr("Change Format"));
    plugInsDidReload();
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
    // A silenced channel stays silenced until it is active again. After a call with (false, true),
    // a call with (false, false) still gives true here and returns below as no change.
    const bool isSilenced = !isActive && (silencesAtOnce || m_shared->isSilenced);
    if (!isActivatedByNode() || (isActive == this->isActive() && isSilenced == m_shared->isSilenced))
        return;
    m_shared->isActive = isActive;
    m_shared->isSilenced = isSilenced;
    // Becoming active takes back a yielded input; becoming inactive leaves the flag as it is.
    m_shared->hasYieldedInput &= !isActive;
    // Activation and immediate silence take effect without delay. In the remaining case, the notes
    // may ring out for the time set by the user.
    PnStripSetActive(pelionDocument(), instID(), isActive, isActive || silencesAtOnce ? 0 : ringOutMilliseconds());
    if (isSilenced)
        PnStripSilence(pelionDocument(), instID());
    // Must follow the changes of the flags above, as it reads both the active state and the
    // yielded input.
    applyInputBypass();
}

void WsAbstractChannel::yieldInput()
{
    // The exchange lets the first call of an inactive period through and stops repeated ones. On
    // an active channel the flag is not touched at all, because the first test already fails.
    if (!isActive() && !std::exchange(m_shared->hasYieldedInput, true))
        applyInputBypass();
}

// On a patch change, the device input of an audio channel is cut at once, as it belongs to the new patch. External
// instruments may end their notes.
void WsAbstractChannel::applyInputBypass()
{
    const auto input = PnStripGetInput(pelionDocument(), instID());
    const bool hearsPlayer = type() == WsChannelType::Audio && input.kind == PnStripInput::DeviceInputs;
    // An inactive audio channel with device inputs is cut right away. Other channels keep their
    // input while inactive until yieldInput is called.
    const bool isCut = !isActive() && (hearsPlayer || m_shared->hasYieldedInput);
    const bool isSilencedOnStage = isBypassingInput(InputBypass::Tuner) || isBypassingInput(InputBypass::Feedback);
    // Bypass and cut are separate states of the strip: the first follows the channel's setting
    // alone, the second combines the patch change with tuner and feedback. Ending one of them thus
    // does not cancel the other.
    PnStripSetInputBypassed(pelionDocument(), instID(), isBypassingInput(InputBypass::Setting));
    PnStripSetInputCut(pelionDocument(), instID(), isCut || isSilencedOnStage);
}

// ---- Meters ----

int WsAbstractChannel::numLevels() const { return isOutput() || isMaster() ? 2 : std::min(numChannels(), 2); }

namespace {

// Gives 0 for an index beyond the levels that the engine reports, so a meter may ask for a second
// level on a mono strip.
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

void WsAbstractChannel::clearLevels() { PnStripClearLevels(pelionDocument(), instID()); }

float WsAbstractChannel::msecProcessingDelay() const
{
    const double rate = PnAudioGetSampleRate();
    // Turns a delay in samples into milliseconds: 441 samples at 44100 Hz are 10 ms. The test
    // avoids a division by zero while there is no sample rate.
    return rate > 0 ? float(1000 * PnStripGetDelay(pelionDocument(), instID()) / rate) : 0;
}

// ---- Replacing the strip ----

void WsAbstractChannel::reset()
{
    // The flags are cleared before the strip is replaced, because setStrip, called in
    // replaceStrip, writes them into the new strip. Cleared afterwards, the new strip would still
    // be muted.
    m_shared->isMuted = false;
    m_shared->isSoloed = false;
    m_shared->setting->setSendsMutedForFeedback({});
    replaceStrip([this] {
        PnStripDelete(pelionDocument(), instID());
        return PnStripCreate(pelionDocument(), qint32(type()), index()) >= 0;
    });
}

void WsAbstractChannel::configureFromChannel(const WsAbstractChannel& channel)
{
    const UndoRegistrationDisabled disabled(m_document ? m_document->undoManager() : nullptr);
    // Input and output are read before the data of the other strip overwrites them. The channel
    // gets its own input back in any case, but its own output just when the copied data leaves it
    // without one.
    const auto input = PnStripGetInput(pelionDocument(), instID());
    const auto output = PnStripGetOutput(pelionDocument(), instID());
    // Name, icon and flags are taken over before replaceStrip, since setStrip writes them into the
    // strip after the data has been copied.
    setNameIsCustom(channel.name(), channel.isNameCustom());
    setColor(channel.color());
    setIconID(channel.iconID());
    m_shared->isMuted = channel.isMuted();
    m_shared->isSoloed = channel.isSoloed();
    m_shared->setting->setSendsMutedForFeedback(channel.m_shared->setting->sendsMutedForFeedback());
    replaceStrip([&] {
        PnStripSetData(pelionDocument(), instID(), PnStripGetData(pelionDocument(), channel.instID()), true);
        PnStripSetInput(pelionDocument(), instID(), input);
        if (PnStripGetOutput(pelionDocument(), instID()).kind == PnStripOutput::None)
            PnStripSetOutput(pelionDocument(), instID(), output);
        return true;
    });
}

// Runs the given replacement and then brings plug-in objects, observers and connected channels
// into line with the new strip. It returns false if the replacement fails; plug-in objects and
// strip state are then left alone, though the announced keys are still completed.
bool WsAbstractChannel::replaceStrip(const std::function<bool()>& replace)
{
    static constexpr std::array keys {
        "longVolume", "intPan", "expression", "muted", "soloed", "numChannels", "numUsedSendSlots"};
    // Describes what a slot holds, so that the state before and after can be compared. An empty
    // slot gives no value, and two empty slots count as equal.
    const auto kindOf = [this](int slot) {
        const auto insert = PnInsertGet(pelionDocument(), instID(), slot);
        return insert ? std::optional(std::tuple(insert->plugIn, insert->name, insert->configuration)) : std::nullopt;
    };
    // Stays set during the notifications below and is restored on each return, including the one
    // after a failure.
    const QScopedValueRollback changing(m_shared->isChangingPlugIns, true);
    std::vector<decltype(kindOf(0))> kinds;
    for (int slot = 0; slot < plugInSlotCount; ++slot)
        kinds.push_back(kindOf(slot));
    for (const char* key : keys)
        announceWillChange(key);
    const bool isReplaced = replace();
    for (int slot = 0; isReplaced && slot < plugInSlotCount; ++slot) {
        // A slot that holds the same plug-in in the same configuration keeps its object; the
        // others lose theirs.
        if (kindOf(slot) != kinds[size_t(slot)])
            m_shared->plugIns.remove(slot);
    }
    if (isReplaced)
        setStrip(instID());
    // Also sent after a failure, because each announced change needs its counterpart.
    for (const char* key : keys)
        announceDidChange(key);
    if (!isReplaced)
        return false;

    makeConnectedChannels();
    updateSignalFlowEverywhere(true);
    for (int slot = 0; slot < plugInSlotCount; ++slot) {
        // Slots that were empty before and still are need no notification. A slot that has been
        // emptied is still reported, thanks to the former kinds.
        if (kinds[size_t(slot)] || currentPlugInForSlot(slot))
            post(insertChangedNotification, {slot});
    }
    for (int slot = 0; slot < numSendSlots(); ++slot) {
        post(sendOutputChangedNotification, {slot});
        sendPropertyDidChange(slot);
    }
    if (m_shared->announcedEQSlot != noSlot)
        post(EQParamChangedNotification);
    post(numLevelsChangedNotification);
    post(latencyChangedNotification);
    plugInMappings::awakenAgain(self(this));
    return true;
}
