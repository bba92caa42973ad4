// One line of text in one style, at any size, also a fractional one. Any thread.
#pragma once

#include <QColor>
#include <QFont>
#include <QString>

class QPainter;

// The values are those that layouts store.
enum class TextAlignment { Left = 0, Right = 1, Center = 2, Justified = 3 };

// A font of this share of a line's height fits the line.
constexpr double fontShareOfLine = 0.85;

// What the stage's texts are set in, unless the user has chosen a font.
QFont stageFont();
// The font as the stage draws it: unhinted, so that a text has the same shape at every size, and smoothed in grey.
QFont smoothed(QFont font, int pixelSize);

// Lengths are pixels.
struct TextLine {
    QString text;
    QFont font;  // whose own size does not count
    double size = 0;
    QColor color;
    double kerning = 0;  // added after every character

    double width() const;
    double ascent() const;
    double height() const;

    // With an ellipsis in place of as much of its middle as need be.
    TextLine truncatedTo(double width) const;
    void draw(QPainter& painter, double left, double top) const;
};
