// A text whose font follows the height of its area. A line that is too wide for the area becomes smaller, down to two
// thirds, and is then cut at its end. A value loses its unit instead, and never a digit.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Text/WsCoreTextRenderer.h"

class WsTextAutoSizing : public WsCoreTextRenderer {
public:
    using WsCoreTextRenderer::WsCoreTextRenderer;

    // The number of lines that share the height. Like the other settings, it takes effect with the next setString().
    void setTextLines(int count);

    // ---- Offered: Corvina does not call these ----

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
    struct FittedLine {
        TextLine line;
        double width;
        TextLine result;
    };

    int m_lines = 1;
    bool m_autosizeFontPoint = true;
    bool m_equalSizes = false;              // the font already fits the current area
    std::vector<FittedLine> m_fittedLines;  // of the last text: a label's name stays while its value changes
};
