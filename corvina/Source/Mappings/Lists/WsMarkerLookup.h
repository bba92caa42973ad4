// The regions of a loop: each runs from its marker to the next one, and the last to the loop's end. It never changes.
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

    // The regions that a window touches. When it reaches across the loop's start or end, those before that seam come
    // first, and then those from the start on.
    QList<Region> markersFromTimeToTime(double from, double to) const;

private:
    QList<Region> regionsTouching(double from, double to) const;

    QList<Region> m_regions;
    double m_length;
};
