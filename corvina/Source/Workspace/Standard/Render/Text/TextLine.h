// One line of text in one style, at any size, also a fractional one. Any thread.
#pragma once

#include <QColor>
#include <QFont>
#include <QString>

class QPainter;

// The values are those that layouts store.
enum class TextAlignment { Left = 0, Right = 1, Center = 2, Justified = 3 };

// The size of a font that fits a line, as a fraction of the line's height.
constexpr double fontShareOfLine = 0.85;

// The default font of the stage's texts.
QFont stageFont();
// The font as the stage draws it: unhinted, so that a text has the same shape at every size, and smoothed in grey.
QFont smoothed(QFont font, int pixelSize);

// Lengths are pixels.
struct TextLine {
    QString text;
    QFont font;  // its size is ignored
    double size = 0;
    QColor color;
    double kerning = 0;  // added after every character

    double width() const;
    double ascent() const;
    double height() const;

    // Replaces as much of the middle as necessary with an ellipsis.
    TextLine truncatedTo(double width) const;
    void draw(QPainter& painter, double left, double top) const;
};
