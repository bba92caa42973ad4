/*
 * Turns a list of markers into adjoining regions and finds those that a window of time touches.
 */
#include "corvina/Source/Mappings/Lists/WsMarkerLookup.h"

WsMarkerLookup::WsMarkerLookup(const std::vector<KxDSPMarker>& markerInformation, bool inBeats, float totalLength)
    : m_length(totalLength)
{
    for (const auto& marker : markerInformation) {
        const double position = marker.position(inBeats);
        // A region's end is known only at the next marker. With markers at 0 and 4 in a loop of
        // 10, the first gets length 10, then 4; the second keeps 6.
        if (!m_regions.isEmpty())
            m_regions.last().length = position - m_regions.last().position;
        m_regions.append({QString::fromStdString(marker.name), position, m_length - position});
    }
}

QList<WsMarkerLookup::Region> WsMarkerLookup::markersFromTimeToTime(double from, double to) const
{
    if (from < 0 && to > 0)
        return regionsTouching(from + m_length, m_length) + regionsTouching(0, to);
    if (from < m_length && to > m_length)
        return regionsTouching(from, m_length) + regionsTouching(0, to);
    return regionsTouching(from, to);
}

QList<WsMarkerLookup::Region> WsMarkerLookup::regionsTouching(double from, double to) const
{
    auto regions = m_regions;
    // Both bounds are inclusive: a region from 0 to 4 still touches a window that starts at 4.
    regions.removeIf(
        [=](const Region& region) { return region.position > to || region.position + region.length < from; });
    return regions;
}
