/*
 * Draws a time window of a looping sound as ticks, labels, marker bands and a tab at the loop's
 * seam. The size and the waveform info must be set first, since they decide the heights, the
 * length and the tick interval. Time maps linearly to the width, and a window that crosses the
 * loop's end is drawn round by round. The info is kept as a plain pointer and is asked again while
 * drawing, so it must stay alive until it is replaced.
 */
#include "corvina/Source/Workspace/Controls/Waveform/WsPLRuler.h"

#include <QLinearGradient>
#include <QPainter>
#include <QPainterPath>
#include <cmath>

#include "corvina/Source/Mappings/Lists/WsMarkerLookup.h"
#include "corvina/Source/Workspace/Standard/Render/Text/TextLine.h"
#include "frameworks/KxDSP/KxDSPDataSources.h"

namespace {

const QColor background = QColor::fromRgbF(0.157F, 0.157F, 0.157F);
const QColor tickColor = QColor::fromRgbF(0.502F, 0.502F, 0.502F);

QFont fontOfSize(double pixels)
{
    QFont font = stageFont();
    // At least 1, because Qt does not accept a pixel size of zero, which a very low picture would
    // give.
    font.setPixelSize(std::max(int(std::lround(pixels)), 1));
    return font;
}

QColor brightened(const QColor& color)
{
    // Capped because fromRgbF expects parts up to 1: 0.5 becomes 0.65, but 0.9 becomes 1.
    const auto more = [](float part) { return std::min(part * 1.3F, 1.0F); };
    return QColor::fromRgbF(more(color.redF()), more(color.greenF()), more(color.blueF()), color.alphaF());
}

// Calls `draw` with the offset of each round of the loop that the window touches.
template <typename Draw>
void forEachRound(double length, double startTime, double endTime, Draw draw)
{
    // The window may start before zero: for length 4 and a window from -2 to 2, the offsets are -4
    // and 0. The length must be positive, or the loop would not end; the callers check that.
    for (double round = std::floor(startTime / length); round * length <= endTime; ++round)
        draw(round * length);
}

}  // namespace

void WsPLRuler::setWaveformSize(const QSize& size)
{
    m_size = size;
    const int height = int(0.389 * size.height());
    m_markerHeight = int(0.506 * height);
    // The remainder, so that both parts add up to the full height despite rounding: a picture 100
    // high gives 38, split into 19 and 19.
    m_timelineHeight = height - m_markerHeight;
}

void WsPLRuler::setWaveformInfo(const KxDSPWaveformDrawingProtocol* info)
{
    m_info = info;
    m_length = info ? double(info->length()) : 0;
    m_isInBeats = info && info->isUsingBeats();
    // One beat, or half a second.
    m_rulerInterval = m_isInBeats ? 1 : 0.5;
}

// Every five seconds, or where a bar begins.
bool WsPLRuler::isHeader(double time) const
{
    // A bar begins where the measure number differs from that of one tick earlier.
    if (m_isInBeats)
        return m_info->measureNumberForBeat(float(time)) != m_info->measureNumberForBeat(float(time - m_rulerInterval));
    // The exact comparison works because ticks are multiples of 0.5, which a double holds without
    // rounding.
    return std::fmod(time, 5) == 0;
}

QString WsPLRuler::headerString(double time) const
{
    if (m_isInBeats)
        return QString::number(m_info->measureNumberForBeat(float(time)) + 1);
    const int seconds = int(time);
    return QStringLiteral("%1:%2").arg(seconds / 60, 2, 10, QChar('0')).arg(seconds % 60, 2, 10, QChar('0'));
}

void WsPLRuler::draw(QPainter& painter, double startTime, double endTime) const
{
    if (!m_isShown)
        return;
    painter.fillRect(0, 0, m_size.width(), height(), background);
    if (m_length <= 0 || endTime <= startTime)
        return;
    drawTimeline(painter, startTime, endTime);
    drawMarkers(painter, startTime, endTime);
}

void WsPLRuler::drawTimeline(QPainter& painter, double startTime, double endTime) const
{
    const double perTime = m_size.width() / (endTime - startTime);
    const double fontSize = 0.3 * m_timelineHeight + 0.005 * m_size.width();
    painter.setPen(tickColor);
    painter.setFont(fontOfSize(fontSize));
    // A very short loop is repeated many times in a window; ticks less than a pixel apart are skipped.
    double lastX = -1e9;
    forEachRound(m_length, startTime, endTime, [&](double round) {
        // Starts up to eight ticks before the window, so that a label whose tick lies left of the
        // picture still shows its visible end. For a window from 10 seconds in the first round,
        // that is tick 12, at 6 seconds.
        const int first = int(std::max((startTime - round) / m_rulerInterval - 8, 0.0));
        for (int tick = first; tick * m_rulerInterval < m_length; ++tick) {
            const double time = tick * m_rulerInterval;
            const double x = (round + time - startTime) * perTime;
            // Leaves this round only; lastX is shared by the rounds, so the spacing also holds
            // across the seam.
            if (x > m_size.width())
                return;
            if (x < lastX + 1)
                continue;
            lastX = x;
            const bool hasLabel = isHeader(time);
            const double length = (hasLabel ? 1 : 0.4) * m_timelineHeight;
            painter.fillRect(QRectF(std::floor(x), m_timelineHeight - length, 1, length), tickColor);
            // The last tick of the loop gets no label, which would run into the next round. With a
            // length of 10.3 seconds, the tick at 10 has a long line but no text.
            if (hasLabel && time + m_rulerInterval < m_length)
                painter.drawText(QPointF(x + 6.5, fontSize), headerString(time));
        }
    });
}

void WsPLRuler::drawMarkers(QPainter& painter, double startTime, double endTime) const
{
    if (!m_markerInfo)
        return;
    const double perTime = m_size.width() / (endTime - startTime);
    const QRectF band(0, m_timelineHeight, m_size.width(), m_markerHeight);
    constexpr double margin = 10;
    double lastRight = -1e9;
    painter.save();
    painter.setFont(fontOfSize(0.75 * m_markerHeight));
    forEachRound(m_length, startTime, endTime, [&](double round) {
        // The window is converted to the loop's own time and cut to its length, since markers are
        // stored for one round.
        const auto regions =
            m_markerInfo->markersFromTimeToTime(std::max(startTime - round, 0.0), std::min(endTime - round, m_length));
        for (const auto& region : regions) {
            const double left = (round + region.position - startTime) * perTime;
            const QRectF place(left, band.top(), region.length * perTime, band.height());
            if (place.right() < lastRight + 1)
                continue;  // a song of a stranger can have thousands of markers in a second
            lastRight = place.right();
            // Spans the whole region, not just its visible part, so the shading continues smoothly
            // when the region goes on in the next picture.
            QLinearGradient gradient(place.topLeft(), place.topRight());
            gradient.setColorAt(0, brightened(m_markerColor));
            gradient.setColorAt(1, m_markerColor);
            // Cuts off a name that is longer than its region.
            painter.setClipRect(place & band);
            painter.fillRect(place, gradient);
            painter.setPen(Qt::white);
            if (place.width() > margin)
                painter.drawText(QPointF(left + margin, band.bottom() - 0.25 * band.height()), region.name);
            // The line below runs on to the bottom of the picture, beyond the clipped band.
            painter.setClipping(false);
            // A marker at the very start gets no line, because drawSpacers marks that place.
            if (region.position != 0)
                painter.fillRect(QRectF(std::floor(left), band.top(), 1, m_size.height() - band.top()), Qt::white);
        }
    });
    painter.restore();
}

void WsPLRuler::drawSpacers(QPainter& painter, double startTime, double endTime) const
{
    if (!m_isShown || m_length <= 0 || endTime <= startTime)
        return;
    // Zero and the length are the same point of the loop. The window's end is excluded, so with
    // length 25 a window from 15 to 25 draws no tab, and the following one from 0 draws it at its
    // left edge.
    const double seam = startTime <= 0 && endTime > 0 ? 0 : m_length;
    if (seam < startTime || seam >= endTime)
        return;
    constexpr double width = 4;
    constexpr double radius = 2.5;
    const double x = (seam - startTime) * m_size.width() / (endTime - startTime);
    QPainterPath tab;
    // The plain rectangle squares off the upper corners, leaving just the lower ones round.
    // Winding fill is needed because the two shapes overlap, and the default odd-even rule would
    // leave the overlap empty.
    tab.setFillRule(Qt::WindingFill);
    tab.addRoundedRect(QRectF(x - width / 2, 0, width, height()), radius, radius);
    tab.addRect(QRectF(x - width / 2, 0, width, height() - radius));
    painter.fillPath(tab, Qt::white);
    painter.fillRect(QRectF(std::floor(x), height(), 1, m_size.height() - height()), Qt::black);
}
