// Paints one page of a waveform: a coloured tape with the sound as a line for each point, and the ruler above it. The
// tape is cut where the loop restarts. Not thread-safe.
#pragma once

#include <QImage>
#include <span>

#include "corvina/Source/Workspace/Controls/Waveform/WsPLRuler.h"
#include "frameworks/KxDSP/KxDSPDataSources.h"

class WsPLTapeMachine {
public:
    // The colour of the tape, from which those of the waveform and the markers follow.
    void setColor(const QColor& color);
    void setHideRuler(bool hides) { m_ruler.setIsShown(!hides); }
    void setMarkerLookup(std::shared_ptr<const WsMarkerLookup> markers) { m_ruler.setMarkerInfo(std::move(markers)); }
    // The data for the next page. Points and information must stay valid until it is painted. Null if there is none.
    void setWaveFormData(std::span<const KxDSPWaveViewData> points, const KxDSPWaveformDrawingProtocol* info);

    // The first row of pixels is the lowest on the screen, as in textures. Null if out of memory.
    QImage textureFromBeatToBeatOfSize(double start, double end, const QSize& size);

    // ---- Offered: Corvina does not call these ----

    QColor tapeColor() const { return m_tapeColor; }
    QColor waveformColor() const { return m_waveformColor; }

private:
    void drawTape(QPainter& painter, const QRectF& area, double start, double end) const;
    void drawWaveform(QImage& page, const QRect& area) const;

    WsPLRuler m_ruler;
    QColor m_tapeColor;
    QColor m_waveformColor;
    std::span<const KxDSPWaveViewData> m_waveform;
};
