/*
 * Builds transforms and multiplies them with each other and with points. Elements are addressed as
 * 4 × column + row, and a point is a column on the right of the matrix. Both rotations share one
 * helper, and a chain is folded through the matrix product, so the order of the factors decides
 * which transform acts first.
 */
#include "corvina/Source/Workspace/Standard/Render/Geometry/WsMatrix.h"

namespace {

// Turns the axis `from` towards the axis `to`.
WsMatrix rotation(size_t from, size_t to, float radians)
{
    auto matrix = WsMatrix::identity();
    matrix[4 * from + from] = matrix[4 * to + to] = std::cos(radians);
    // Column `from` holds the image of that axis: at 90 degrees it lands on `to`, so rotationZ
    // takes x to y.
    matrix[4 * from + to] = std::sin(radians);
    matrix[4 * to + from] = -std::sin(radians);
    return matrix;
}

}  // namespace

WsMatrix WsMatrix::translation(float x, float y, float z) { return {{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, y, z, 1}}; }

WsMatrix WsMatrix::scale(float x, float y, float z) { return {{x, 0, 0, 0, 0, y, 0, 0, 0, 0, z, 0, 0, 0, 0, 1}}; }

WsMatrix WsMatrix::rotationX(float radians) { return rotation(1, 2, radians); }

WsMatrix WsMatrix::rotationZ(float radians) { return rotation(0, 1, radians); }

WsMatrix WsMatrix::frustum(float left, float right, float bottom, float top, float nearPlane, float farPlane)
{
    WsMatrix matrix;
    matrix[0] = 2 * nearPlane / (right - left);
    matrix[5] = 2 * nearPlane / (top - bottom);
    matrix[8] = (right + left) / (right - left);
    matrix[9] = (top + bottom) / (top - bottom);
    matrix[10] = -(farPlane + nearPlane) / (farPlane - nearPlane);
    // Makes w equal to -z, so that dividing by w shrinks distant points. With planes at 1 and 3, z
    // = -1 gives depth -1 / 1 = -1 and z = -3 gives 3 / 3 = 1.
    matrix[11] = -1;
    matrix[14] = -2 * farPlane * nearPlane / (farPlane - nearPlane);
    return matrix;
}

WsMatrix WsMatrix::ortho(float left, float right, float bottom, float top, float nearPlane, float farPlane)
{
    auto matrix = scale(2 / (right - left), 2 / (top - bottom), -2 / (farPlane - nearPlane));
    matrix[12] = -(right + left) / (right - left);
    matrix[13] = -(top + bottom) / (top - bottom);
    matrix[14] = -(farPlane + nearPlane) / (farPlane - nearPlane);
    return matrix;
}

WsMatrix operator*(const WsMatrix& second, const WsMatrix& first)
{
    // Has to start at zero, because the loop adds to it.
    WsMatrix product;
    for (size_t column = 0; column < 4; ++column)
        for (size_t k = 0; k < 4; ++k)
            for (size_t row = 0; row < 4; ++row)
                product[4 * column + row] += second[4 * k + row] * first[4 * column + k];
    return product;
}

glPoint4f operator*(const WsMatrix& matrix, const glPoint4f& point)
{
    const auto row = [&](size_t r) {
        return matrix[r] * point.x + matrix[4 + r] * point.y + matrix[8 + r] * point.z + matrix[12 + r] * point.w;
    };
    return {row(0), row(1), row(2), row(3)};
}

WsMatrix WsMultiplyMatrices(std::initializer_list<WsMatrix> matrices)
{
    // An empty list yields the identity.
    auto product = WsMatrix::identity();
    for (const auto& matrix : matrices)
        product = product * matrix;
    return product;
}
