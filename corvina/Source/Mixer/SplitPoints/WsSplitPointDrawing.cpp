// Drawing of the Layer Editor.
#include <QPainter>
#include <QPainterPath>
#include <algorithm>

#include "corvina/Source/Foundation/WsColorSource.h"
#include "corvina/Source/Mixer/Graph/GraphPlane.h"
#include "corvina/Source/Mixer/Models/WsKeyboardLayer.h"
#include "corvina/Source/Mixer/SplitPoints/KeyPlaces.h"
#include "corvina/Source/Mixer/SplitPoints/WsSplitPointView.h"
#include "frameworks/Tessel/theme.h"
#include "platform/model/values/NoteFormatter.h"

namespace {

QColor white(double level, double opacity = 1)
{
    return QColor::fromRgbF(float(level), float(level), float(level), float(opacity));
}

QPainterPath outlineOf(const QRectF& rect)
{
    QPainterPath path;
    path.addRect(rect);
    return path;
}

// Draws one common frame around rectangles that touch each other. Each rectangle has a glow, which is clipped where
// another rectangle is.
void drawShadowAroundRects(QPainter& painter, const std::vector<QRectF>& rects)
{
    static const auto corner = Picture::named("SplitPointEditor_Selection_Corner");
    static const auto edge = Picture::named("SplitPointEditor_Selection_Edge");
    const QSizeF glow = corner.size();
    QPainterPath inside;
    for (const auto& rect : rects)
        inside = inside.united(outlineOf(rect));
    painter.save();
    // The clip is everything outside the united rectangles. So the glow of one rectangle can't
    // cover its neighbour, and no line appears where the two touch.
    QPainterPath all;
    all.addRect(painter.window());
    painter.setClipPath(all.subtracted(inside));
    for (const auto& rect : rects) {
        painter.save();
        painter.translate(rect.topLeft());
        // Goes around the rectangle clockwise, drawing one corner and one side at a time. After
        // each side, the origin moves to the next corner and the axes turn by 90 degrees, so that
        // "above" is outside again. For 100 x 17, the origin visits (100, 0), (100, 17) and (0,
        // 17) and ends where it began.
        for (const double length : {rect.width(), rect.height(), rect.width(), rect.height()}) {
            corner.draw(painter, {{-glow.width(), -glow.height()}, glow});
            edge.draw(painter, {0, -glow.height(), length, glow.height()});
            painter.translate(length, 0);
            painter.rotate(90);
        }
        painter.restore();
    }
    painter.restore();
}

// Draws the octave that starts at x. The last one ends with G, followed by the right end of the picture.
void drawOctave(QPainter& painter, const Picture& picture, double x, double y, bool isLast)
{
    constexpr double endWidth = 9;
    // The width of the white keys from C to G: 20 + 20 + 20 + 21 + 21.
    constexpr double lastWidth = 102;
    const double height = picture.size().height();
    const double width = isLast ? lastWidth : picture.size().width();
    picture.draw(painter, {x, y, width, height}, {0, 0, width, height});
    if (isLast)
        picture.draw(
            painter, {x + width, y, endWidth, height}, {picture.size().width() - endWidth, 0, endWidth, height});
}

}  // namespace

void WsSplitPointView::paintEvent(QPaintEvent*)
{
    // The layers are fetched again for each painting, which replaces the elements of m_layers.
    // Pointers to them, as in Area, must not be kept across a repaint.
    m_layers = m_controller->keyboardLayers();
    QPainter painter(this);
    painter.fillRect(rect(), white(2.0 / 3));
    drawKeyboard(painter);
    drawLayerArea(painter);
    // The frames and edges that follow must lie on top of the bars, so all bars are drawn first.
    for (const auto& layer : m_layers)
        drawLayer(painter, layer);
    drawEditedLayer(painter);
    drawNearestEdges(painter);
}

void WsSplitPointView::drawKeyboard(QPainter& painter) const
{
    static const auto keys = Picture::named("SplitPointEditor_Keys");
    static const auto keysMouseOver = Picture::named("SplitPointEditor_Keys_MouseOver");
    static const auto keysMouseDown = Picture::named("SplitPointEditor_Keys_MouseDown");
    const auto origin = keyboardOrigin();
    const auto drawOctaveOf = [&](int note, const Picture& picture) {
        const int first = note - note % 12;
        // Columns and keys agree at each C, so the column's position serves for the picture of the
        // keys as well. The octave that starts at 120 is the last: 120 + 12 exceeds 128, while 108
        // + 12 doesn't.
        drawOctave(painter, picture, keyPlaces::notePosition(first), origin.y(), first + 12 > keyPlaces::keyCount);
    };
    for (int note = 0; note < keyPlaces::keyCount; note += 12)
        drawOctaveOf(note, keys);
    if (m_trackedKey >= 0) {
        const auto& key = keyPlaces::keys()[size_t(m_trackedKey)];
        painter.save();
        // The highlighted picture shows a whole octave, so it is clipped to the shape of the key.
        // A black key's lower part is empty and adds nothing.
        painter.setClipPath(outlineOf(key.upper).united(outlineOf(key.lower)).translated(origin));
        drawOctaveOf(m_trackedKey, isEditing() ? keysMouseDown : keysMouseOver);
        painter.restore();
    }
    painter.setFont(theme::font(9));
    painter.setPen(white(0.365));
    // Labels each C. The box is 4 wider than the key on both sides, which leaves room for the name
    // and keeps it centred.
    for (int note = 0; note < keyPlaces::keyCount; note += 12)
        painter.drawText(keyPlaces::keys()[size_t(note)].lower.translated(origin).adjusted(-4, 0, 4, 0),
            Qt::AlignCenter, NoteFormatter::noteName(note));
}

void WsSplitPointView::drawLayerArea(QPainter& painter) const
{
    // Leaves 2 pixels above the keyboard; with the keyboard's height of 64, that makes the 66 of
    // layerAreaBottom in the view.
    const double bottom = keyboardOrigin().y() - 2;
    painter.fillRect(QRectF(0, 0, keyPlaces::width + 1, bottom), white(0.408));
    // Includes keyCount itself, for the line at the right edge of the last column. This line is
    // why the area is one pixel wider than keyPlaces::width.
    for (int note = 0; note <= keyPlaces::keyCount; ++note)
        painter.fillRect(QRectF(keyPlaces::notePosition(note), 0, 1, bottom), white(0.365));
    painter.fillRect(QRectF(0, bottom, keyPlaces::width + 1, 1), white(0.525));
}

void WsSplitPointView::drawLayer(QPainter& painter, const ShownLayer& layer) const
{
    const auto rects = rectsForLayer(layer);
    auto color = layer.effective->color();
    color.setAlphaF(1);
    // The free keys are drawn like the range itself, but fainter. Their rectangles are empty if
    // the layer has none.
    for (const auto& [rect, opacity] : {std::pair(rects.main, 1.0), {rects.lowSmart, 0.4}, {rects.highSmart, 0.4}}) {
        if (rect.isEmpty())
            continue;
        painter.setOpacity(opacity);
        // Leaves room for the black frame. The inspected channel's bars get a second, light frame
        // inside it.
        const auto inner = rect.adjusted(1, 1, -1, -1);
        QLinearGradient gradient(inner.bottomLeft(), inner.topLeft());
        gradient.setColorAt(0, WsColorSource::modifiedColorForColor(color, 0.5F));
        gradient.setColorAt(1, color);
        painter.fillRect(inner, gradient);
        frameRect(painter, rect, Qt::black);
        if (layer.isInspected)
            frameRect(painter, inner, white(1, 0.55));
    }
    // Otherwise, the name would be as faint as the free keys drawn last.
    painter.setOpacity(1);
    painter.setFont(theme::font(9));
    painter.setPen(Qt::black);  // as on the strips: white is hard to read on most colours
    // Centres the name in the visible part of the bar, so that a long bar keeps its name in sight
    // while scrolling.
    const auto place = (rects.main & QRectF(visibleRegion().boundingRect())).adjusted(2, 0, -2, 0);
    painter.drawText(place, Qt::AlignCenter,
        painter.fontMetrics().elidedText(layer.effective->name(), Qt::ElideRight, int(place.width())));
}

void WsSplitPointView::drawEditedLayer(QPainter& painter) const
{
    // A drag on the keyboard has no layer of its own; drawNearestEdges() marks the layers that it
    // changes.
    if (!m_press || !m_press->layer)
        return;
    const bool isSmart = m_press->mode == SplitPointEditLowNoteSmart || m_press->mode == SplitPointEditHighNoteSmart;
    std::vector<QRectF> selection;
    for (const auto& layer : m_layers) {
        // Several bars can have the same stored layer. All of them change with the edit, so all
        // are marked.
        if (layer.stored != m_press->layer)
            continue;
        const auto rects = rectsForLayer(layer);
        selection.push_back((isSmart ? rects.unionRect() : rects.main).adjusted(1, 1, -1, -1));
        drawKeyGuide(painter, layer);
    }
    drawShadowAroundRects(painter, selection);
}

// Marks the keys of the layer on the keyboard.
void WsSplitPointView::drawKeyGuide(QPainter& painter, const ShownLayer& layer) const
{
    const auto& shown = *layer.effective;
    // Includes the free keys, within the keyboard: a low note of 48 with 5 free keys starts at 43.
    const int low = std::max(0, shown.lowNote() - shown.lowNoteSmart());
    const int high = std::min(keyPlaces::keyCount - 1, shown.highNote() + shown.highNoteSmart());
    auto color = shown.color();
    color.setAlphaF(0.5);
    painter.setBrush(color);
    painter.setPen(QPen(Qt::black, 1, Qt::SolidLine, Qt::SquareCap, Qt::MiterJoin));
    // Half a pixel to the right and up puts the line, which is 1 wide, on whole pixels. It also
    // keeps the lower edge inside the view, whose height is where the keys end.
    painter.drawPolygon(keyPlaces::outlineOfKeys(low, high).translated(keyboardOrigin() + QPointF(0.5, -0.5)));
}

void WsSplitPointView::drawNearestEdges(QPainter& painter) const
{
    if (m_trackedKey < 0 || m_nearestEnds.empty())
        return;
    // The ends were collected at the same distance from the key, and thus on the same note, so one
    // of them stands for all.
    const auto& [nearest, isHighNote, otherEnd] = m_nearestEnds.back();
    // A high note ends at the right side of its column, which is the left edge of the next one.
    // For note 127, this is notePosition(128), the end of the keyboard.
    const auto drawEdge = [&, toEdge = isHighNote ? 1 : 0](int note, const QColor& color) {
        const int edge = keyPlaces::notePosition(note + toEdge);
        painter.fillRect(QRectF(edge, 0, 1, keyboardOrigin().y() - 2), color);
    };
    // The faint line shows where a click would put the end, the solid one where it is now.
    drawEdge(m_trackedKey, white(1, 0.6));
    drawEdge(isHighNote ? nearest->highNote() : nearest->lowNote(), white(1));

    std::vector<QRectF> guides;
    for (const auto& layer : m_layers) {
        // Layers without a stored one are never found here, as calculateNearestEnds() leaves them
        // out.
        const auto end = std::ranges::find(m_nearestEnds, layer.stored, &LayerEnd::layer);
        if (end == m_nearestEnds.end())
            continue;
        const auto guide = rectsForLayer(layer).main.adjusted(1, 1, -1, -1);
        guides.push_back(guide);
        // Before a click, a glow marks the end that would move. During the drag, the whole bars
        // are framed instead.
        if (isEditing())
            continue;
        // The glow is strongest at the outer side of the bar and fades inwards, so its direction
        // depends on the end.
        const QRectF band(end->isHighNote ? guide.right() - 2 : guide.left() - 1, guide.y(), 3, guide.height());
        QLinearGradient glow(band.topLeft(), band.topRight());
        glow.setColorAt(end->isHighNote ? 1 : 0, white(1));
        glow.setColorAt(end->isHighNote ? 0 : 1, white(1, 0));
        painter.fillRect(band, glow);
    }
    if (isEditing())
        drawShadowAroundRects(painter, guides);
}
