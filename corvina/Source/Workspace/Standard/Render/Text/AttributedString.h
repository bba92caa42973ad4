// Styled text: runs of one style each. A line break ends a paragraph, which has the alignment of its first run.
#pragma once

#include <vector>

#include "corvina/Source/Workspace/Standard/Render/Text/TextLine.h"

struct AttributedRun {
    QString text;
    QFont font;  // with a size in points
    QColor color = Qt::white;
    TextAlignment alignment = TextAlignment::Left;

    bool operator==(const AttributedRun&) const = default;
};

using AttributedString = std::vector<AttributedRun>;
