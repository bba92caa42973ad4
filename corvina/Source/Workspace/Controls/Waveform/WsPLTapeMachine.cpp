/*
 * Paints a page in layers: tape, ruler, waveform, the ruler's spacers over the waveform, and last
 * a vertical flip. The colours from setColor and the data from setWaveFormData are kept between
 * calls, so both must be set before a page is asked for. The waveform and marker colours are
 * derived from that of the tape, so that they stand out against it.
 */
#include "corvina/Source/Workspace/Controls/Waveform/WsPLTapeMachine.h"

#include <QPainter>
#include <QPainterPath>
#include <algorithm>
#include <cmath>

namespace {

QColor colorOf(float red, float green, float blue, float alpha)
{
    // Scaled parts can pass 1: 0.5 times 4 is 2 and has to be cut.
    const auto part = [](float value) { return std::clamp(value, 0.0F, 1.0F); };
    return QColor::fromRgbF(part(red), part(green), part(blue), part(alpha));
}

// Rounded on one side.
void addPiece(QPainterPath& path, const QRectF& area, Qt::Edge roundedSide)
{
    const double radius = area.height() / 10;
    // The square part covers all but one radius of the width and so hides the rounded corners on
    // the other side. An area 50 wide and 100 high has a radius of 10 and a square part of 40. The
    // two shapes overlap, so the path needs a winding fill.
    const double square = std::max(area.width() - radius, 0.0);
    path.addRoundedRect(area, radius, radius);
    path.addRect(roundedSide == Qt::RightEdge ? area.left() : area.right() - square, area.top(), square, area.height());
}

}  // namespace

void WsPLTapeMachine::setColor(const QColor& color)
{
    const QColor rgb = color.toRgb();
    const std::array parts {rgb.redF(), rgb.greenF(), rgb.blueF()};
    const float sum = parts[0] + parts[1] + parts[2];
    // Red (1, 0, 0) is bright and gives a darker waveform, (0.25, 0, 0), and markers of (0.3, 0,
    // 0).
    const float factor = sum > 0.6F ? 0.25F : 4.0F;
    std::array<float, 3> tape {};
    std::array<float, 3> wave {};
    for (size_t i = 0; i < parts.size(); ++i) {
        // Multiplying would leave zeros at zero, so a nearly black tape is inverted instead: black
        // becomes 0.05 in each part and its waveform 0.95.
        const bool isNearBlack = sum < 0.1F;
        tape[i] = isNearBlack && parts[i] == 0 ? 0.05F : parts[i];
        wave[i] = isNearBlack ? 1 - tape[i] : factor * parts[i];
    }
    m_tapeColor = colorOf(tape[0], tape[1], tape[2], rgb.alphaF());
    m_waveformColor = colorOf(wave[0], wave[1], wave[2], rgb.alphaF());
    const float marker = factor + 0.05F;
    m_ruler.setMarkerColor(colorOf(tape[0] * marker, tape[1] * marker, tape[2] * marker, 1));
}

void WsPLTapeMachine::setWaveFormData(
    std::span<const KxDSPWaveViewData> points, const KxDSPWaveformDrawingProtocol* info)
{
    m_waveform = points;
    m_ruler.setWaveformInfo(info);
}

QImage WsPLTapeMachine::textureFromBeatToBeatOfSize(double start, double end, const QSize& size)
{
    QImage page(size, QImage::Format_ARGB32_Premultiplied);
    if (page.isNull())
        return page;
    page.fill(Qt::black);
    m_ruler.setWaveformSize(size);
    const QRect area(0, m_ruler.height(), size.width(), size.height() - m_ruler.height());
    {
        QPainter painter(&page);
        painter.setRenderHint(QPainter::Antialiasing);
        drawTape(painter, area, start, end);
        m_ruler.draw(painter, start, end);
    }
    // Writes to the image's memory, so the painter above must have ended.
    drawWaveform(page, area);
    {
        QPainter painter(&page);
        painter.setRenderHint(QPainter::Antialiasing);
        m_ruler.drawSpacers(painter, start, end);
    }
    return page.mirrored(false, true);
}

void WsPLTapeMachine::drawTape(QPainter& painter, const QRectF& area, double start, double end) const
{
    const double length = m_ruler.length();
    // With a length of 8, a page from 6 to 10 is cut at 8, in its middle, and a page from -2 to 2
    // is cut at 0.
    const double seam = start < 0 && end > 0 ? 0 : length;
    // Past this test the seam lies strictly inside the page, so end - start is above zero in the
    // division below.
    if (length <= 0 || seam <= start || seam >= end) {
        painter.fillRect(area, m_tapeColor);
        return;
    }
    const double x = area.left() + (seam - start) * area.width() / (end - start);
    const double gap = 0.015 * area.height();
    QPainterPath tape;
    tape.setFillRule(Qt::WindingFill);
    addPiece(tape, {area.topLeft(), QPointF(x - gap, area.bottom())}, Qt::RightEdge);
    addPiece(tape, {QPointF(x, area.top()), area.bottomRight()}, Qt::LeftEdge);
    painter.fillPath(tape, m_tapeColor);
}

// Each point is a column of pixels, which is filled without a painter: a recording is painted in every tick.
void WsPLTapeMachine::drawWaveform(QImage& page, const QRect& area) const
{
    const int centre = area.top() + area.height() / 2;
    const double half = area.height() / 2.0;
    const int alpha = m_waveformColor.alpha();
    const QRgb color = qPremultiply(m_waveformColor.rgba());
    const auto blend = [&](QRgb& pixel) {
        if (alpha == 255) {
            pixel = color;
            return;
        }
        // The colours are premultiplied. With an alpha of 128, 64 over 200 gives 64 + 99 = 163.
        const auto mix = [&](int over, int under) { return std::min(over + under * (255 - alpha) / 255, 255); };
        pixel = qRgba(mix(qRed(color), qRed(pixel)), mix(qGreen(color), qGreen(pixel)), mix(qBlue(color), qBlue(pixel)),
            mix(alpha, qAlpha(pixel)));
    };
    auto* pixels = reinterpret_cast<QRgb*>(page.bits());
    const auto stride = page.bytesPerLine() / qsizetype(sizeof(QRgb));
    for (int x = 0; x < area.width(); ++x) {
        // Drawn even without points, so an empty tape shows a line. The loop below skips this row,
        // or a translucent colour would be blended there twice.
        blend(pixels[centre * stride + x]);
        if (m_waveform.empty())
            continue;
        const auto& point = m_waveform[size_t(x) * m_waveform.size() / size_t(area.width())];
        const auto rowOf = [&](float value) {
            const double row = centre - half * std::clamp(double(value), -1.0, 1.0);
            // With a top of 20 and a height of 100 the centre is row 70. A value of 1 gives row
            // 20, and -1 gives 120, which is clamped to 119, the last row of the area.
            return std::clamp(int(std::lround(row)), area.top(), area.bottom());
        };
        for (int y = rowOf(point.high); y <= rowOf(point.low); ++y) {
            if (y != centre)
                blend(pixels[y * stride + x]);
        }
    }
}
