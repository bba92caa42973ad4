// A text whose font follows the height of its area, and whose lines are abbreviated when they are too wide for it. A
// value keeps its digits: where these alone are too wide, they become smaller.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Text/WsCoreTextRenderer.h"

class WsTextAutoSizing : public WsCoreTextRenderer {
public:
    using WsCoreTextRenderer::WsCoreTextRenderer;

    // The number of lines that share the height. Like the other settings, it takes effect with the next setString().
    void setTextLines(int count);
    // If this is off, the font keeps its present size.
    void setAutosizeFontPoint(bool autosize);
    bool autosizeFontPoint() const;

protected:
    int textLines() const { return m_lines; }
    void regenerateContexts() override;
    void regenerateStyle() override;
    void performRedrawIfNeeded() override;
    Lines modifyStringArray(Lines lines) override;

private:
    struct Abbreviation {
        TextLine line;
        double width;
        QString result;
    };

    int m_lines = 1;
    bool m_autosizeFontPoint = true;
    bool m_equalSizes = false;                  // the font already fits the current area
    std::vector<Abbreviation> m_abbreviations;  // of the last text: a label's name stays while its value changes
};
