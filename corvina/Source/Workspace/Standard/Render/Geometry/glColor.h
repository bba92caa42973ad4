// A colour as OpenGL takes it, each component from 0 to 1.
#pragma once

#include <QColor>

struct glColor {
    float r = 0;
    float g = 0;
    float b = 0;
    float a = 0;

    static glColor from(const QColor& color) { return {color.redF(), color.greenF(), color.blueF(), color.alphaF()}; }
    glColor withAlpha(float alpha) const { return {r, g, b, alpha}; }
    // The four components, for glColor4fv and glUniform4fv.
    const float* raw() const { return &r; }

    friend bool operator==(const glColor&, const glColor&) = default;
};
static_assert(sizeof(glColor) == 4 * sizeof(float));
