/*
 * Shows the layers as bars above a keyboard and turns mouse gestures into edits of the stored
 * layers. A press sets m_press, which holds the mode, the layer and the movement not yet used;
 * moves and the scroll timer add to this movement, and transformLayer() converts it to notes and
 * calls the controller's edits. A press on a key instead moves the nearest ends, which are
 * collected beforehand and stay fixed during the drag. endEditing() finishes each gesture and
 * catches up on what was held back meanwhile. At the end, the view is put into a scroll area with
 * a hint above it.
 */
#include "corvina/Source/Mixer/SplitPoints/WsSplitPointView.h"

#include <QApplication>
#include <QLabel>
#include <QMouseEvent>
#include <QScrollArea>
#include <QScrollBar>
#include <QVBoxLayout>
#include <QWindow>
#include <algorithm>
#include <cmath>

#include "corvina/Source/Mixer/Models/WsKeyboardLayer.h"
#include "corvina/Source/Mixer/SplitPoints/KeyPlaces.h"
#include "corvina/Source/UI/Drawing/WsGeometry.h"
#include "platform/model/application/Picture.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/values/NoteFormatter.h"

namespace {

// The height of the keyboard plus the 2 pixels that separate it from the bars.
constexpr int layerAreaBottom = 66;  // from the lower edge of the view
constexpr int rowPitch = 16;
constexpr int rowHeight = 17;  // adjacent rows share a line
constexpr double edgeWidth = 8;
constexpr double smartEdgeWidth = 5;
constexpr int scrollInterval = 100;

// Shift is an alternative, as many window managers use Alt themselves.
bool isAlternate(Qt::KeyboardModifiers modifiers)
{
    // Compares for equality, so the key must be held alone: Alt together with Shift or Ctrl
    // doesn't count.
    return modifiers == Qt::AltModifier || modifiers == Qt::ShiftModifier;
}

QCursor cursorNamed(const char* name) { return QCursor(QPixmap::fromImage(Picture::named(name).image()), 8, 8); }

QRectF columns(int from, int to, double y)
{
    const double left = keyPlaces::notePosition(from);
    // `to` is the first column after the bar. The extra pixel is the line at the right edge, which
    // the bar shares with its neighbour: columns 60 to 72 give a width of 145.
    return {left, y, keyPlaces::notePosition(to) - left + 1, double(rowHeight)};
}

// An end that is dragged beyond the other one takes it along. On the way back, the other one returns as far as its
// place before the drag, `otherEnd`.
void bringBackOtherEnd(WsKeyboardLayer& layer, bool isHighNote, int otherEnd)
{
    // Example for the low end of 48 to 60: dragged to 65, it leaves the high end at 65, as max(60,
    // 65) is 65. Dragged back to 55, it gives max(60, 55), and the layer is 55 to 60.
    if (isHighNote)
        layer.setLowNote(std::min(otherEnd, layer.highNote()));
    else
        layer.setHighNote(std::max(otherEnd, layer.lowNote()));
}

// Names middle C, as some call it C3 and others C4.
class Hint : public QLabel {
public:
    Hint()
    {
        setMargin(4);
        setWordWrap(true);
        tell();
    }

private:
    void tell()
    {
        constexpr int middleC = 60;
        setText(WsSplitPointView::tr("To give a sound its part of the keys, drag the ends of its bar. A sound of the "
                                     "concert or set changes in all its patches. Middle C is %1.")
                    .arg(NoteFormatter::noteName(middleC)));
    }

    // The text contains the name of the note, so it must be set again when the setting changes.
    Observation m_observation = UserSettings::standard().observe("MiddleC", [this](const auto&) { tell(); });
};

}  // namespace

WsSplitPointView::WsSplitPointView(std::shared_ptr<WsSplitPointController> controller)
    : m_controller(std::move(controller))
{
    setAccessibleName(tr("Layer Editor"));
    setAccessibleDescription(tr("The ranges are set in MIDI Input."));
    setFocusPolicy(Qt::StrongFocus);  // otherwise the pane, which has no name, would take the keys
    // Keys are highlighted and cursors changed without a button pressed, and Qt sends such moves
    // only with tracking on.
    setMouseTracking(true);
    m_scrollTimer.setInterval(scrollInterval);
    connect(&m_scrollTimer, &QTimer::timeout, this, &WsSplitPointView::scrollWhileOutside);
    connect(m_controller.get(), &WsSplitPointController::layersChanged, this, [this] {
        // The size stays as it is during a drag; endEditing() calculates it afterwards.
        if (!isEditing())
            calculateNewFrame();
        update();
    });
    calculateNewFrame();
}

WsSplitPointView::~WsSplitPointView() = default;

void WsSplitPointView::calculateNewFrame()
{
    // Must come before rowCount(), which gives the count from the latest update.
    m_layers = m_controller->keyboardLayers();
    // Three rows need 66 + 48 + 1 = 115, which puts the top of the highest bar at exactly 0. The
    // last 1 is there because a bar is one pixel higher than the distance between rows.
    const int rows = layerAreaBottom + rowPitch * m_controller->rowCount() + 1;
    setMinimumSize(keyPlaces::width + 1, std::max(int(rowHeight * m_layers.size()) + 59, rows));
}

// ---- Positions -----------------------------------------------------------------------------------------------------

QPointF WsSplitPointView::keyboardOrigin() const { return {0, double(height() - keyPlaces::keyboardHeight)}; }

WsSplitPointView::LayerRects WsSplitPointView::rectsForLayer(const ShownLayer& layer) const
{
    const auto& shown = *layer.effective;
    const int low = shown.lowNote();
    const int high = shown.highNote();
    // Rows are counted from the keyboard upwards, so a higher view gets its free space at the top.
    const double y = height() - layerAreaBottom - rowPitch * layer.row - rowHeight;
    LayerRects rects {.main = columns(low, high + 1, y)};
    // Rectangles that aren't set here stay empty, and callers take this as "no free keys".
    if (shown.lowNoteSmart() != 0)
        rects.lowSmart = columns(std::max(0, low - shown.lowNoteSmart()), low, y);
    if (shown.highNoteSmart() != 0)
        rects.highSmart = columns(high + 1, std::min(keyPlaces::keyCount - 1, high + shown.highNoteSmart()) + 1, y);
    return rects;
}

// The areas point to `layer`, so it must be an element of m_layers, and the areas are valid only
// until m_layers is replaced.
std::vector<WsSplitPointView::Area> WsSplitPointView::areasOfLayer(const ShownLayer& layer) const
{
    const auto rects = rectsForLayer(layer);
    // An end that is scrolled out of sight is dragged from the edge of the view.
    const QRectF visible = visibleRegion().boundingRect();
    const auto seen = rects.main & QRectF(visible.x(), rects.main.y(), visible.width(), rects.main.height());
    // If no part of the bar is visible, the whole bar is used.
    const auto& main = seen.isEmpty() ? rects.main : seen;
    const auto leftOf = [](const QRectF& rect, double width) {
        return QRectF(rect.topLeft(), QSizeF(width, rect.height()));
    };
    const auto rightOf = [](const QRectF& rect, double width) {
        return QRectF(rect.right() - width, rect.y(), width, rect.height());
    };
    // On a bar that is 13 wide, the two ends overlap and leave nothing for moving. The low end is
    // listed first, so it gets the first 8 pixels and the high end the other 5.
    std::vector<Area> areas {
        {leftOf(main, edgeWidth), SplitPointEditLowNote, &layer},
        {main.adjusted(edgeWidth, 0, -edgeWidth, 0), SplitPointEditMoveLayer, &layer},
        {rightOf(main, edgeWidth), SplitPointEditHighNote, &layer},
    };
    if (!rects.lowSmart.isEmpty())
        areas.push_back({leftOf(rects.lowSmart, smartEdgeWidth), SplitPointEditLowNoteSmart, &layer});
    if (!rects.highSmart.isEmpty())
        areas.push_back({rightOf(rects.highSmart, smartEdgeWidth), SplitPointEditHighNoteSmart, &layer});
    return areas;
}

// Where bars touch, the first one is returned.
std::optional<WsSplitPointView::Area> WsSplitPointView::areaAt(QPointF point) const
{
    for (const auto& layer : m_layers)
        for (const auto& area : areasOfLayer(layer))
            if (WsPointInRect(point, area.rect))
                return area;
    return {};
}

// ---- Keys and cursors ----------------------------------------------------------------------------------------------

void WsSplitPointView::updateCursor(QPointF point, Qt::KeyboardModifiers modifiers)
{
    // Created at the first use, as pixmaps need a running application.
    static const auto trimHead = cursorNamed("Cursor_TrimHead");
    static const auto trimTail = cursorNamed("Cursor_TrimTail");
    static const auto moveRegion = cursorNamed("Cursor_MoveRegion");
    static const auto closedHand = cursorNamed("Cursor_ClosedHand");
    const auto area = areaAt(point);
    switch (area ? area->mode : SplitPointEditNone) {
    case SplitPointEditLowNote:
        // Once there are free keys, they have an area of their own with this cursor, so the end
        // keeps the usual one.
        return setCursor(isAlternate(modifiers) && area->layer->effective->lowNoteSmart() == 0 ? moveRegion : trimHead);
    case SplitPointEditHighNote:
        return setCursor(
            isAlternate(modifiers) && area->layer->effective->highNoteSmart() == 0 ? moveRegion : trimTail);
    case SplitPointEditLowNoteSmart:
    case SplitPointEditHighNoteSmart: return setCursor(moveRegion);
    case SplitPointEditMoveLayer: return setCursor(isEditing() ? closedHand : QCursor(Qt::ArrowCursor));
    default: return setCursor(Qt::ArrowCursor);
    }
}

// Beyond the keyboard, the last key stays current while the mouse button is down.
void WsSplitPointView::trackKey(QPointF point)
{
    const int key = keyPlaces::keyAt(point - keyboardOrigin());
    if (key >= 0 || !isEditing())
        m_trackedKey = key;
    // During an edit, the ends must stay the ones that were pressed. Otherwise, the drag would
    // catch the ends of other layers on its way.
    if (!isEditing())
        calculateNearestEnds();
    update();
}

// The ends that are nearest to the key, all on the same side of it. If two layers share a key, these are the upper end
// of one and the lower end of the other.
void WsSplitPointView::calculateNearestEnds()
{
    m_nearestEnds.clear();
    if (m_trackedKey < 0)
        return;
    int best = INT32_MAX;
    for (const auto& shown : m_layers) {
        if (!shown.stored)
            continue;
        const int toLow = m_trackedKey - shown.stored->lowNote();
        const int toHigh = m_trackedKey - shown.stored->highNote();
        // The sign tells the side: for a layer from 48 to 59, key 57 is 9 above the low end and -2
        // from the high end, so the high end is taken. If both are equally far, it's the low end.
        const int distance = std::abs(toHigh) < std::abs(toLow) ? toHigh : toLow;
        // A nearer end makes all those found so far obsolete.
        if (std::abs(distance) < std::abs(best)) {
            best = distance;
            m_nearestEnds.clear();
        }
        // Ends at the same distance on the other side are left out, as is a stored layer that is
        // already in the list because it has several bars.
        if (distance != best || std::ranges::find(m_nearestEnds, shown.stored, &LayerEnd::layer) != m_nearestEnds.end())
            continue;
        // With a single note, both ends are equally near. A key above it then moves the high end,
        // and other keys the low end, so the range grows towards the key.
        const bool isHighNote = toLow == toHigh ? toHigh > 0 : toHigh == best;
        // The last value is the opposite end before the drag, which bringBackOtherEnd() needs.
        m_nearestEnds.push_back(
            {shown.stored, isHighNote, isHighNote ? shown.stored->lowNote() : shown.stored->highNote()});
    }
}

// ---- The mouse -----------------------------------------------------------------------------------------------------

void WsSplitPointView::mousePressEvent(QMouseEvent* event)
{
    if (event->button() != Qt::LeftButton)
        return;
    m_layers = m_controller->keyboardLayers();
    // This has to happen before m_press is set, because trackKey() doesn't collect the nearest
    // ends during an edit.
    trackKey(event->position());
    const auto area = areaAt(event->position());
    m_press = Press {.mouse = event->position()};
    if (m_trackedKey >= 0) {
        m_press->mode = SplitPointEditKeyboard;
        // A click without any movement is enough to move the ends to the key.
        transformLayer();
    } else if (area && area->layer->stored) {
        pressLayer(*area, event->modifiers());
    }
    update();
}

void WsSplitPointView::pressLayer(const Area& area, Qt::KeyboardModifiers modifiers)
{
    m_press->mode = area.mode;
    if (isAlternate(modifiers) && area.mode == SplitPointEditLowNote)
        m_press->mode = SplitPointEditLowNoteSmart;
    if (isAlternate(modifiers) && area.mode == SplitPointEditHighNote)
        m_press->mode = SplitPointEditHighNoteSmart;
    const auto whole = rectsForLayer(*area.layer).main;
    // If the end is out of sight, the distance to it counts as movement from the start. With 240
    // pixels hidden on the left, the first step moves the low end by 20 notes, to where the mouse
    // is.
    if (m_press->mode == SplitPointEditLowNote)
        m_press->deltaX = area.rect.left() - whole.left();
    if (m_press->mode == SplitPointEditHighNote)
        m_press->deltaX = area.rect.right() - whole.right();
    m_press->layer = area.layer->stored;
    // Used for the two plain ends only; the other modes ignore it.
    m_press->otherEnd = m_press->mode == SplitPointEditLowNote ? m_press->layer->highNote() : m_press->layer->lowNote();
    // Must be set before the strip is selected. endEditing() clears it and then emits
    // selectionChanged().
    m_blockSelectionUpdate = true;
    updateCursor(m_press->mouse, modifiers);
    // Has to be last, as `area.layer` points into m_layers.
    m_controller->selectChannelStrip(*m_press->layer);  // this may replace the layers
}

void WsSplitPointView::mouseMoveEvent(QMouseEvent* event)
{
    if (m_press && !(event->buttons() & Qt::LeftButton))
        endEditing();  // the release event went to another widget
    if (!m_press) {
        trackKey(event->position());
        return updateCursor(event->position(), event->modifiers());
    }
    // Adds to the rest that transformLayer() left, so slow movements aren't lost.
    m_press->deltaX += event->position().x() - m_press->mouse.x();
    m_press->mouse = event->position();
    // The key must be up to date before transformLayer() moves the ends to it.
    if (m_press->mode == SplitPointEditKeyboard)
        trackKey(event->position());
    transformLayer();
    if (const auto visible = visibleRegion().boundingRect();
        event->position().x() >= visible.left() && event->position().x() <= visible.right())
        m_scrollTimer.stop();
    else if (!m_scrollTimer.isActive())
        m_scrollTimer.start();
}

void WsSplitPointView::mouseReleaseEvent(QMouseEvent* event)
{
    if (event->button() != Qt::LeftButton || !m_press)
        return;
    // The edit must be over before the next two calls: only then are the nearest ends collected
    // again and the closed hand dropped.
    endEditing();
    trackKey(event->position());
    updateCursor(event->position(), event->modifiers());
}

void WsSplitPointView::endEditing()
{
    m_press.reset();
    m_scrollTimer.stop();
    calculateNewFrame();
    update();
    // The flag is cleared before the signal, so a receiver already finds the view in its normal
    // state. Drags on the keyboard don't set it and emit nothing.
    if (std::exchange(m_blockSelectionUpdate, false))
        emit selectionChanged();
}

void WsSplitPointView::leaveEvent(QEvent*)
{
    // A drag goes on outside the view and still needs its key.
    if (isEditing())
        return;
    m_trackedKey = -1;
    // Without a key, this just empties the list, so the marked ends disappear.
    calculateNearestEnds();
    update();
}

bool WsSplitPointView::event(QEvent* event)
{
    // A hidden or disabled view may never get the release event, which would leave the edit open.
    if (m_press && (event->type() == QEvent::Hide || event->type() == QEvent::EnabledChange))
        endEditing();
    // Key events go to the widget with the focus, so watch its window for modifier keys. When the mouse leaves, a patch
    // change may already have removed this view from its window.
    if (event->type() == QEvent::Enter || event->type() == QEvent::Leave) {
        // The filter is removed from the old window first, so that one window at most is watched.
        if (m_watchedWindow)
            m_watchedWindow->removeEventFilter(this);
        m_watchedWindow = event->type() == QEvent::Enter ? window()->windowHandle() : nullptr;
        if (m_watchedWindow)
            m_watchedWindow->installEventFilter(this);
    }
    return QWidget::event(event);
}

bool WsSplitPointView::eventFilter(QObject* window, QEvent* event)
{
    if (event->type() == QEvent::KeyPress || event->type() == QEvent::KeyRelease)
        updateCursor(mapFromGlobal(QCursor::pos()), QGuiApplication::queryKeyboardModifiers());
    // The base class returns false, so the window still receives its keys.
    return QWidget::eventFilter(window, event);
}

// Converts the mouse's movement to whole notes. Steps that the layer refuses count as used, too.
void WsSplitPointView::transformLayer()
{
    using Controller = WsSplitPointController;
    if (m_press->mode == SplitPointEditKeyboard) {
        // m_trackedKey is valid here: the mode starts on a key, and trackKey() keeps the last one
        // when the mouse leaves the keyboard.
        for (const auto& [layer, isHighNote, otherEnd] : m_nearestEnds) {
            Controller::setEndNoteForLayersIsHighNote(m_trackedKey, {layer}, isHighNote);
            bringBackOtherEnd(*layer, isHighNote, otherEnd);
        }
    } else if (m_press->layer) {
        // Rounds to the nearest note, so an end follows once the mouse is more than half a column
        // away. 20 pixels give 2 notes and leave a rest of -4, which the next movement has to make
        // up for.
        const int notes = int(std::nearbyint(m_press->deltaX / keyPlaces::columnWidth));
        if (notes == 0)
            return;
        m_press->deltaX -= notes * keyPlaces::columnWidth;
        auto& layer = *m_press->layer;
        switch (m_press->mode) {
        case SplitPointEditLowNote:
            Controller::transformLowNote(layer, notes);
            // Follows each step of the low end, as the step may have pushed the high end along or
            // made room for its return.
            bringBackOtherEnd(layer, false, m_press->otherEnd);
            break;
        case SplitPointEditLowNoteSmart: Controller::transformLowNoteSmart(layer, notes); break;
        case SplitPointEditHighNote:
            Controller::transformHighNote(layer, notes);
            bringBackOtherEnd(layer, true, m_press->otherEnd);
            break;
        case SplitPointEditHighNoteSmart: Controller::transformHighNoteSmart(layer, notes); break;
        default: Controller::moveLayer(layer, notes);
        }
    }
    update();
}

// While the mouse is held outside the visible part, scrolls in that direction and continues the edit.
void WsSplitPointView::scrollWhileOutside()
{
    // QScrollArea puts its widget into a viewport, so the scroll area is the parent's parent.
    // Without one, there is nothing to scroll.
    auto* scrollView = qobject_cast<QScrollArea*>(parentWidget() ? parentWidget()->parentWidget() : nullptr);
    if (!m_press || !scrollView)
        return m_scrollTimer.stop();
    constexpr double share = 0.3;
    const QRectF visible = visibleRegion().boundingRect();
    const double mouse = mapFromGlobal(QCursor::pos()).x();
    // Negative on the left, positive on the right and 0 inside. The speed grows with the distance:
    // 50 pixels outside scroll by 15 per tick.
    const double distance = mouse < visible.left() ? mouse - visible.left() : std::max(0.0, mouse - visible.right());
    auto* bar = scrollView->horizontalScrollBar();
    const int before = bar->value();
    bar->setValue(before + int(std::round(distance * share)));
    // Takes the distance that the bar really moved, which is less than requested at either end of
    // the range.
    const int moved = bar->value() - before;
    // The mouse stands still on the screen, but the view has moved below it. Both values change,
    // so the edit continues and the next mouse event doesn't count the same distance again.
    m_press->mouse.rx() += moved;
    m_press->deltaX += moved;
    if (m_press->mode == SplitPointEditKeyboard)
        trackKey(m_press->mouse);
    transformLayer();
}

// ---- The inspector -------------------------------------------------------------------------------------------------

std::unique_ptr<QWidget> newSplitPointInspector(std::unique_ptr<WsSplitPointView> view)
{
    auto scrollView = std::make_unique<QScrollArea>();
    scrollView->setFocusPolicy(Qt::NoFocus);  // the view takes the keys, as it has a name
    scrollView->setFrameShape(QFrame::NoFrame);
    // The view fills the area but never gets smaller than its minimum size, so calculateNewFrame()
    // determines when scroll bars are needed.
    scrollView->setWidgetResizable(true);
    auto* vertical = scrollView->verticalScrollBar();
    // The keyboard is at the bottom, so this keeps it in sight when rows are added.
    QObject::connect(
        vertical, &QScrollBar::rangeChanged, vertical, [vertical](int, int maximum) { vertical->setValue(maximum); });
    // Shows the middle of the keyboard until the user scrolls.
    auto* horizontal = scrollView->horizontalScrollBar();
    QObject::connect(horizontal, &QScrollBar::rangeChanged, horizontal, [horizontal, start = 0](int, int end) mutable {
        constexpr int middle = 64;
        // `start` is the position set here last. A different value means that the user has
        // scrolled, and it is left alone.
        if (horizontal->value() != start)
            return;
        // The visible width is about width - end. At 600 pixels, `end` is 943; key 64 is at 768,
        // minus half the visible width gives 469.
        start = std::clamp(keyPlaces::notePosition(middle) - (keyPlaces::width - end) / 2, 0, end);
        horizontal->setValue(start);
    });
    // Passes the ownership to the scroll area, after the handlers are connected, so that they
    // notice the first range.
    scrollView->setWidget(view.release());

    auto inspector = std::make_unique<QWidget>();
    auto* rows = new QVBoxLayout(inspector.get());
    rows->setContentsMargins({});
    rows->setSpacing(0);
    rows->addWidget(new Hint);
    // The stretch factor gives all spare height to the editor, and the hint keeps what its text
    // needs.
    rows->addWidget(scrollView.release(), 1);
    return inspector;
}
