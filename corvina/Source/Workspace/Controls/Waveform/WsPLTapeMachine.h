// Paints one page of a waveform: a coloured tape with the sound as a line for each point, and the ruler above it. Where
// the loop begins anew the tape is cut. One thread at a time.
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
    // What the next page shows; the points and the information must be there until then. Null for none.
    void setWaveFormData(std::span<const KxDSPWaveViewData> points, const KxDSPWaveformDrawingProtocol* info);

    // The first row of the pixels is the lowest on the screen, as textures have it. Null when there is no memory.
    QImage textureFromBeatToBeatOfSize(double start, double end, const QSize& size);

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
