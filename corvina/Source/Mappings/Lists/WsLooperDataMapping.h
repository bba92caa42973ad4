// Gives a screen control the waveform and the markers of the plug-in in a slot. It carries no controller values.
#pragma once

#include "corvina/Source/Mappings/Lists/WsDataSourceBasedParameterMapping.h"
#include "corvina/Source/Mappings/WsMapping.h"
#include "platform/base/NotificationName.h"

class KxDSPFileMarkersDataSource;
class KxDSPWaveformDataSource;
class WsMarkerLookup;
class WsMutableLooperDataMapping;

// A mapping that supplies data, and neither a value nor a list.
class WsDataMapping : public WsMapping {};

class WsLooperDataMapping : public WsDataMapping, public WsDataSourceBasedParameterMapping {
public:
    // It has other sources. On the main thread.
    static constexpr NotificationName<> reconnectedNotification {"WsLooperDataMappingReconnected"};

    // It has no sources until it is woken.
    static std::shared_ptr<WsLooperDataMapping> mappingWithChannelSlot(
        const std::shared_ptr<WsAbstractChannel>& channel, int slot);

    WsLooperDataMapping() = default;
    WsLooperDataMapping(const std::shared_ptr<WsAbstractChannel>& channel, int slot);
    WsLooperDataMapping(const WsLooperDataMapping& other);
    void teardown() override { sleepInChannel(); }

    Kind kind() const override { return Kind::LooperData; }
    // Null while the mapping sleeps, and when the plug-in has no such data.
    std::shared_ptr<KxDSPWaveformDataSource> dataSource() const { return m_dataSource; }
    std::shared_ptr<KxDSPFileMarkersDataSource> markersSource() const { return m_markersSource; }
    // The markers as they are now; null without a source that provides them.
    std::shared_ptr<WsMarkerLookup> markerLookup() const;

    // An empty slot leaves the sources as they are.
    void reconnectDataSource() override;
    void activateListEvent(const QString& event) override { reloadForEvent(event, self(this)); }

    std::shared_ptr<WsMapping> distinctCopy() const override { return construct<WsLooperDataMapping>(*this); }
    std::shared_ptr<WsMapping> copyForChannelAndSlot(
        const std::shared_ptr<WsAbstractChannel>& channel, int slot) const override;
    // Connected at once.
    std::shared_ptr<WsMutableLooperDataMapping> mutableCopy() const;
    bool isEqual(const Object& other) const override;
    size_t hash() const override { return hashOfPlace(); }
    void encodeWithCoder(Coder& coder) const override { encodePlace(coder); }
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    void disconnectDataSource() override;

    Guarded<std::shared_ptr<KxDSPWaveformDataSource>> m_dataSource;
    Guarded<std::shared_ptr<KxDSPFileMarkersDataSource>> m_markersSource;
};

class WsMutableLooperDataMapping : public WsMutableDataSourceMapping<WsLooperDataMapping> {
public:
    using WsMutableDataSourceMapping::WsMutableDataSourceMapping;
};
