/*
 * Draws names in a dimmed colour through the base class, while modifyStringArray() gives the last
 * line the full m_labelColor if it is a value or the only line.
 */
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextMixerLabel.h"

WsTextMixerLabel::WsTextMixerLabel(TextureTarget target, QSizeF size, bool mipmap)
    : WsTextAutoSizing(target, size, mipmap)
{
    WsTextMixerLabel::setColor(Qt::white);
}

void WsTextMixerLabel::setColor(const QColor& color)
{
    const std::scoped_lock guard(*this);
    m_labelColor = color.toRgb();
    QColor dimmer = m_labelColor;
    // Scales the colour's own alpha, so a translucent label dims too: 0.5 becomes 0.35.
    dimmer.setAlphaF(0.7f * dimmer.alphaF());
    WsTextAutoSizing::setColor(dimmer);
}

void WsTextMixerLabel::setHasValueString(bool hasValue) { setStyle(m_hasValueString, hasValue); }

WsCoreTextRenderer::Lines WsTextMixerLabel::modifyStringArray(Lines lines)
{
    lines = WsTextAutoSizing::modifyStringArray(std::move(lines));
    if (!lines.empty() && (m_hasValueString || textLines() == 1))
        lines.back().color = m_labelColor;
    return lines;
}
