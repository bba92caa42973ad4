/*
 * Resolves a channel, a slot and a parameter index to a plug-in and passes questions about values,
 * limits and texts on to it. cachePlugIn() keeps a weak pointer to the plug-in, renewed when the
 * channel or the slot is set and when the channel reports a change of that slot. The queries go
 * through plugIn(), which is null while the mapping sleeps, so they have a fallback such as 0 or
 * an empty text. Archives hold the slot and a lasting name of the control, from which
 * initWithCoder() finds the parameter's number again.
 */
#include "corvina/Source/Mappings/Channel/WsPlugInParameterMapping.h"

#include <algorithm>

#include "corvina/Source/Foundation/WsTypeAdditions.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "frameworks/KxDSP/Loops/Loopback.h"
#include "pelionpro/core/PlugIns/PnLv2PlugIns.h"
#include "platform/base/Log.h"
#include "platform/midi/Midi.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/observing/NotificationCenter.h"

std::shared_ptr<WsPlugInParameterMapping> WsPlugInParameterMapping::parameterMappingWithChannelSlotParameterIndex(
    const std::shared_ptr<WsAbstractChannel>& channel, int slot, int32_t parameterIndex)
{
    return make<WsPlugInParameterMapping>(channel, slot, parameterIndex);
}

std::shared_ptr<WsPlugInParameterMapping> WsPlugInParameterMapping::parameterMappingWithChannelPlugInParameterIndex(
    const std::shared_ptr<WsAbstractChannel>& channel, const std::shared_ptr<DfPlugIn>& plugIn, int32_t parameterIndex)
{
    return make<WsPlugInParameterMapping>(channel, plugIn, parameterIndex);
}

WsPlugInParameterMapping::WsPlugInParameterMapping(
    const std::shared_ptr<WsAbstractChannel>& channel, int slot, int32_t parameterIndex)
    : WsAbstractChannelParameterMapping(channel, parameterIndex), m_slot(slot)
{
    satisfied(slot >= 0, "newSlot >= 0");
    // A virtual call from a constructor does not reach subclasses, so a readPlugIn() overridden
    // there first runs at a later lookup.
    cachePlugIn();
}

// Takes the plug-in as given, without a lookup in the channel. For null the slot stays 0.
WsPlugInParameterMapping::WsPlugInParameterMapping(
    const std::shared_ptr<WsAbstractChannel>& channel, const std::shared_ptr<DfPlugIn>& plugIn, int32_t index)
    : WsAbstractChannelParameterMapping(channel, index), m_plugIn(plugIn)
{
    if (satisfied(plugIn != nullptr, "newPlugIn"))
        m_slot = plugIn->slot();
}

// Written out because atomics have no copy constructor. m_hasToldMissing is left out, so a copy
// logs a missing plug-in anew.
WsPlugInParameterMapping::WsPlugInParameterMapping(const WsPlugInParameterMapping& other)
    : WsAbstractChannelParameterMapping(other),
      WsPlugInBasedParameterMapping(other),
      m_slot(other.m_slot.load()),
      m_plugIn(other.m_plugIn),
      m_storedControl(other.m_storedControl)
{
}

std::shared_ptr<WsMutablePlugInParameterMapping> WsPlugInParameterMapping::mutableCopy() const
{
    return construct<WsMutablePlugInParameterMapping>(*this);
}

std::shared_ptr<WsMapping> WsPlugInParameterMapping::copyForChannelAndSlot(
    const std::shared_ptr<WsAbstractChannel>& channel, int slot) const
{
    // The cast is unchecked: copyForChannel() must give an object of this class or a subclass.
    const auto moved = std::static_pointer_cast<WsPlugInParameterMapping>(copyForChannel(channel));
    // Follows the change of channel, so that this lookup is made in the new one.
    moved->storeSlot(slot);
    return moved;
}

// ---- Finding the plug-in ----

void WsPlugInParameterMapping::storeChannel(const std::shared_ptr<WsAbstractChannel>& channel)
{
    // Must come first, as cachePlugIn() asks channel() for the plug-in.
    WsAbstractChannelParameterMapping::storeChannel(channel);
    cachePlugIn();
}

void WsPlugInParameterMapping::storeSlot(int slot)
{
    m_slot = slot;
    cachePlugIn();
}

void WsPlugInParameterMapping::storePlugIn(const std::shared_ptr<DfPlugIn>& plugIn)
{
    // storeSlot() also caches what the channel has in that slot. The given plug-in must therefore
    // be stored afterwards, or the lookup would replace it. Null leads to slot 0 and no plug-in.
    storeSlot(plugIn ? plugIn->slot() : 0);
    m_plugIn = std::weak_ptr(plugIn);
}

// Runs readPlugIn() before it publishes the pointer, so that a thread that gets the new plug-in
// from plugIn() also finds the data copied from it. A sleeping mapping still gets the pointer, but
// reads nothing. Without a channel or a plug-in the pointer becomes empty.
void WsPlugInParameterMapping::cachePlugIn()
{
    const auto strip = channel();
    const auto found = strip ? strip->currentPlugInForSlot(m_slot) : nullptr;
    if (found && isAwakeInChannel())
        readPlugIn(*found);
    m_plugIn = std::weak_ptr(found);
}

void WsPlugInParameterMapping::readPlugIn(DfPlugIn& plugIn) { plugIn.shareParam(index()); }

void WsPlugInParameterMapping::followChannel(const std::shared_ptr<WsAbstractChannel>& channel)
{
    // The slot may have changed while nothing was observed.
    cachePlugIn();
    // The block holds a bare this, so the observation must not outlive the mapping.
    keepWhileAwake(NotificationCenter::defaultCenter().addObserver(
        WsAbstractChannel::insertChangedNotification, channel, [this](const WsAbstractChannel::SlotChange& change) {
            // Compares with the slot at the time of the change, so storeSlot() needs no new
            // observer.
            if (change.slot != m_slot)
                return;
            // Both texts come from the plug-in: observers must be told before cachePlugIn()
            // exchanges it, while the old texts can still be read.
            willChange("name");
            willChange("targetName");
            cachePlugIn();
            didChange("targetName");
            didChange("name");
        }));
}

// Logs once for each time that the plug-in goes missing: exchange() returns false only for the
// first caller, and finding a plug-in resets the flag. A sleeping mapping leaves the flag alone.
std::shared_ptr<DfPlugIn> WsPlugInParameterMapping::plugInForText() const
{
    auto found = plugIn();
    if (found)
        m_hasToldMissing = false;
    else if (isAwakeInChannel() && !m_hasToldMissing.exchange(true))
        logText("plugIn set to nil. Danger! This probably belong to a deallocated document.");
    return found;
}

// ---- Values ----

int32_t WsPlugInParameterMapping::midiStatus() const
{
    if (slot() == -1)
        logText("Plug-in mapping to base-plate slot");
    return midi::SetParameter;
}

// Without a plug-in no flag is set, so the three queries below are then false. They call this
// virtual method, so a subclass that overrides it changes them too.
uint32_t WsPlugInParameterMapping::controlFlags() const
{
    const auto target = plugIn();
    return target ? target->controlFlags(index()) : 0;
}

bool WsPlugInParameterMapping::readOnly() const { return controlFlags() & ControlFlag::ReadOnly; }
bool WsPlugInParameterMapping::wantsFastUpdate() const { return controlFlags() & ControlFlag::FastUpdate; }

bool WsPlugInParameterMapping::needsMomentaryFeedback() const
{
    return controlFlags() & ControlFlag::Momentary;
}

int32_t WsPlugInParameterMapping::actualLongValue() const
{
    const auto target = plugIn();
    return target ? target->longValueOfParam(index()) : 0;
}

// Goes from the strongest reason to the weakest; the order of the cases matters.
int32_t WsPlugInParameterMapping::currentValueToSave() const
{
    const auto target = plugIn();
    // A null name means that the plug-in does not have this parameter. Asking for its value would
    // replace the saved one by a meaningless number.
    if (!target || !target->isLoaded() || target->paramName(index()).isNull())
        return savedValue();
    // Before the held value, so that this cannot save a recording either.
    if (isRecordOfLooper())
        return 0;
    if (const auto value = heldValueReturnsTo())
        return *value;
    // A song saved with 1 that has ended by itself has the value 0 here, and 1 is saved again.
    // After setWasSwitchedOff(true), 0 is saved. A negative saved value becomes 0.
    const int32_t value = needsMomentaryFeedback() ? 0 : actualLongValue();
    return value == 0 && isPlayOfSong() && !target->wasSongSwitchedOff() ? std::max(savedValue(), 0) : value;
}

// Does nothing for parameters other than Play. The flag is kept in the plug-in, where
// currentValueToSave() of another mapping to it finds it too.
void WsPlugInParameterMapping::setWasSwitchedOff(bool wasSwitchedOff)
{
    if (const auto target = index() == LoopPlugIn::Play ? plugIn() : nullptr)
        target->setSongSwitchedOff(wasSwitchedOff);
}

bool WsPlugInParameterMapping::isRecordOfLooper() const
{
    const auto target = plugIn();
    // The index alone is not enough, as the same number is another parameter in other plug-ins.
    return target && target->plugInID() == kPnLoopback && index() == Loopback::Record;
}

bool WsPlugInParameterMapping::isPlayOfSong() const
{
    const auto target = plugIn();
    return target && target->isSong() && index() == LoopPlugIn::Play;
}

// The 0 for a missing plug-in also makes canConvertStringValue() false.
int32_t WsPlugInParameterMapping::maxLongValue() const
{
    const auto target = plugIn();
    return target ? target->valueLimitOfParam(index()) : 0;
}

int32_t WsPlugInParameterMapping::defaultLongValue() const
{
    const auto target = plugIn();
    return target ? target->defaultLongValueOfParam(index()) : 0;
}

std::optional<WsController> WsPlugInParameterMapping::generateController() const
{
    const auto target = plugIn();
    return target && target->isLoaded() ? WsParameterMapping::generateController() : std::nullopt;
}

// ---- Texts ----

QString WsPlugInParameterMapping::targetName() const
{
    const auto target = plugIn();
    return target ? target->shortName() : QString();
}

QString WsPlugInParameterMapping::name() const
{
    const auto target = plugIn();
    const auto name = target ? target->paramName(index()) : QString();
    // Tests for null, not for empty: a parameter whose name is an empty text keeps it.
    return name.isNull() ? missingName() : name;
}

QString WsPlugInParameterMapping::stringForLongValue(int32_t value) const
{
    const auto target = plugInForText();
    return target ? target->stringValueOfParamWithValue(index(), value) : QString();
}

QString WsPlugInParameterMapping::stringValue() const
{
    // With both limits at 5, the text is that of 5, whatever the parameter's value is. Equal
    // limits that nobody set do not count.
    const bool hasOneValue = rangeLow() == rangeHigh() && (isRangeLowSet() || isRangeHighSet());
    // Uses the actual value, as longValue() would show 0 for each momentary mapping.
    return stringForLongValue(hasOneValue ? rangeLow() : actualLongValue());
}

std::optional<int32_t> WsPlugInParameterMapping::longValueForString(const QString& string) const
{
    const auto target = plugInForText();
    return target ? target->longValueOfParamForString(index(), string) : std::nullopt;
}

// ---- Equality and archives ----

bool WsPlugInParameterMapping::isEqual(const Object& other) const
{
    // The cast accepts subclasses too, so the kind of mapping is not compared here.
    return dynamic_cast<const WsPlugInParameterMapping*>(&other) && WsAbstractChannelParameterMapping::isEqual(other);
}

void WsPlugInParameterMapping::encodeWithCoder(Coder& coder) const
{
    WsAbstractChannelParameterMapping::encodeWithCoder(coder);
    encodeLongForKey(coder, m_slot, "slot");
    const auto target = plugIn();
    // A name that was read from an archive is written back unchanged, even while the plug-in is
    // missing. Only a mapping without one asks the plug-in, which must be loaded to know it.
    const bool isNew = m_storedControl.isEmpty() && target && target->isLoaded();
    const auto control = isNew ? target->lastingNameOfParam(index()) : m_storedControl;
    if (!control.isEmpty())
        coder.encodeObjectForKey(control, "control");
}

std::shared_ptr<Object> WsPlugInParameterMapping::initWithCoder(Coder& coder)
{
    // Read before the base class, so that a lookup made while that sets the channel uses the right
    // slot.
    m_slot = decodeLongForKey(coder, "slot");
    const auto self = WsAbstractChannelParameterMapping::initWithCoder(coder);
    m_storedControl = coder.decodeObjectForKey("control").toString();
    // The name decides, not the archived index: the control may have another number now. Without a
    // match, index, name and saved value stay as they were read.
    if (const auto control = PnLv2ControlOf(m_storedControl.toStdString(), index())) {
        setParameterIndex(control->number);
        const auto name = QString::fromStdString(control->name);
        // With another range, the plug-in's own settings have the right value.
        setHasSavedValue(hasSavedValue() && name == m_storedControl);
        // Only now, as the comparison above needs the archived name.
        m_storedControl = name;
    }
    return self;
}
