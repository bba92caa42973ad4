#include "corvina/Source/Workspace/Standard/Render/Text/WsTextAutoSizing.h"

#include <algorithm>

#include "pelionpro/core/PnMakeShortName.h"

namespace {

// The longest short form that fits, or else the shortest.
QString abbreviated(TextLine line, double width)
{
    const std::string whole = line.text.toStdString();
    const auto shortName = [&](int length) { return QString::fromStdString(PnMakeShortName(whole, size_t(length))); };
    int fitting = 1;
    for (int tooLong = int(line.text.toUcs4().size()); tooLong - fitting > 1;) {
        const int length = (fitting + tooLong) / 2;
        line.text = shortName(length);
        (line.width() < width ? fitting : tooLong) = length;
    }
    return shortName(fitting);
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
    }
    return lines;
}
