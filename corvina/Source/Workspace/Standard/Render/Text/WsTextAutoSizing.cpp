#include "corvina/Source/Workspace/Standard/Render/Text/WsTextAutoSizing.h"

#include <QRegularExpression>
#include <algorithm>

#include "pelionpro/core/PnMakeShortName.h"

namespace {

constexpr double smallestShare = 0.5;  // of the font's size, for a number or letter that does not fit

// The number with which a value begins: "-18.1" of "-18.1 dB", "2.4 k" of "2.4 kHz", all of "R 18" and "-∞".
// Without one of its digits it would be another value.
QString numberOf(const QString& text)
{
    static const QRegularExpression number("^(?:[A-Z] ?)?[+\\-\u2212]?(?:\u221E|\\d+(?:[.,:/ ]\\d+)*(?: ?k)?)");
    return number.match(text).captured();
}

// The longest short form that fits, or else the shortest.
QString abbreviated(TextLine line, double width)
{
    const QString number = numberOf(line.text);
    const QString words = line.text.mid(number.size()).trimmed();
    if (constexpr int longestUnit = 2; !number.isEmpty() && words.size() <= longestUnit)
        return number;  // half of "dB" would tell nothing
    const auto shortForm = [&](int length) {
        return number + QString::fromStdString(PnMakeShortName(words.toStdString(), size_t(length)));
    };
    int fitting = number.isEmpty() ? 1 : 0;
    for (int tooLong = int(words.toUcs4().size()) + 1; tooLong - fitting > 1;) {
        const int length = (fitting + tooLong) / 2;
        line.text = shortForm(length);
        (line.width() < width ? fitting : tooLong) = length;
    }
    return shortForm(fitting);
}

}  // namespace

void WsTextAutoSizing::setTextLines(int count) { setStyle(m_lines, std::max(count, 1)); }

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
    const auto previous = std::exchange(m_abbreviations, {});
    for (TextLine& line : lines) {
        if (line.text.isEmpty() || line.width() < width)
            continue;
        const auto known = std::ranges::find_if(previous, [&](const Abbreviation& old) {
            return old.width == width && old.line.text == line.text && old.line.size == line.size
                && old.line.font == line.font;
        });
        m_abbreviations.push_back({line, width, known == previous.end() ? abbreviated(line, width) : known->result});
        line.text = m_abbreviations.back().result;
        if (const double whole = line.width(); whole > width)
            line.size *= std::max(width / whole, smallestShare);
    }
    return lines;
}
