// The strip along the upper edge of a waveform: a timeline of bars or seconds, and below it the file's markers. A tab
// with a line marks where the loop restarts. Not thread-safe.
#pragma once

#include <QColor>
#include <QRectF>
#include <memory>

class KxDSPWaveformDrawingProtocol;
class QPainter;
class WsMarkerLookup;

class WsPLRuler {
public:
    // The size of the picture that the ruler is drawn into.
    void setWaveformSize(const QSize& size);
    // Null for a sound without length.
    void setWaveformInfo(const KxDSPWaveformDrawingProtocol* info);
    void setMarkerInfo(std::shared_ptr<const WsMarkerLookup> markers) { m_markerInfo = std::move(markers); }
    void setMarkerColor(const QColor& color) { m_markerColor = color; }
    void setIsShown(bool isShown) { m_isShown = isShown; }

    double length() const { return m_length; }
    int height() const { return m_isShown ? m_timelineHeight + m_markerHeight : 0; }

    // In the picture's own coordinates, from the top. The times span its width.
    void draw(QPainter& painter, double startTime, double endTime) const;
    void drawSpacers(QPainter& painter, double startTime, double endTime) const;

    // The label at a time: the number of the bar, or minutes and seconds.
    QString headerString(double time) const;

private:
    bool isHeader(double time) const;
    void drawTimeline(QPainter& painter, double startTime, double endTime) const;
    void drawMarkers(QPainter& painter, double startTime, double endTime) const;

    QSize m_size;
    int m_markerHeight = 0;
    int m_timelineHeight = 0;
    bool m_isShown = true;
    std::shared_ptr<const WsMarkerLookup> m_markerInfo;
    QColor m_markerColor;

    const KxDSPWaveformDrawingProtocol* m_info = nullptr;
    double m_length = 0;
    bool m_isInBeats = false;
    double m_rulerInterval = 0.5;  // time between two ticks
};
