/*
 * Keeps a list of markers in step with a plug-in's data source. Reconnecting obtains the source,
 * observes its marker changes and announces the list, which is then built afresh from the source
 * at each request. The current marker can change in two ways: the user chooses one, or a tick of
 * listNodeCalculate() sees that the source has moved. Both write the same atomic position, where
 * NaN means that no marker is current.
 */
#include "corvina/Source/Mappings/Lists/WsLoopRegionListMapping.h"

#include <cmath>

#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "frameworks/KxDSP/KxDSPDataSources.h"
#include "platform/model/observing/NotificationCenter.h"

std::shared_ptr<WsLoopRegionListMapping> WsLoopRegionListMapping::mappingWithChannelSlot(
    const std::shared_ptr<WsAbstractChannel>& channel, int slot)
{
    return make<WsLoopRegionListMapping>(channel, slot);
}

WsLoopRegionListMapping::WsLoopRegionListMapping(const std::shared_ptr<WsAbstractChannel>& channel, int slot)
    : WsDataSourceBasedParameterMapping(channel, slot)
{
}

// Passes on only the base part: the copy starts without a source, an observation or a current
// position.
WsLoopRegionListMapping::WsLoopRegionListMapping(const WsLoopRegionListMapping& other)
    : WsListMapping(), WsDataSourceBasedParameterMapping(other)
{
}

std::shared_ptr<WsMapping> WsLoopRegionListMapping::copyForChannelAndSlot(
    const std::shared_ptr<WsAbstractChannel>& channel, int slot) const
{
    return mappingWithChannelSlot(channel, slot);
}

std::shared_ptr<WsMutableLoopRegionListMapping> WsLoopRegionListMapping::mutableCopy() const
{
    return connectedCopy<WsMutableLoopRegionListMapping>(*this);
}

void WsLoopRegionListMapping::reconnectDataSource()
{
    // Comes first, so that a slot without markers leaves the mapping with no source instead of the
    // former one.
    disconnectDataSource();
    const auto player = plugIn();
    const auto source = std::dynamic_pointer_cast<KxDSPFileMarkersDataSource>(
        player ? player->createDataSourceOfType(KxDSPDataSourceType::FileMarkers) : nullptr);
    if (!source)
        return;
    if (auto* center = workspaceCenter()) {
        // The handler holds the mapping weakly, so the observation, which the mapping itself owns,
        // does not keep it alive.
        m_markersObservation = center->addObserver(
            KxDSPFileMarkersDataSource::markersChangedNotification, [weak = std::weak_ptr(self(this))] {
                if (const auto mapping = weak.lock())
                    mapping->nodesUpdated();
            });
    }
    // Switched on before it is stored, so that another thread cannot get it from dataSource() any
    // earlier.
    switchOn(source.get());
    m_dataSource = source;
    nodesUpdated();  // a selector may have read the list while it was not connected
}

void WsLoopRegionListMapping::disconnectDataSource()
{
    m_markersObservation = {};
    // The exchange empties the member in one step, and the pointer it returns keeps the source
    // alive until switchOff() is done.
    switchOff(m_dataSource.exchange(nullptr).get());
}

WsListEntries WsLoopRegionListMapping::allNodes() const
{
    WsListEntries entries;
    if (const auto source = dataSource()) {
        const bool isUsingBeats = source->isUsingBeats();
        for (const auto& marker : source->markerInformation())
            entries.append(
                {.label = QString::fromStdString(marker.name), .uniqueValue = marker.position(isUsingBeats)});
    }
    return entries;
}

WsListValue WsLoopRegionListMapping::currentNode() const
{
    const double position = m_currentPosition;
    // NaN does not even equal itself, so it is turned into the empty value, which can be compared.
    return std::isnan(position) ? WsListValue() : position;
}

void WsLoopRegionListMapping::setCurrentNode(const WsListValue& value)
{
    const auto* position = std::get_if<double>(&value);
    if (!position)
        return;
    // Leaves m_lastMarkerLocation alone. If the source is at 4 and the user chooses 8, ticks that
    // still report 4 change nothing; the first that reports another position takes over.
    m_currentPosition = *position;
    if (const auto source = dataSource())
        source->setPlaybackPosition(*position);
    nodeChanged();
}

void WsLoopRegionListMapping::listNodeCalculate()
{
    const auto source = dataSource();
    if (!source)
        return;
    const double position = source->currentMarkerPosition();
    const double last = m_lastMarkerLocation.exchange(position);
    // Two NaNs compare as unequal, so without the second test a source that has no current marker
    // would cause a notification at each tick.
    if (position == last || (std::isnan(position) && std::isnan(last)))
        return;
    m_currentPosition = position;
    nodeChanged();
}

bool WsLoopRegionListMapping::isEqual(const Object& other) const
{
    const auto* mapping = dynamic_cast<const WsLoopRegionListMapping*>(&other);
    return mapping && hasSamePlace(*mapping);
}

std::shared_ptr<Object> WsLoopRegionListMapping::initWithCoder(Coder& coder)
{
    decodePlace(coder, "WsLoopRegionListMapping");
    return self(this);
}
