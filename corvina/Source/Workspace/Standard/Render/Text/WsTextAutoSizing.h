// A text whose font follows the height of its area. A name that is too wide for the area becomes smaller, and is cut at
// its end where that is not enough. A value loses its unit instead, and never a digit.
#pragma once

#include <QtNumeric>

#include "corvina/Source/Workspace/Standard/Render/Text/WsCoreTextRenderer.h"

class WsTextAutoSizing : public WsCoreTextRenderer {
public:
    using WsCoreTextRenderer::WsCoreTextRenderer;

    // The number of lines that share the height. Like the other settings, it takes effect with the next setString().
    void setTextLines(int count);
    // A name shrinks to this line height in pixels before it is cut; without it, to two thirds of its size. It shrinks
    // further where its first letters would not fit: those that tell it from the names beside it.
    void setSmallestName(double lineHeight, int firstLetters = 0);
    // That line height on the stage, in mesh units. Labels of knobs are as high.
    static constexpr double smallestNameLine = 0.01;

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
    TextLine fitted(TextLine line, double width) const;

    struct FittedLine {
        TextLine line;
        double width;
        TextLine result;
    };

    int m_lines = 1;
    double m_smallestNameLine = qInf();
    int m_firstLetters = 0;
    bool m_autosizeFontPoint = true;
    bool m_equalSizes = false;              // the font already fits the current area
    std::vector<FittedLine> m_fittedLines;  // of the last text: a label's name stays while its value changes
};
