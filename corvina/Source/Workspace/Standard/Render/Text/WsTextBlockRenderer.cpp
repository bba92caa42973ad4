#include "corvina/Source/Workspace/Standard/Render/Text/WsTextBlockRenderer.h"

#include <QPainter>
#include <QTextLayout>
#include <algorithm>
#include <cmath>

namespace {

constexpr double stageUnitsPerPoint = 1.5;
// Paragraphs are laid out at this resolution and scaled, so that their lines break alike at every zoom.
constexpr int layoutPixelsPerPoint = 4;
constexpr qsizetype longestParagraph = 10'000;
constexpr size_t mostParagraphs = 10'000;  // more than any stage shows

struct Paragraph {
    QString text;
    QList<QTextLayout::FormatRange> formats;
    QFont font;  // of its first run, which gives an empty paragraph its height
    TextAlignment alignment;
};

QFont layoutFont(const QFont& font)
{
    const double points = font.pointSizeF() > 0 ? font.pointSizeF() : font.pixelSize();
    return smoothed(font, qRound(std::clamp(points, 1.0, 1000.0) * layoutPixelsPerPoint));
}

std::vector<Paragraph> paragraphsOf(const AttributedString& string)
{
    std::vector<Paragraph> paragraphs;
    bool isOpen = false;
    for (const AttributedRun& run : string) {
        QTextCharFormat format;
        const QFont font = layoutFont(run.font);
        format.setFont(font);
        format.setForeground(run.color);
        for (qsizetype at = 0; at < run.text.size();) {
            if (!isOpen && paragraphs.size() == mostParagraphs)
                return paragraphs;
            if (!isOpen)
                paragraphs.push_back({{}, {}, font, run.alignment});
            const qsizetype lineBreak = run.text.indexOf('\n', at);
            isOpen = lineBreak < 0;
            const qsizetype end = isOpen ? run.text.size() : lineBreak;
            Paragraph& paragraph = paragraphs.back();
            const QString piece = run.text.mid(at, std::min(end - at, longestParagraph - paragraph.text.size()));
            if (!piece.isEmpty() || paragraph.formats.isEmpty())
                paragraph.formats.append({int(paragraph.text.size()), int(piece.size()), format});
            paragraph.text += piece;
            at = end + 1;
        }
    }
    return paragraphs;
}

// Draws the lines that begin above the bottom, and returns where the next paragraph begins. That is at least a line
// below the bottom if some of this one is missing. Without a painter it only measures.
double draw(QPainter* painter, const Paragraph& paragraph, double width, double top, double bottom)
{
    QTextOption option(qtAlignment(paragraph.alignment));
    option.setTextDirection(Qt::LayoutDirectionAuto);  // puts the question marks of Hebrew lyrics at the left
    option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    option.setUseDesignMetrics(true);
    option.setTabStopDistance(WsTextBlockRenderer::tabStopPoints * layoutPixelsPerPoint);
    QTextLayout layout(paragraph.text, paragraph.font);
    layout.setTextOption(option);
    layout.setFormats(paragraph.formats);
    layout.beginLayout();
    while (true) {
        QTextLine line = layout.createLine();
        if (!line.isValid())
            break;
        line.setLineWidth(width);
        line.setPosition({0, top});
        top += line.height();
        if (top - line.height() >= bottom)
            break;
    }
    layout.endLayout();
    if (painter)
        layout.draw(painter, {});
    return top;
}

// Returns the paragraph in which the area ends, or null if there is room for all lines.
const Paragraph* draw(QPainter* painter, const std::vector<Paragraph>& paragraphs, const QSizeF& area)
{
    double y = 0;
    for (const Paragraph& paragraph : paragraphs) {
        const double line = QFontMetricsF(paragraph.font).height();
        if (y < area.height())
            y = draw(painter, paragraph, area.width(), y, area.height());
        else if (!paragraph.text.isEmpty())
            y += line;
        if (!paragraph.text.isEmpty() && y > area.height() + line / 4)
            return &paragraph;
    }
    return nullptr;
}

// An arrow in the lower right corner: on stage, nobody would know that lines are missing.
void drawMoreBelow(QPainter& painter, const QSizeF& area, double size, const QBrush& color)
{
    const double right = area.width() - size / 4, bottom = area.height() - size / 4;
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(color);
    painter.drawPolygon(
        QPolygonF {{right - size, bottom - size * 0.7}, {right, bottom - size * 0.7}, {right - size / 2, bottom}});
}

}  // namespace

void WsTextBlockRenderer::setAttributedString(const AttributedString& string)
{
    const std::scoped_lock guard(*this);
    if (string == m_attributedString)
        return;
    m_attributedString = string;
    performRedrawIfNeeded();
}

void WsTextBlockRenderer::setTargetRectTextureSizeScalingFactor(
    const QRectF& rect, QSizeF textureSize, double viewScaling)
{
    const std::scoped_lock guard(*this);
    const double zoom = std::ceil(textureSize.width()) / (viewScaling * rect.width());
    const double oldZoom = std::exchange(m_zoomPercent, std::isnormal(zoom) && zoom > 0 ? zoom : 1);
    if (!setTargetRectTextureSize(rect, textureSize) && m_zoomPercent != oldZoom)
        performRedrawIfNeeded();
}

void WsTextBlockRenderer::drawTextAtPointWithY(QPainter& painter, double top) const
{
    const double textScalingFactor = m_zoomPercent * stageUnitsPerPoint * areaReduction();
    const double scale = textScalingFactor / layoutPixelsPerPoint;
    painter.translate(0, top);
    painter.scale(scale, scale);
    const QSizeF area = trueLabelAreaSize() / scale;
    const auto paragraphs = paragraphsOf(m_attributedString);
    if (const auto* last = draw(&painter, paragraphs, area))
        drawMoreBelow(
            painter, area, QFontMetricsF(last->font).height() / 2, last->formats.constLast().format.foreground());
}

bool WsTextBlockRenderer::hasRoomFor(const AttributedString& string, const QSizeF& stageUnits)
{
    return !draw(nullptr, paragraphsOf(string), stageUnits * layoutPixelsPerPoint / stageUnitsPerPoint);
}
