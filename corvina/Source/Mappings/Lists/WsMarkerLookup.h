// The regions of a loop: each runs from its marker to the next one, and the last to the end of the loop. Immutable.
#pragma once

#include <QList>
#include <QString>

#include "frameworks/KxDSP/KxDSPDataSources.h"

class WsMarkerLookup {
public:
    struct Region {
        QString name;
        double position = 0;
        double length = 0;
    };

    WsMarkerLookup(const std::vector<KxDSPMarker>& markerInformation, bool inBeats, float totalLength);

    // The regions that a window of time touches. If the window extends beyond the start or end of the loop, it wraps
    // around: first come the regions before the wrap, then those from the start of the loop.
    QList<Region> markersFromTimeToTime(double from, double to) const;

private:
    QList<Region> regionsTouching(double from, double to) const;

    QList<Region> m_regions;
    double m_length;
};
