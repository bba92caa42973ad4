// Styled text: runs of one style each. A line break ends a paragraph, which has the alignment of its first run.
#pragma once

#include <vector>

#include "corvina/Source/Workspace/Standard/Render/Text/TextLine.h"

class Coder;

struct TextAttributes {
    QFont font;  // with a size in points
    QColor color = Qt::white;
    TextAlignment alignment = TextAlignment::Left;

    // Parse stored values. If that fails: the stage's font at 16 points, and left alignment.
    static QFont fontFromString(const QString& description);
    static TextAlignment alignmentFromNumber(int number);
    // How many letters a text in this font can have.
    static qsizetype mostLetters(const QFont& font);
    bool operator==(const TextAttributes&) const = default;
};

struct AttributedRun {
    QString text;
    QFont font;
    QColor color = Qt::white;
    TextAlignment alignment = TextAlignment::Left;

    TextAttributes attributes() const { return {font, color, alignment}; }
    bool operator==(const AttributedRun&) const = default;
};

struct AttributedString : std::vector<AttributedRun> {
    using vector::vector;
    static AttributedString styled(const QString& text, const TextAttributes& attributes);

    // Ignores empty texts, and merges neighbours of the same style.
    void append(const QString& text, const TextAttributes& attributes);
    // Without the styles.
    QString string() const;

    bool operator==(const AttributedString&) const = default;
    void encodeWithCoder(Coder& coder) const;
    void initWithCoder(Coder& coder);
};

Qt::Alignment qtAlignment(TextAlignment alignment);
