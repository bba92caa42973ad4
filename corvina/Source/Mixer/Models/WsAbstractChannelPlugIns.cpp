// The plug-ins in the slots of a channel.
#include <QFileInfo>
#include <QPointF>
#include <QScopedValueRollback>
#include <algorithm>

#include "corvina/Source/Mappings/SavedValues.h"
#include "corvina/Source/Mixer/Models/ChannelStripSetting.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/PlugInMappings.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Mixer/Models/WsKeyboardLayer.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "pelionpro/core/Files/PnProjectFiles.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/PlugIns/PnPlugInEditor.h"
#include "pelionpro/core/Strips/PnStrip.h"

namespace {

// For undo of a change of the instrument. The former name may be that of the strip's setting, so it does not follow from
// the instrument alone.
void restoreFollowedName(WsAbstractChannel& channel, const QString& name)
{
    // The undo steps that call this register their own way back, so the change of name must not
    // add another one.
    const UndoRegistrationDisabled disabled(channel.document() ? channel.document()->undoManager() : nullptr);
    if (!channel.isNameCustom())
        channel.setNameIsCustom(name, false);
}

// The name of the file that the strip's Playback plug-in plays; empty without one.
QString songOf(const WsAbstractChannel& channel)
{
    const auto instrument = channel.isSoftware() ? channel.currentPlugInForSlot(0) : nullptr;
    if (!channel.document() || !instrument || !instrument->isSong())
        return {};
    // Only the first file that the plug-in uses counts. Just the last suffix is cut off:
    // "My.Song.wav" gives "My.Song".
    const auto songs = PnPlugInUsedFiles(channel.document()->pelionDocument(), channel.instID(), 0);
    return songs.empty() ? QString() : QFileInfo(QString::fromStdString(songs.front())).completeBaseName();
}

}  // namespace

// ---- Slots ----

int WsAbstractChannel::numberOfSlots() const
{
    // Slots count from 0, and those below plugInSlotBase() are for the instrument. With a base of
    // 1 the result is plugInSlotCount, with a base of 0 it is one less, so both kinds of strip
    // have the same number of effect slots. The result 0 makes setCurrentPlugInIndexForSlot()
    // refuse every slot.
    return instID() < 0 || isMaster() ? 0 : plugInSlotCount - 1 + plugInSlotBase();
}

int WsAbstractChannel::numUsedPlugInSlots() const
{
    // The highest used slot plus one, not the number of plug-ins: with slots 0 and 3 in use the
    // result is 4. Callers that loop up to it must expect empty slots in between.
    return m_shared->plugIns.isEmpty() ? 0 : m_shared->plugIns.lastKey() + 1;
}

std::shared_ptr<DfPlugIn> WsAbstractChannel::currentPlugInForSlot(int slot) const
{
    return m_shared->plugIns.value(slot);
}

// Offers up to two entries for each plug-in of the catalogue: a plain one with configuration -1,
// and one for a special form. The form must suit the number of channels that arrive at this slot,
// so the list can differ between the slots of one strip.
QList<std::shared_ptr<DfPlugIn>> WsAbstractChannel::sortedPlugInsFromSlot(int slot) const
{
    const int inputs = PnInsertInputChannels(pelionDocument(), instID(), slot);
    const bool mayWiden = !isInput() && !isOutput();
    std::vector<std::pair<QString, std::shared_ptr<DfPlugIn>>> named;
    const auto offer = [&](qint32 index, qint32 configuration) {
        const auto plugIn = std::make_shared<DfPlugIn>(index, configuration);
        named.emplace_back(plugIn->menuName().toCaseFolded(), plugIn);
    };
    for (qint32 index = 0; index < PnPlugInCount(); ++index) {
        const auto& record = *PnPlugInRecordAt(index);
        // Slots below the base take only instruments, the others only effects.
        if (record.isInstrument != (slot < plugInSlotBase()) || !PnPlugInIsOffered(index))
            continue;
        const auto& forms = record.configurations;
        const auto keepsChannels = [&](const auto& form) { return form.inputs == inputs && form.outputs == inputs; };
        // An effect gets its plain entry only if one of its forms has as many inputs and outputs
        // as the slot has channels. Instruments are not held to this.
        if (record.isInstrument || std::ranges::any_of(forms, keepsChannels))
            offer(index, -1);
        // The special form of an instrument is the first one with more than one output bus. For an
        // effect it is the one from mono to stereo, which needs a slot with one channel in a strip
        // that is neither input nor output.
        const auto special = std::ranges::find_if(forms, [&](const auto& form) {
            return record.isInstrument ? form.outputBuses > 1
                                       : mayWiden && inputs == 1 && form.inputs == 1 && form.outputs == 2;
        });
        // An instrument whose very first form has several buses gets no second entry.
        if (special != forms.end() && (!record.isInstrument || special != forms.begin()))
            offer(index, qint32(special - forms.begin()));
    }
    // Entries with equal names stay in the order in which they were offered, the plain one before
    // the special one.
    std::ranges::stable_sort(named, {}, [](const auto& entry) -> const QString& { return entry.first; });
    QList<std::shared_ptr<DfPlugIn>> plugIns;
    for (const auto& entry : named)
        plugIns.append(entry.second);
    return plugIns;
}

bool WsAbstractChannel::setCurrentPlugInForSlot(const std::shared_ptr<DfPlugIn>& plugIn, int slot)
{
    return plugIn ? setCurrentPlugInIndexForSlot(plugIn->catalogueIndex(), slot, plugIn->configuration())
                  : setCurrentPlugInIndexForSlot(-1, slot);
}

// Sets the plug-in of a slot, or empties the slot if the index is negative. The result is false if
// the slot is out of range, if an instrument is meant for an effect slot or the reverse, or if the
// engine refuses. After a refusal the old data and the bypass are written back, and no undo step
// is registered.
bool WsAbstractChannel::setCurrentPlugInIndexForSlot(qint32 plugIn, int slot, qint32 configuration)
{
    const bool isForInstrument = slot < plugInSlotBase();
    if (slot < 0 || slot >= numberOfSlots() || (plugIn >= 0 && DfPlugIn(plugIn).isInstrument() != isForInstrument))
        return false;
    // Has to be read before the next line ends the comparison.
    const bool isOnlyCompared = PnInsertIsOnlyCompared(pelionDocument(), instID(), slot);
    setCompareActive(false);
    const auto old = PnInsertGetData(pelionDocument(), instID(), slot);
    // Emptying a slot that is empty, or that held a plug-in only for comparison, succeeds without
    // an undo step.
    if (plugIn < 0 && (old.empty() || isOnlyCompared))
        return true;
    const bool wasBypassed = parameter(kPnBypass + slot);
    // If only the outputs are different, or it has hung and is loaded anew, keep the settings and the mappings.
    const auto former = currentPlugInForSlot(slot);
    // Selecting the same plug-in in the same configuration again is a fresh start that loses
    // settings and mappings, unless the plug-in is stuck.
    const bool keepsSettings = former && plugIn >= 0 && former->catalogueIndex() == plugIn
        && (former->configuration() != configuration || PnPlugInIsStuck(pelionDocument(), instID(), slot));
    // While this is set, plugInDidChange() does not mark the strip's setting as changed.
    const QScopedValueRollback changing(m_shared->isChangingPlugIns, true);
    const bool isSet = keepsSettings ? PnInsertSetConfiguration(pelionDocument(), instID(), slot, configuration)
                                     : PnInsertSet(pelionDocument(), instID(), slot, plugIn, configuration);
    if (!isSet) {
        PnInsertSetData(pelionDocument(), instID(), slot, old);
        // The bypass is a parameter of the strip, at kPnBypass + slot, and is put back separately
        // from the plug-in's data.
        PnStripSetParam(pelionDocument(), instID(), -1, kPnBypass + slot, wasBypassed);
        return false;
    }
    if (!keepsSettings)
        plugInMappings::remove(self(this), slot);
    willEditStrip();
    // Must come before plugInReplaced(), which can rename the strip: the undo step records the
    // name that is current at this moment.
    registerPlugInUndo(slot, old, wasBypassed);
    plugInReplaced(slot);
    return true;
}

bool WsAbstractChannel::loadSettingFromFileForSlot(const QString& path, int slot)
{
    // The loader reports success with 0.
    return changeSettingForSlot(slot, [&] { return currentPlugInForSlot(slot)->loadSettingFromFile(path) == 0; });
}

bool WsAbstractChannel::chooseFileForSlot(const QString& path, int slot)
{
    const bool isLoaded = loadSettingFromFileForSlot(path, slot);
    if (isLoaded)
        PnDocumentDidChooseFile(pelionDocument(), path.toStdString());
    return isLoaded;
}

// The common path for loading a setting and for its undo. The load function runs only if the slot
// has a plug-in, so it may use currentPlugInForSlot() without a check of its own.
bool WsAbstractChannel::changeSettingForSlot(int slot, const std::function<bool()>& load)
{
    // A plug-in that is there only for comparison is first made a real part of the strip, before
    // the comparison ends.
    takeComparedPlugIn(slot);
    setCompareActive(false);
    const auto old = PnInsertGetData(pelionDocument(), instID(), slot);
    // Both are read before loading, which can change the song and the name. The old song is needed
    // below to tell whether the strip was named after it.
    const auto oldName = name(), oldSong = songOf(*this);
    if (slot < plugInSlotBase())
        savedValues::willReplaceSound(*this);
    {
        // The flag covers only the loading itself. It is back to its former value before
        // willEditStrip() is called.
        const QScopedValueRollback editing(ChannelStripSetting::of(*this).isEditing, true);
        if (!currentPlugInForSlot(slot) || !load())
            return false;
    }
    willEditStrip();
    const auto saved = savedValues::didReplaceSetting(*this, slot);
    registerUndo(
        [channel = self(this), slot, old, oldName, saved] {
            // Goes through changeSettingForSlot() again, which registers the step for redo. The
            // name comes after the setting, because loading the setting can rename the strip.
            channel->restoreSetting(slot, old);
            restoreFollowedName(*channel, oldName);
            savedValues::giveBack(saved);
        },
        tr("Load Setting"));
    // Again, as the strip was not marked as changed yet when its instrument loaded the setting.
    if (slot < plugInSlotBase())
        followPlugInWithName();
    // An imported song has given its strip a name that counts as the user's. Undo comes here, too.
    if (const auto song = songOf(*this); !song.isEmpty() && name() == oldSong) {
        // Reached only if the name is still that of the former song. A strip "Intro" that played
        // Intro.wav and now plays Verse.wav becomes "Verse", while one called "Drums" keeps its
        // name. The custom flag is passed on unchanged.
        const UndoRegistrationDisabled disabled(m_document ? m_document->undoManager() : nullptr);
        setNameIsCustom(song, isNameCustom());
    }
    return true;
}

void WsAbstractChannel::takeComparedPlugIn(int slot)
{
    if (!PnInsertIsOnlyCompared(pelionDocument(), instID(), slot))
        return;
    // Hands over the data and bypass from before the comparison, so that undo leads back to the
    // plug-in that was there then, not to the compared one.
    const auto [old, wasBypassed] = PnInsertTakeCompared(pelionDocument(), instID(), slot);
    willEditStrip();
    plugInMappings::remove(self(this), slot);
    registerPlugInUndo(slot, old, wasBypassed);
}

void WsAbstractChannel::restoreSetting(int slot, const std::vector<uint8_t>& data)
{
    changeSettingForSlot(slot, [&] {
        const bool isRestored = PnPlugInRestoreSetting(pelionDocument(), instID(), slot, data);
        // Called even if the engine could not restore the setting; the result still decides
        // whether an undo step is registered.
        currentPlugInForSlot(slot)->settingChanged();
        return isRestored;
    });
}

// Undo and redo of a changed plug-in both run through here: each call first registers the state
// that it is about to overwrite.
void WsAbstractChannel::setPlugInData(int slot, const std::vector<uint8_t>& data, bool isBypassed)
{
    willEditStrip();
    const auto old = PnInsertGetData(pelionDocument(), instID(), slot);
    const bool wasBypassed = parameter(kPnBypass + slot);
    registerPlugInUndo(slot, old, wasBypassed);
    const QScopedValueRollback changing(m_shared->isChangingPlugIns, true);
    PnInsertSetData(pelionDocument(), instID(), slot, data);
    PnStripSetParam(pelionDocument(), instID(), -1, kPnBypass + slot, isBypassed);
    plugInReplaced(slot);
}

void WsAbstractChannel::registerPlugInUndo(int slot, const std::vector<uint8_t>& old, bool wasBypassed)
{
    registerUndo(
        [channel = self(this), slot, old, wasBypassed, oldName = name()] {
            // Replacing the plug-in can rename the strip, so the old name is put back last.
            channel->setPlugInData(slot, old, wasBypassed);
            restoreFollowedName(*channel, oldName);
        },
        tr("Change Plug-in"));
}

void WsAbstractChannel::plugInReplaced(int slot)
{
    // Without this, updatePlugIns() would find an object for the slot and keep it. Removing it
    // first gives the new plug-in an object of its own.
    m_shared->plugIns.remove(slot);
    updatePlugIns();
    slotDidChange(slot);
    plugInMappings::awakenAgain(self(this));
}

void WsAbstractChannel::slotDidChange(int slot)
{
    post(insertChangedNotification, {slot});
    post(latencyChangedNotification);
    // Only an instrument gives the strip its name, so effects do not touch it.
    if (slot < plugInSlotBase())
        followPlugInWithName();
}

void WsAbstractChannel::plugInsDidReload()
{
    // The objects stay the same here and just read their state again, so pointers to them remain
    // valid.
    for (const auto& plugIn : std::as_const(m_shared->plugIns))
        plugIn->readAgain();
    updateInstrument();
    plugInMappings::awakenAgain(self(this));
}

// Reads the plug-ins from the strip. Known plug-ins keep their objects.
void WsAbstractChannel::updatePlugIns()
{
    // Has to be announced before the map changes, as numUsedPlugInSlots is worked out from it.
    announceWillChange("numUsedPlugInSlots");
    for (int slot = 0; slot < numberOfSlots(); ++slot) {
        if (!PnInsertGet(pelionDocument(), instID(), slot))
            m_shared->plugIns.remove(slot);
        else if (!m_shared->plugIns.contains(slot))
            m_shared->plugIns[slot] = std::make_shared<DfPlugIn>(self(m_shared->channels.front()), slot);
        else
            m_shared->plugIns[slot]->readAgain();  // its number of channels may have changed
    }
    announceDidChange("numUsedPlugInSlots");
    updateInstrument();

    const int slotOfEQ = slotOfPlugInWithID(kPnChannelEQ);
    const auto EQ = currentPlugInForSlot(slotOfEQ);
    // Both are compared: the same EQ may have moved to another slot, or another EQ may have taken
    // the same slot. The announced one is held weakly, so it is not kept alive by this.
    if (slotOfEQ != m_shared->announcedEQSlot || EQ != m_shared->announcedEQ.lock()) {
        m_shared->announcedEQSlot = slotOfEQ;
        m_shared->announcedEQ = EQ;
        post(EQChangedNotification);
    }
}

// Updates everything that depends on the instrument in the first slot.
void WsAbstractChannel::updateInstrument()
{
    const bool ignoresKeys = ignoresMIDIInput();
    // Stores the new value and returns the former one in one step, so the keyboard layer is told
    // only if the value differs.
    if (m_channelEngine->ignoresMIDIInput.exchange(ignoresKeys) != ignoresKeys)
        keyboardLayerChanged();

    auto instrument = isSoftware() ? currentPlugInForSlot(0) : nullptr;
    // An instrument with a single output bus counts as none here. Replacing one such instrument
    // with another therefore does not update the auxes.
    if (instrument && instrument->numOutputBusses() < 2)
        instrument = nullptr;
    if (change("multiOutputInstrument", m_shared->multiOutputInstrument, instrument))
        updateFedAuxes();
}

ObjectRef WsAbstractChannel::multiOutputInstrumentValue() const { return multiOutputInstrument(); }

void WsAbstractChannel::plugInDidChange(int slot)
{
    updateInstrument();
    post(insertChangedNotification, {slot});
    // An instrument is loaded some time after it was selected, and the selection has already been recorded as a change.
    // The strip may have been saved since.
    if (auto& setting = ChannelStripSetting::of(*this);
        !setting.isDirty() && !m_shared->isChangingPlugIns && !PnSamplerInstrumentsAreArriving())
        setting.didChange(*this);
    if (slot == m_shared->announcedEQSlot)
        post(EQParamChangedNotification);
    if (slot < plugInSlotBase())
        followPlugInWithName();
}

void WsAbstractChannel::plugInParameterDidChange(int slot)
{
    // Unlike in plugInDidChange(), this is not held back while plug-ins are being changed.
    ChannelStripSetting::of(*this).didChange(*this);
    if (slot == m_shared->announcedEQSlot)
        post(EQParamChangedNotification);
}

void WsAbstractChannel::setPlugInBypassedForSlot(bool bypasses, int slot)
{
    // Bypassing a compared plug-in means keeping it, so it is taken over before the comparison
    // ends.
    takeComparedPlugIn(slot);
    setCompareActive(false);
    const auto plugIn = currentPlugInForSlot(slot);
    // Without a real change there is no undo step.
    if (!plugIn || plugIn->isBypass() == bypasses)
        return;
    willEditStrip();
    const QScopedValueRollback editing(ChannelStripSetting::of(*this).isEditing, true);
    // The step calls this method with the opposite value, and that call registers redo in turn.
    registerUndo([channel = self(this), bypasses, slot] { channel->setPlugInBypassedForSlot(!bypasses, slot); },
        tr("Bypass Plug-in"));
    plugIn->setBypass(bypasses);
    savedValues::didEditStrip(*this, BaseplateParameter::Bypass + slot);
}

void WsAbstractChannel::followPlugInWithName()
{
    // A name that comes from the strip's setting stays until the strip differs from that setting.
    // After that the strip follows its instrument again.
    const bool isNamedAfterSetting = !channelStripTitle().isEmpty() && !isChannelStripDirty();
    if (!isSoftware() || isNameCustom() || isNamedAfterSetting)
        return;
    const auto instrument = currentPlugInForSlot(0);
    const bool isSong = instrument && instrument->isSong();
    // The name is tried in this order: the song, or the file name of the instrument's setting;
    // then the instrument's short or menu name; at last the strip's own label. A sampler without a
    // setting skips the instrument's name and gets the label.
    auto name =
        isSong ? songOf(*this) : QFileInfo(instrument ? instrument->settingName() : QString()).completeBaseName();
    if (name.isEmpty() && instrument && !instrument->isSampler())
        name = instrument->shortName().isEmpty() ? instrument->menuName() : instrument->shortName();
    // Undo of the instrument restores the name.
    const UndoRegistrationDisabled disabled(m_document ? m_document->undoManager() : nullptr);
    setNameIsCustom(name.isEmpty() ? labelAbbreviated(false) : name, false);
}

// ---- Moving and copying ----

bool WsAbstractChannel::accepts(
    const std::shared_ptr<DfPlugIn>& plugIn, const WsAbstractChannel& origin, int slot) const
{
    // The plug-in must still be in its slot of the origin, as it may have been replaced since the
    // caller got it. Instruments go only to instrument slots and effects only to effect slots.
    return plugIn && origin.currentPlugInForSlot(plugIn->slot()) == plugIn && slot >= 0 && slot < numberOfSlots()
        && (plugIn->slot() < origin.plugInSlotBase()) == (slot < plugInSlotBase());
}

bool WsAbstractChannel::movePlugInToChannelSlotReplacing(const std::shared_ptr<DfPlugIn>& plugIn,
    const std::shared_ptr<WsAbstractChannel>& channel, int slot, bool replacing)
{
    if (!channel || channel->document() != document() || !channel->accepts(plugIn, *this, slot))
        return false;
    const PnSlot from {instID(), plugIn->slot()}, to {channel->instID(), slot};
    if (from == to)
        return true;
    // A plug-in that is only compared is copied while the comparison still runs, since its own
    // slot goes back to the former state afterwards.
    if (PnInsertIsOnlyCompared(pelionDocument(), instID(), from.slot)) {
        const bool isCopied = copyPlugInToChannelSlotReplacing(plugIn, channel, slot, replacing);
        setCompareActive(false);
        return isCopied;
    }
    setCompareActive(false);
    channel->setCompareActive(false);
    const QScopedValueRollback changing(m_shared->isChangingPlugIns, true);
    const QScopedValueRollback changingTarget(channel->m_shared->isChangingPlugIns, true);
    // The target is emptied before the move is planned, so that the plan finds the slot free.
    if (replacing)
        channel->setCurrentPlugInIndexForSlot(-1, slot);
    // The plan lists all the moves needed, including those that make room at the target. No plan
    // means that nothing can be moved, and the result is false.
    const auto moves = PnInsertPlanMove(pelionDocument(), from, to, channel->numberOfSlots());
    if (moves)
        movePlugIns(*moves, channel);
    return moves.has_value();
}

bool WsAbstractChannel::copyPlugInToChannelSlotReplacing(const std::shared_ptr<DfPlugIn>& plugIn,
    const std::shared_ptr<WsAbstractChannel>& channel, int slot, bool replacing)
{
    if (!channel || !channel->accepts(plugIn, *this, slot))
        return false;
    if (replacing && channel->currentPlugInForSlot(slot) == plugIn)
        return true;
    // Read first, because the lines below can change the source too if both slots are in the same
    // strip.
    const auto data = PnInsertGetData(pelionDocument(), instID(), plugIn->slot());
    const bool isBypassed = parameter(kPnBypass + plugIn->slot());
    channel->setCompareActive(false);
    const QScopedValueRollback changing(m_shared->isChangingPlugIns, true);
    const QScopedValueRollback changingTarget(channel->m_shared->isChangingPlugIns, true);
    if (replacing)
        channel->setCurrentPlugInIndexForSlot(-1, slot);
    // Without an origin the plan only makes room at the slot. It may be empty if the slot is free
    // already.
    const auto moves =
        PnInsertPlanMove(channel->pelionDocument(), std::nullopt, {channel->instID(), slot}, channel->numberOfSlots());
    if (!moves)
        return false;
    if (!moves->empty())
        channel->movePlugIns(*moves, channel);
    channel->setPlugInData(slot, data, isBypassed);
    // Comes last to replace the names that the steps above gave to the action.
    channel->setActionName(tr("Copy Plug-in"));
    return true;
}

void WsAbstractChannel::movePlugIns(
    const std::vector<PnSlotMove>& moves, const std::shared_ptr<WsAbstractChannel>& other)
{
    rearrangePlugIns(moves, other);
    // The mappings follow the same moves, once the plug-ins are in their new slots.
    plugInMappings::applyTransform(moves, self(this), other);
    setActionName(tr("Move Plug-in"));
}

void WsAbstractChannel::rearrangePlugIns(
    const std::vector<PnSlotMove>& moves, const std::shared_ptr<WsAbstractChannel>& other)
{
    // The way back swaps the ends of each move: 2 to 5 becomes 5 to 2. Undo calls this method with
    // it, which registers redo in the same way.
    auto back = moves;
    for (auto& move : back)
        std::swap(move.from, move.to);
    willEditStrip();
    other->willEditStrip();
    registerUndo(
        [channel = self(this), back, other, oldName = name(), oldNameOfOther = other->name()] {
            channel->rearrangePlugIns(back, other);
            restoreFollowedName(*channel, oldName);
            restoreFollowedName(*other, oldNameOfOther);
        },
        tr("Move Plug-in"));
    const QScopedValueRollback changing(m_shared->isChangingPlugIns, true);
    const QScopedValueRollback changingOther(other->m_shared->isChangingPlugIns, true);
    PnInsertRearrange(pelionDocument(), moves);

    const auto channelAt = [&](PnSlot at) { return at.instance == instID() ? this : other.get(); };
    std::vector<std::shared_ptr<DfPlugIn>> plugIns;
    // All objects are taken out before the first one is put in. With the moves 1 to 2 and 2 to 3,
    // moving them one by one would overwrite the object in slot 2 before it was taken.
    for (const auto& move : moves)
        plugIns.push_back(channelAt(move.from)->m_shared->plugIns.take(move.from.slot));
    for (size_t i = 0; i < moves.size(); ++i) {
        const auto& shared = channelAt(moves[i].to)->m_shared;
        // The object is told its new strip and slot and stays the same object, so whoever holds it
        // can go on using it.
        plugIns[i]->didMove(self(shared->channels.front()), moves[i].to.slot);
        shared->plugIns.insert(moves[i].to.slot, plugIns[i]);
    }
    updatePlugIns();
    if (other->instID() != instID())
        other->updatePlugIns();
    for (const auto& [from, to] : moves) {
        // A slot that is left and filled again is announced only as a target. For 1 to 2 and 2 to
        // 3, slot 1 is announced as left, then 2 and 3 as filled.
        if (std::ranges::find(moves, from, &PnSlotMove::to) == moves.end())
            channelAt(from)->slotDidChange(from.slot);
        channelAt(to)->slotDidChange(to.slot);
    }
}

// ---- The EQ, and audio files ----

bool WsAbstractChannel::ignoresMIDIInput() const
{
    const auto plugIn = currentPlugInForSlot(0);
    // A song plays from its file, so keyboards() returns none for such a strip even if it has a
    // layer.
    return plugIn && plugIn->isSong();
}

QList<int> WsAbstractChannel::keyboards() const
{
    const auto layer = keyboardLayer();
    return layer && !ignoresMIDIInput() ? layer->keyboards() : QList<int>();
}

bool WsAbstractChannel::hasTuning() const
{
    const auto plugIn = currentPlugInForSlot(0);
    return plugIn && plugIn->hasTuning();
}

int WsAbstractChannel::slotOfPlugInWithID(qint32 plugInID) const
{
    // Returns the first match. Slots in between can be empty, hence the check for null.
    for (int slot = 0; slot < numUsedPlugInSlots(); ++slot) {
        if (const auto plugIn = currentPlugInForSlot(slot); plugIn && plugIn->plugInID() == plugInID)
            return slot;
    }
    return noSlot;
}

int WsAbstractChannel::slotForEQCreateIfMissing(bool createIfMissing)
{
    const int existing = slotOfPlugInWithID(kPnChannelEQ);
    if (existing != noSlot || !createIfMissing)
        return existing;
    // Looks for the first free effect slot. If all are taken, the loop ends at a slot beyond the
    // last one, which setCurrentPlugInIndexForSlot() refuses, and the result is noSlot.
    int slot = plugInSlotBase();
    while (currentPlugInForSlot(slot))
        ++slot;
    // The catalogue is searched because a plug-in is set by its index, while the EQ is known by
    // its ID.
    for (qint32 index = 0; index < PnPlugInCount(); ++index) {
        if (DfPlugIn(index).plugInID() == kPnChannelEQ)
            return setCurrentPlugInIndexForSlot(index, slot) ? slot : noSlot;
    }
    return noSlot;
}

QList<QPointF> WsAbstractChannel::EQPathPointsForSlot(int slot) const
{
    QList<QPointF> points;
    for (const auto& point : PnPlugInCurve(pelionDocument(), instID(), slot, 0))
        points.append({point.x, point.y});
    return points;
}

bool WsAbstractChannel::canLoadAudioFileAtPath(const QString& path) const
{
    const QFileInfo file(path);
    // Files can be loaded only into a Playback plug-in that is already in the strip; none is added
    // for them. The case of the suffix does not matter.
    return slotOfPlugInWithID(kPnPlayback) != noSlot && file.isFile()
        && DfPlugIn::supportedPlaybackFileExtensions().contains(file.suffix(), Qt::CaseInsensitive);
}

bool WsAbstractChannel::loadAudioFileAtPath(const QString& path)
{
    // The check comes first, so noSlot is not passed on as a slot.
    return canLoadAudioFileAtPath(path) && chooseFileForSlot(path, slotOfPlugInWithID(kPnPlayback));
}
