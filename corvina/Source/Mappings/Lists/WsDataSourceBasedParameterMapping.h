// The common base of mappings that show data of a plug-in, such as its markers or its waveform. While awake, they hold
// data sources that the plug-in has created for them. Sources are connected on the main thread, and can be read on any
// thread that is not a real-time thread.
#pragma once

#include <atomic>

#include "corvina/Source/Mappings/WsChannelBasedParameterMapping.h"
#include "platform/model/observing/Observation.h"
#include "platform/model/values/Guarded.h"
#include "platform/model/values/Object.h"

class Coder;
class DfPlugIn;
class KxDSPDataSource;
class NotificationCenter;

class WsDataSourceBasedParameterMapping : public WsChannelBasedParameterMapping, public WsPlugInBasedParameterMapping {
public:
    std::shared_ptr<WsChannelID> channelID() const override { return m_channelID; }
    void setChannelID(const std::shared_ptr<WsChannelID>& channelID) { m_channelID = channelID; }
    std::shared_ptr<WsAbstractChannel> channel() const override { return m_channel.get().lock(); }
    int slot() const { return m_slot; }
    int plugInSlot() const override { return m_slot; }
    bool isChannelParameter() const override { return false; }

    std::shared_ptr<WsMapping> copyForChannel(const std::shared_ptr<WsAbstractChannel>& channel) const final
    {
        return copyForChannelAndSlot(channel, m_slot);
    }
    // Creates new sources at each call, and when another plug-in comes into the slot.
    void awakeInChannel(const std::shared_ptr<WsAbstractChannel>& channel) override;
    void sleepInChannel() override;
    virtual void reconnectDataSource() = 0;

protected:
    WsDataSourceBasedParameterMapping() = default;
    WsDataSourceBasedParameterMapping(const std::shared_ptr<WsAbstractChannel>& channel, int slot);
    WsDataSourceBasedParameterMapping(const WsDataSourceBasedParameterMapping& other);

    // Switches the sources off and drops them.
    virtual void disconnectDataSource() = 0;
    // For use in activateListEvent(): a request to reload is carried out on the main thread, if the mapping still
    // exists.
    static void reloadForEvent(const QString& event, const std::shared_ptr<WsDataSourceBasedParameterMapping>& mapping);

    // For the editable forms. Changing the slot connects new sources; changing the channel does not.
    void storeChannel(const std::shared_ptr<WsAbstractChannel>& channel);
    void storeSlot(int slot);

    // Null without a channel, and for an empty slot.
    std::shared_ptr<DfPlugIn> plugIn() const;
    // Null without a document.
    NotificationCenter* workspaceCenter() const;
    // These accept null.
    void switchOn(KxDSPDataSource* source) const;
    static void switchOff(KxDSPDataSource* source);

    bool hasSamePlace(const WsDataSourceBasedParameterMapping& other) const;
    size_t hashOfPlace() const;
    void encodePlace(Coder& coder) const;
    void decodePlace(Coder& coder, const char* className);

private:
    Guarded<std::shared_ptr<WsChannelID>> m_channelID;
    Guarded<std::weak_ptr<WsAbstractChannel>> m_channel;
    std::atomic<int> m_slot = 0;
    Observation m_insertObservation;
};

// Returns a copy of class Copy with its own data sources.
template <typename Copy, typename Mapping>
std::shared_ptr<Copy> connectedCopy(const Mapping& mapping)
{
    auto copy = construct<Copy>(mapping);
    copy->reconnectDataSource();
    return copy;
}

// The editable form of such a mapping. Its copy() is the plain form, connected at once.
template <typename Mapping>
class WsMutableDataSourceMapping : public Mapping, public WsMutableChannelBasedParameterMapping {
public:
    WsMutableDataSourceMapping() = default;
    explicit WsMutableDataSourceMapping(const Mapping& mapping) : Mapping(mapping) {}

    void setChannel(const std::shared_ptr<WsAbstractChannel>& channel) override { this->storeChannel(channel); }
    void setSlot(int slot) { this->storeSlot(slot); }
    std::shared_ptr<WsMapping> copy() override { return connectedCopy<Mapping>(*this); }
};
