/*
 * Derives the font from the height of the area, then fits the lines that are too wide.
 * regenerateContexts() marks the font as outdated, so the next performRedrawIfNeeded() goes
 * through regenerateStyle(), which computes it anew. modifyStringArray() passes wide lines to
 * fitted() and keeps the results in m_fittedLines for the next text.
 */
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextAutoSizing.h"

#include <QRegularExpression>
#include <algorithm>
#include <ranges>

#include "pelionpro/core/PnMakeShortName.h"

namespace {

// Shares of the font's size.
constexpr double smallName = 2.0 / 3;  // can still be read from afar
constexpr double smallestShare = 0.5;  // for a number or letter that does not fit

// The number of a value such as "-18.1 dB", "R 18" or "-∞": "2.4 k" for "2.4 kHz". Without one of its digits it would
// be another value. Empty for a name, even if it begins with a number, as in "14J".
QString numberOf(const QString& text)
{
    // The k belongs to the number, as it multiplies it, but only before "Hz" or the end. A unit
    // needs a space or that k before it.
    static const QRegularExpression value("^((?:[A-Z] ?)?[+\\-\u2212]?"
                                          "(?:\u221E|\\d+(?:[.,:/ ]\\d+)*(?: ?k(?=(?:Hz)?$))?))"
                                          "(?:(?: |(?<=k))\\S{1,2})?$");
    return value.match(text).captured(1);
}

}  // namespace

// A value loses its unit rather than its size.
TextLine WsTextAutoSizing::fitted(TextLine line, double width) const
{
    const auto shrink = [&](double smallest) {
        if (const double whole = line.width(); whole > width)
            line.size = std::max(0.999 * line.size * width / whole, smallest);
    };
    const double size = line.size;
    if (const QString number = numberOf(line.text); !number.isEmpty()) {
        line.text = number;
        // A number is never cut: at half its size it is returned even if it is still too wide.
        shrink(size * smallestShare);
        return line;
    }
    shrink(std::min(size * smallName, m_smallestNameLine * fontShareOfLine));
    if (line.width() <= width)
        return line;
    const std::string name = line.text.toStdString();
    const int wholeLength = int(line.text.size());
    const auto cutTo = [&](int length) { line.text = QString::fromStdString(PnMakeShortName(name, size_t(length))); };
    if (m_firstLetters > 0) {
        cutTo(m_firstLetters + 1);
        shrink(1);
    }
    const auto lengths = std::views::iota(2, std::max(wholeLength, 2));
    const auto tooLong = std::ranges::partition_point(lengths, [&](int length) {
        cutTo(length);
        return line.width() <= width;
    });
    // The search leaves its last trial in the line, so the result is cut again. If 2, 3 and 4 fit
    // but 5 does not, the distance is 3 and the length 4. If none fits, it is 1, and only then
    // does the next step shrink further.
    cutTo(int(tooLong - lengths.begin()) + 1);
    shrink(line.size * smallestShare);
    return line;
}

// At least 1, because regenerateStyle() divides the height by it.
void WsTextAutoSizing::setTextLines(int count) { setStyle(m_lines, std::max(count, 1)); }

void WsTextAutoSizing::setSmallestName(double lineHeight, int firstLetters)
{
    const std::scoped_lock guard(*this);
    if (lineHeight == m_smallestNameLine && firstLetters == m_firstLetters)
        return;
    setStyle(m_smallestNameLine, lineHeight);
    setStyle(m_firstLetters, firstLetters);
    // modifyStringArray() does not compare these limits, so results found with the old ones must
    // go.
    m_fittedLines.clear();
}

void WsTextAutoSizing::setAutosizeFontPoint(bool autosize) { setStyle(m_autosizeFontPoint, autosize); }

bool WsTextAutoSizing::autosizeFontPoint() const
{
    const std::scoped_lock guard(*this);
    return m_autosizeFontPoint;
}

void WsTextAutoSizing::regenerateContexts() { m_equalSizes = false; }

void WsTextAutoSizing::regenerateStyle()
{
    m_equalSizes = true;
    if (m_autosizeFontPoint)
        setFontDisplaySize(trueLabelAreaSize().height() / m_lines * fontShareOfLine);
    WsCoreTextRenderer::regenerateStyle();
}

void WsTextAutoSizing::performRedrawIfNeeded()
{
    if (m_equalSizes)
        WsCoreTextRenderer::performRedrawIfNeeded();
    else
        regenerateStyle();
}

WsCoreTextRenderer::Lines WsTextAutoSizing::modifyStringArray(Lines lines)
{
    const double width = trueLabelAreaSize().width();
    const auto previous = std::exchange(m_fittedLines, {});
    for (TextLine& line : lines) {
        if (line.text.isEmpty() || line.width() <= width)
            continue;
        const auto known = std::ranges::find_if(previous, [&](const FittedLine& old) {
            return old.width == width && old.line.text == line.text && old.line.size == line.size
                && old.line.font == line.font;
        });
        m_fittedLines.push_back({line, width, known == previous.end() ? fitted(line, width) : known->result});
        // The search ignores the colour, so a reused result may carry an old one.
        const QColor color = line.color;
        line = m_fittedLines.back().result;
        line.color = color;
    }
    return lines;
}
