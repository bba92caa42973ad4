// The label of a mixer control: names at 70 % of the colour, and the value, in the last line, in the full colour.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Text/WsTextAutoSizing.h"

class WsTextMixerLabel : public WsTextAutoSizing {
public:
    WsTextMixerLabel(TextureTarget target, QSizeF size, bool mipmap = false);

    void setColor(const QColor& color) override;
    // Whether the last line is a value. A single line has the full colour in any case.
    void setHasValueString(bool hasValue);
    // What the control shows. These do not change the picture.
    void setCombiningParameterAndValue(bool combining) { m_combiningParameterAndValue = combining; }
    void setDisplayingValueString(bool displaying) { m_displayingValueString = displaying; }

protected:
    Lines modifyStringArray(Lines lines) override;

private:
    QColor m_labelColor;
    bool m_hasValueString = false;
    std::atomic<bool> m_combiningParameterAndValue = false;
    std::atomic<bool> m_displayingValueString = false;
};
