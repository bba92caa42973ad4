// Points, sizes and rectangles as the texts "{x, y}", "{width, height}" and "{{x, y}, {width, height}}", which archives
// and definition files hold. Malformed text reads as zeros. Thread-safe.
#pragma once

#include <QPointF>
#include <QRectF>
#include <QSizeF>
#include <QString>

QString textOfPoint(const QPointF& point);
QString textOfSize(const QSizeF& size);
QString textOfRect(const QRectF& rect);

QPointF pointFromText(const QString& text);
QSizeF sizeFromText(const QString& text);
QRectF rectFromText(const QString& text);
