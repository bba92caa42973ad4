/*
 * Holds the place of a plug-in, a channel and a slot, and connects the data sources of a derived
 * mapping while it is awake. The channel's ID is what gets archived and compared; the channel
 * itself is a weak reference set at run time. Derived classes supply the connecting and
 * disconnecting, and the code here decides when each happens.
 */
#include "corvina/Source/Mappings/Lists/WsDataSourceBasedParameterMapping.h"

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Foundation/WsTypeAdditions.h"
#include "corvina/Source/Mappings/MappingEvents.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "frameworks/KxDSP/KxDSPDataSources.h"
#include "platform/base/Log.h"
#include "platform/base/MainThread.h"
#include "platform/model/archives/Coder.h"

// Connects nothing yet, since reconnectDataSource() belongs to the derived class, which is not
// constructed at this point.
WsDataSourceBasedParameterMapping::WsDataSourceBasedParameterMapping(
    const std::shared_ptr<WsAbstractChannel>& channel, int slot)
    : m_slot(slot)
{
    satisfied(channel != nullptr, "newChannel");
    storeChannel(channel);
}

// The observation is not copied, so a copy does not follow changes of the insert until it is
// awakened itself.
WsDataSourceBasedParameterMapping::WsDataSourceBasedParameterMapping(const WsDataSourceBasedParameterMapping& other)
    : WsChannelBasedParameterMapping(other),
      WsPlugInBasedParameterMapping(other),
      m_channelID(other.m_channelID),
      m_channel(other.m_channel),
      m_slot(other.slot())
{
}

void WsDataSourceBasedParameterMapping::awakeInChannel(const std::shared_ptr<WsAbstractChannel>& channel)
{
    m_channel = std::weak_ptr(channel);
    reconnectDataSource();
    m_insertObservation = NotificationCenter::defaultCenter().addObserver(
        WsAbstractChannel::insertChangedNotification, channel, [this, connected = std::weak_ptr(plugIn())]() mutable {
            // The lambda remembers the plug-in it last saw. If the slot goes from A to B, B is
            // stored and the sources are renewed; a notification that leaves A in place does
            // nothing.
            if (const auto now = plugIn(); std::exchange(connected, now).lock() != now)
                reconnectDataSource();
        });
}

void WsDataSourceBasedParameterMapping::sleepInChannel()
{
    // Ends the observation first, so that no change reconnects the sources during the shutdown.
    // The channel goes last, as plugIn() needs it.
    m_insertObservation = {};
    disconnectDataSource();
    m_channel = std::weak_ptr<WsAbstractChannel>();
}

void WsDataSourceBasedParameterMapping::reloadForEvent(
    const QString& event, const std::shared_ptr<WsDataSourceBasedParameterMapping>& mapping)
{
    if (event != ListEvent::reloadDataSource)
        return;
    callOnMainThread([weak = std::weak_ptr(mapping)] {
        if (const auto reloaded = weak.lock())
            reloaded->reconnectDataSource();
    });
}

void WsDataSourceBasedParameterMapping::storeChannel(const std::shared_ptr<WsAbstractChannel>& channel)
{
    m_channel = std::weak_ptr(channel);
    // Without a channel the last ID is kept.
    if (channel)
        m_channelID = channel->channelID();
}

void WsDataSourceBasedParameterMapping::storeSlot(int slot)
{
    // Has to happen before the slot changes, while plugIn() still finds the old plug-in.
    disconnectDataSource();
    m_slot = slot;
    reconnectDataSource();
}

std::shared_ptr<DfPlugIn> WsDataSourceBasedParameterMapping::plugIn() const
{
    const auto strip = channel();
    return strip ? strip->currentPlugInForSlot(m_slot) : nullptr;
}

NotificationCenter* WsDataSourceBasedParameterMapping::workspaceCenter() const
{
    const auto strip = channel();
    const auto* document = strip ? strip->document() : nullptr;
    return document ? &document->corvinaEngine()->workspaceCenter() : nullptr;
}

void WsDataSourceBasedParameterMapping::switchOn(KxDSPDataSource* source) const
{
    if (!source)
        return;
    KxDSPDataSource::setPost([](NotificationCenter& center, NotificationName<> name, const KxDSPDataSource* sender) {
        center.post(name, NotificationSender::engineObject(sender));
    });
    // The centre is set before data is requested, so that the first notification already has its
    // destination.
    source->setNotificationCenter(workspaceCenter());
    source->setShouldProvideData(true);
}

void WsDataSourceBasedParameterMapping::switchOff(KxDSPDataSource* source)
{
    if (source)
        source->setShouldProvideData(false);
}

bool WsDataSourceBasedParameterMapping::hasSamePlace(const WsDataSourceBasedParameterMapping& other) const
{
    return slot() == other.slot() && ObjectRef(channelID()) == ObjectRef(other.channelID());
}

// Uses the same two values as hasSamePlace(), so equal places have equal hashes. Different ones
// may collide: 10 + 2 equals 11 + 1.
size_t WsDataSourceBasedParameterMapping::hashOfPlace() const { return qHash(ObjectRef(channelID())) + size_t(slot()); }

void WsDataSourceBasedParameterMapping::encodePlace(Coder& coder) const
{
    coder.encodeObjectForKey(channelID(), "channelID");
    encodeLongForKey(coder, m_slot, "slot");
}

void WsDataSourceBasedParameterMapping::decodePlace(Coder& coder, const char* className)
{
    // Restores the ID and slot without connecting; the channel arrives with awakeInChannel().
    m_channelID = coder.decodeObjectForKey<WsChannelID>("channelID");
    m_slot = decodeLongForKey(coder, "slot");
    if (!channelID())
        logMessage("%s archived without a channel.", className);
}
