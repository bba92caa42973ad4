#include "corvina/Source/Workspace/Standard/Render/Text/TextLine.h"

#include <QFontMetricsF>
#include <QPainter>

namespace {

// Qt's fonts have whole pixel sizes, so lines are measured at this one and scaled.
constexpr int referenceSize = 64;

double scaleOf(const TextLine& line) { return std::max(line.size, 0.01) / referenceSize; }

QFont referenceFont(const TextLine& line)
{
    QFont font = smoothed(line.font, referenceSize);
    if (line.kerning != 0)
        font.setLetterSpacing(QFont::AbsoluteSpacing, line.kerning / scaleOf(line));
    return font;
}

}  // namespace

QFont stageFont()
{
    QFont font("Roboto");
    font.setStyleHint(QFont::SansSerif);
    font.setWeight(QFont::Medium);
    return font;
}

QFont smoothed(QFont font, int pixelSize)
{
    font.setPixelSize(pixelSize);
    font.setHintingPreference(QFont::PreferNoHinting);
    font.setStyleStrategy(QFont::NoSubpixelAntialias);
    return font;
}

double TextLine::width() const { return QFontMetricsF(referenceFont(*this)).horizontalAdvance(text) * scaleOf(*this); }

double TextLine::ascent() const
{
    const QFontMetricsF metrics(referenceFont(*this));
    return metrics.height() > 0 ? height() * metrics.ascent() / metrics.height() : 0;
}

double TextLine::height() const
{
    // Some fonts ask for more room than their letters take, which would push a label's last line out of its area.
    return std::min(QFontMetricsF(referenceFont(*this)).height() * scaleOf(*this), size / fontShareOfLine);
}

TextLine TextLine::truncatedTo(double width) const
{
    TextLine truncated = *this;
    if (this->width() > width)
        truncated.text = QFontMetricsF(referenceFont(*this)).elidedText(text, Qt::ElideMiddle, width / scaleOf(*this));
    return truncated;
}

void TextLine::draw(QPainter& painter, double left, double top) const
{
    painter.save();
    painter.translate(left, top + ascent());
    painter.scale(scaleOf(*this), scaleOf(*this));
    painter.setFont(referenceFont(*this));
    painter.setPen(color);
    painter.drawText(QPointF(), text);
    painter.restore();
}
