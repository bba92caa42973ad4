// Shows the waveform and the markers of the plug-in in a slot on a screen control. It carries no controller values.
#pragma once

#include "corvina/Source/Mappings/Lists/WsDataSourceBasedParameterMapping.h"
#include "corvina/Source/Mappings/WsMapping.h"
#include "platform/base/NotificationName.h"

class KxDSPFileMarkersDataSource;
class KxDSPWaveformDataSource;
class WsMarkerLookup;
class WsMutableLooperDataMapping;

// A mapping that supplies data instead of a value or a list.
class WsDataMapping : public WsMapping {};

class WsLooperDataMapping : public WsDataMapping, public WsDataSourceBasedParameterMapping {
public:
    // The mapping has other data sources. Posted on the main thread.
    static constexpr NotificationName<> reconnectedNotification {"WsLooperDataMappingReconnected"};

    // The mapping has no data sources until it is woken.
    static std::shared_ptr<WsLooperDataMapping> mappingWithChannelSlot(
        const std::shared_ptr<WsAbstractChannel>& channel, int slot);

    WsLooperDataMapping() = default;
    WsLooperDataMapping(const std::shared_ptr<WsAbstractChannel>& channel, int slot);
    WsLooperDataMapping(const WsLooperDataMapping& other);
    void teardown() override { sleepInChannel(); }

    Kind kind() const override { return Kind::LooperData; }
    // Null while the mapping sleeps, or if the plug-in has no such data.
    std::shared_ptr<KxDSPWaveformDataSource> dataSource() const { return m_dataSource; }
    std::shared_ptr<KxDSPFileMarkersDataSource> markersSource() const { return m_markersSource; }
    // The current markers; null without a source that provides them.
    std::shared_ptr<WsMarkerLookup> markerLookup() const;

    // Keeps the old sources if the slot is empty.
    void reconnectDataSource() override;
    void activateListEvent(const QString& event) override { reloadForEvent(event, self(this)); }

    std::shared_ptr<WsMapping> distinctCopy() const override { return construct<WsLooperDataMapping>(*this); }
    std::shared_ptr<WsMapping> copyForChannelAndSlot(
        const std::shared_ptr<WsAbstractChannel>& channel, int slot) const override;
    bool isEqual(const Object& other) const override;
    size_t hash() const override { return hashOfPlace(); }
    void encodeWithCoder(Coder& coder) const override { encodePlace(coder); }
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

    // ---- Offered: Corvina does not call these ----

    // The copy is connected at once.
    std::shared_ptr<WsMutableLooperDataMapping> mutableCopy() const;

private:
    void disconnectDataSource() override;

    Guarded<std::shared_ptr<KxDSPWaveformDataSource>> m_dataSource;
    Guarded<std::shared_ptr<KxDSPFileMarkersDataSource>> m_markersSource;
};

class WsMutableLooperDataMapping : public WsMutableDataSourceMapping<WsLooperDataMapping> {
public:
    using WsMutableDataSourceMapping::WsMutableDataSourceMapping;
};
