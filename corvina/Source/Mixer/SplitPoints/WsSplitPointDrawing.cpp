// How the Layer Editor looks.
#include <QPainter>
#include <QPainterPath>
#include <algorithm>

#include "corvina/Source/Mixer/Graph/GraphPlane.h"
#include "corvina/Source/Mixer/Models/WsKeyboardLayer.h"
#include "corvina/Source/Mixer/SplitPoints/KeyPlaces.h"
#include "corvina/Source/Mixer/SplitPoints/WsSplitPointView.h"
#include "corvina/Source/UI/Drawing/WsColorSource.h"
#include "frameworks/Tessel/theme.h"
#include "pelionpro/ui/NoteFormatter.h"

namespace {

QColor white(double level, double opacity = 1)
{
    return QColor::fromRgbF(float(level), float(level), float(level), float(opacity));
}

// One frame around all rectangles that touch each other.
void drawShadowAroundRects(QPainter& painter, const std::vector<QRectF>& rects)
{
    QPainterPath path;
    path.setFillRule(Qt::WindingFill);
    for (const auto& rect : rects)
        path.addRect(rect.adjusted(-1, -1, 1, 1));
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setBrush(Qt::NoBrush);
    for (const auto& [width, opacity] : {std::pair(5, 0.25), std::pair(3, 0.45), std::pair(1, 1.0)}) {
        painter.setPen(QPen(white(1, opacity), width));
        painter.drawPath(path.simplified());
    }
    painter.restore();
}

void drawKey(QPainter& painter, const keyPlaces::Key& key, QPointF origin, const QColor& color, const QColor& edge)
{
    QPainterPath path;
    path.setFillRule(Qt::WindingFill);
    path.addRect(key.upper.translated(origin));
    if (!key.lower.isEmpty())
        path.addRect(key.lower.translated(origin));
    painter.setPen(QPen(edge, 1));
    painter.setBrush(color);
    painter.drawPath(path.simplified());
}

}  // namespace

void WsSplitPointView::paintEvent(QPaintEvent*)
{
    m_layers = m_controller->keyboardLayers();
    QPainter painter(this);
    painter.fillRect(rect(), white(2.0 / 3));
    drawKeyboard(painter);
    drawLayerArea(painter);
    for (const auto& layer : m_layers)
        drawLayer(painter, layer);
    drawEditedLayer(painter);
    drawNearestEdges(painter);
}

void WsSplitPointView::drawKeyboard(QPainter& painter) const
{
    const auto origin = keyboardOrigin() + QPointF(0.5, 0.5);
    const auto colorOf = [this](int note) {
        const bool isBlack = keyPlaces::isBlack(note);
        if (note == m_trackedKey)
            return isEditing() ? QColor(0x4b9fe0) : isBlack ? QColor(0x4a5a69) : QColor(0xc6dcef);
        return isBlack ? white(0.12) : white(0.95);
    };
    for (const bool isBlack : {false, true})
        for (int note = 0; note < keyPlaces::keyCount; ++note)
            if (keyPlaces::isBlack(note) == isBlack)
                drawKey(painter, keyPlaces::keys()[size_t(note)], origin, colorOf(note), white(0.3));
    painter.setFont(theme::font(9));
    painter.setPen(white(0.365));
    for (int note = 0; note < keyPlaces::keyCount; note += 12)
        painter.drawText(keyPlaces::keys()[size_t(note)].lower.translated(keyboardOrigin()).adjusted(-4, 0, 4, 0),
            Qt::AlignCenter, NoteFormatter::noteName(note));
}

void WsSplitPointView::drawLayerArea(QPainter& painter) const
{
    const double bottom = keyboardOrigin().y() - 2;
    painter.fillRect(QRectF(0, 0, keyPlaces::width + 1, bottom), white(0.408));
    for (int note = 0; note <= keyPlaces::keyCount; ++note)
        painter.fillRect(QRectF(keyPlaces::notePosition(note), 0, 1, bottom), white(0.365));
    painter.fillRect(QRectF(0, bottom, keyPlaces::width + 1, 1), white(0.525));
}

void WsSplitPointView::drawLayer(QPainter& painter, const ShownLayer& layer) const
{
    const auto rects = rectsForLayer(layer);
    auto color = layer.effective->color();
    color.setAlphaF(1);
    for (const auto& [rect, opacity] : {std::pair(rects.main, 1.0), {rects.lowSmart, 0.4}, {rects.highSmart, 0.4}}) {
        if (rect.isEmpty())
            continue;
        painter.setOpacity(opacity);
        const auto inner = rect.adjusted(1, 1, -1, -1);
        QLinearGradient gradient(inner.bottomLeft(), inner.topLeft());
        gradient.setColorAt(0, WsColorSource::modifiedColorForColor(color, 0.5F));
        gradient.setColorAt(1, color);
        painter.fillRect(inner, gradient);
        frameRect(painter, rect, Qt::black);
        if (layer.isInspected)
            frameRect(painter, inner, white(1, 0.55));
    }
    painter.setOpacity(1);
    painter.setFont(theme::font(9));
    painter.setPen(Qt::white);
    const auto place = rects.main.adjusted(2, 0, -2, 0);
    painter.drawText(place, Qt::AlignCenter,
        painter.fontMetrics().elidedText(layer.effective->name(), Qt::ElideRight, int(place.width())));
}

void WsSplitPointView::drawEditedLayer(QPainter& painter) const
{
    if (!m_press || !m_press->layer)
        return;
    const bool isSmart = m_press->mode == SplitPointEditLowNoteSmart || m_press->mode == SplitPointEditHighNoteSmart;
    std::vector<QRectF> selection;
    for (const auto& layer : m_layers) {
        if (layer.stored != m_press->layer)
            continue;
        const auto rects = rectsForLayer(layer);
        selection.push_back((isSmart ? rects.unionRect() : rects.main).adjusted(1, 1, -1, -1));
        drawKeyGuide(painter, layer);
    }
    drawShadowAroundRects(painter, selection);
}

// Shows on the keyboard which keys the layer has.
void WsSplitPointView::drawKeyGuide(QPainter& painter, const ShownLayer& layer) const
{
    const auto& shown = *layer.effective;
    const int low = std::max(0, shown.lowNote() - shown.lowNoteSmart());
    const int high = std::min(keyPlaces::keyCount - 1, shown.highNote() + shown.highNoteSmart());
    auto color = shown.color();
    color.setAlphaF(0.5);
    painter.setBrush(color);
    painter.setPen(QPen(Qt::black, 1, Qt::SolidLine, Qt::SquareCap, Qt::MiterJoin));
    painter.drawPolygon(keyPlaces::outlineOfKeys(low, high).translated(keyboardOrigin() + QPointF(0.5, -0.5)));
}

void WsSplitPointView::drawNearestEdges(QPainter& painter) const
{
    if (m_trackedKey < 0 || m_nearestLayers.empty())
        return;
    const auto drawEdge = [&](int note, const QColor& color) {
        const int edge = keyPlaces::notePosition(note + (m_highNoteEdit ? 1 : 0));
        painter.fillRect(QRectF(edge, 0, 1, keyboardOrigin().y() - 2), color);
    };
    drawEdge(m_trackedKey, white(1, 0.6));
    const auto& nearest = *m_nearestLayers.back();
    drawEdge(m_highNoteEdit ? nearest.highNote() : nearest.lowNote(), white(1));

    std::vector<QRectF> guides;
    for (const auto& layer : m_layers)
        if (std::ranges::find(m_nearestLayers, layer.stored) != m_nearestLayers.end())
            guides.push_back(rectsForLayer(layer).main.adjusted(1, 1, -1, -1));
    if (isEditing())
        return drawShadowAroundRects(painter, guides);
    for (const auto& guide : guides) {
        const QRectF band(m_highNoteEdit ? guide.right() - 2 : guide.left() - 1, guide.y(), 3, guide.height());
        QLinearGradient glow(band.topLeft(), band.topRight());
        glow.setColorAt(m_highNoteEdit ? 1 : 0, white(1));
        glow.setColorAt(m_highNoteEdit ? 0 : 1, white(1, 0));
        painter.fillRect(band, glow);
    }
}
