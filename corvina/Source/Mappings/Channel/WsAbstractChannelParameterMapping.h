// A mapping to one value of a mixer channel. It never changes the channel: it describes its target to the performance
// engine, and reads the value back for display.
//
// It is stored with the identity of its channel. While awake, it refers to the channel itself and observes it. A new
// mapping refers to the channel without observing it; this is enough to announce a change. Create, wake and archive
// mappings on the main thread. Targets, values and texts can be read on any thread that is not a real-time thread.
#pragma once

#include <QCoreApplication>
#include <optional>
#include <vector>

#include "corvina/Source/Mappings/WsChannelBasedParameterMapping.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "platform/model/values/Guarded.h"

class WsAbstractChannelParameterMapping : public WsParameterMapping, public WsChannelBasedParameterMapping {
    Q_DECLARE_TR_FUNCTIONS(WsAbstractChannelParameterMapping)

public:
    void teardown() override;

    std::shared_ptr<WsChannelID> channelID() const override { return m_channelID; }
    std::shared_ptr<WsAbstractChannel> channel() const override { return m_channel.get().lock(); }
    bool isChannelParameter() const override { return true; }
    int32_t parameterIndex() const { return m_parameterIndex; }
    int32_t index() const override { return m_parameterIndex; }
    int32_t destination() const override;
    QString targetName() const override;
    QString channelStripName() const override { return WsAbstractChannelParameterMapping::targetName(); }

    std::shared_ptr<WsMapping> copyForChannel(const std::shared_ptr<WsAbstractChannel>& channel) const final;
    void awakeInChannel(const std::shared_ptr<WsAbstractChannel>& channel) final;
    void sleepInChannel() final;
    bool isAwakeInChannel() const { return m_isAwake; }

    // While a pedal or button holds the value for the moment: the one to which it returns. That one is saved.
    std::optional<int32_t> heldValueReturnsTo() const;
    // The value that is restored with the patch. Also sets the controller position that yields this value.
    void setSavedValue(int32_t value) override;
    int32_t savedValue() const override { return m_hasSavedValue ? m_savedValue.load() : -1; }
    bool hasSavedValue() const override { return m_hasSavedValue; }
    void setHasSavedValue(bool hasValue) { m_hasSavedValue = hasValue; }
    void setSavedInputValue(const std::optional<WsController>& controller) { m_savedInputValue = controller; }

    // Converts a mapping from an archive that stored it inside its channel, without an identity.
    virtual void convertToV2MappingWithChannel(const WsAbstractChannel& channel);

    // Equal mappings have the same channel identity, slot and index.
    bool isEqual(const Object& other) const override;
    size_t hash() const override { return hashOfChannelID() + size_t(index()); }

    void encodeWithCoder(Coder& coder) const override;
    // Returns null for a mapping without a channel identity, so that the rest of the archive can still be read.
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

    // ---- Offered: Corvina does not call these ----

    std::optional<WsController> savedInputValue() const { return m_savedInputValue; }
    // For the caller's use; neither archived nor copied.
    int32_t resetValue() const { return m_resetValue; }
    void setResetValue(int32_t value) { m_resetValue = value; }
    bool hasResetValue() const { return m_hasResetValue; }
    void setHasResetValue(bool hasValue) { m_hasResetValue = hasValue; }

protected:
    WsAbstractChannelParameterMapping() = default;
    WsAbstractChannelParameterMapping(const std::shared_ptr<WsAbstractChannel>& channel, int32_t parameterIndex);
    // The copy has the channel and the saved value, but is not awake.
    WsAbstractChannelParameterMapping(const WsAbstractChannelParameterMapping& other);

    // Also takes over the channel's identity, unless `channel` is null.
    virtual void storeChannel(const std::shared_ptr<WsAbstractChannel>& channel);
    void setParameterIndex(int32_t index) { m_parameterIndex = index; }
    // Called when the mapping wakes, before it reads its value.
    virtual void followChannel(const std::shared_ptr<WsAbstractChannel>& /*channel*/) {}
    // Keeps the observation until the mapping sleeps.
    void keepWhileAwake(Observation observation) { m_observations.push_back(std::move(observation)); }

    bool hasSameChannelID(const WsAbstractChannelParameterMapping& other) const;
    size_t hashOfChannelID() const;

private:
    Guarded<std::shared_ptr<WsChannelID>> m_channelID;
    Guarded<std::weak_ptr<WsAbstractChannel>> m_channel;
    std::atomic<bool> m_isAwake = false;
    std::atomic<int32_t> m_parameterIndex = 0;
    Guarded<std::optional<WsController>> m_savedInputValue;
    std::atomic<int32_t> m_savedValue = 0;
    std::atomic<bool> m_hasSavedValue = false;
    std::atomic<int32_t> m_resetValue = 0;
    std::atomic<bool> m_hasResetValue = false;
    std::vector<Observation> m_observations;
};

// The editable form of a channel mapping. Its copy() is the plain form.
template <typename Mapping>
class WsMutableAbstractChannelParameterMapping : public Mapping, public WsMutableChannelBasedParameterMapping {
public:
    WsMutableAbstractChannelParameterMapping() = default;
    explicit WsMutableAbstractChannelParameterMapping(const Mapping& mapping) : Mapping(mapping) {}

    void setChannel(const std::shared_ptr<WsAbstractChannel>& channel) override { this->storeChannel(channel); }
    std::shared_ptr<WsMapping> copy() override { return this->distinctCopy(); }
};
