// Points and 4 × 4 matrices as OpenGL takes them: column after column, with the translation in elements 12 to 14.
//
// A product can be written in either order, whichever reads better. These three are the same matrix:
//
//     stage * move * scale                            // the last one acts on a point first
//     WsMultiplyMatrices({stage, move, scale})
//     scale.then(move).then(stage)                    // the first one acts first
#pragma once

#include <array>
#include <cmath>
#include <initializer_list>

struct glPoint3f {
    float x = 0;
    float y = 0;
    float z = 0;

    friend bool operator==(const glPoint3f&, const glPoint3f&) = default;
    friend glPoint3f operator+(glPoint3f a, glPoint3f b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
    friend glPoint3f operator-(glPoint3f a, glPoint3f b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
    friend glPoint3f operator*(glPoint3f a, float factor) { return {a.x * factor, a.y * factor, a.z * factor}; }
    friend float dot(glPoint3f a, glPoint3f b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
    friend glPoint3f cross(glPoint3f a, glPoint3f b)
    {
        return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
    }
    float length() const { return std::sqrt(dot(*this, *this)); }
};

struct glPoint4f {
    float x = 0;
    float y = 0;
    float z = 0;
    float w = 1;

    friend bool operator==(const glPoint4f&, const glPoint4f&) = default;
};

// All zero by default, which makes everything that is drawn with the matrix invisible.
struct WsMatrix {
    std::array<float, 16> elements {};

    static WsMatrix identity() { return scale(1); }
    static WsMatrix translation(float x, float y, float z = 0);
    static WsMatrix scale(float x, float y, float z);
    static WsMatrix scale(float factor) { return scale(factor, factor, factor); }
    // Counter-clockwise when the axis points at the viewer.
    static WsMatrix rotationX(float radians);
    static WsMatrix rotationZ(float radians);
    // The same matrices as those of glFrustum and glOrtho.
    static WsMatrix frustum(float left, float right, float bottom, float top, float nearPlane, float farPlane);
    static WsMatrix ortho(float left, float right, float bottom, float top, float nearPlane, float farPlane);

    float& operator[](size_t index) { return elements[index]; }
    float operator[](size_t index) const { return elements[index]; }
    const float* data() const { return elements.data(); }
    friend bool operator==(const WsMatrix&, const WsMatrix&) = default;

    friend WsMatrix operator*(const WsMatrix& second, const WsMatrix& first);
    friend glPoint4f operator*(const WsMatrix& matrix, const glPoint4f& point);
    WsMatrix then(const WsMatrix& next) const { return next * *this; }
};

// The product of a chain of matrices, of which the last acts on a point first.
WsMatrix WsMultiplyMatrices(std::initializer_list<WsMatrix> matrices);
