// Lists the markers of the plug-in in a slot, follows its playback from marker to marker, and makes it jump to the
// chosen one. The value of an entry is its position in the plug-in's own unit, beats or seconds.
#pragma once

#include <limits>

#include "corvina/Source/Mappings/Lists/WsDataSourceBasedParameterMapping.h"
#include "corvina/Source/Mappings/Lists/WsListMapping.h"

class KxDSPFileMarkersDataSource;
class WsMutableLoopRegionListMapping;

class WsLoopRegionListMapping : public WsListMapping, public WsDataSourceBasedParameterMapping {
public:
    // The mapping has no data source until it is woken.
    static std::shared_ptr<WsLoopRegionListMapping> mappingWithChannelSlot(
        const std::shared_ptr<WsAbstractChannel>& channel, int slot);

    WsLoopRegionListMapping() = default;
    WsLoopRegionListMapping(const std::shared_ptr<WsAbstractChannel>& channel, int slot);
    WsLoopRegionListMapping(const WsLoopRegionListMapping& other);
    void teardown() override { sleepInChannel(); }

    Kind kind() const override { return Kind::LoopRegionList; }
    // Null while the mapping sleeps, or if the slot has no plug-in with markers.
    std::shared_ptr<KxDSPFileMarkersDataSource> dataSource() const { return m_dataSource; }
    void reconnectDataSource() override;

    WsListEntries allNodes() const override;
    WsListValue currentNode() const override;
    void setCurrentNode(const WsListValue& value) override;
    void activateListEvent(const QString& event) override { reloadForEvent(event, self(this)); }
    void listNodeCalculate() override;

    std::shared_ptr<WsMapping> distinctCopy() const override { return construct<WsLoopRegionListMapping>(*this); }
    std::shared_ptr<WsMapping> copyForChannelAndSlot(
        const std::shared_ptr<WsAbstractChannel>& channel, int slot) const override;
    bool isEqual(const Object& other) const override;
    size_t hash() const override { return hashOfPlace(); }
    void encodeWithCoder(Coder& coder) const override { encodePlace(coder); }
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

    // ---- Offered: Corvina does not call these ----

    // The copy is connected at once.
    std::shared_ptr<WsMutableLoopRegionListMapping> mutableCopy() const;

private:
    static constexpr double noPosition = std::numeric_limits<double>::quiet_NaN();

    void disconnectDataSource() override;

    Guarded<std::shared_ptr<KxDSPFileMarkersDataSource>> m_dataSource;
    Observation m_markersObservation;
    std::atomic<double> m_currentPosition = noPosition;
    // The position of the source at the last tick. A marker that the user has chosen stays current until the source
    // moves.
    std::atomic<double> m_lastMarkerLocation = noPosition;
};

class WsMutableLoopRegionListMapping : public WsMutableDataSourceMapping<WsLoopRegionListMapping> {
public:
    using WsMutableDataSourceMapping::WsMutableDataSourceMapping;
};
