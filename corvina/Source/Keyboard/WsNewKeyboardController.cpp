/*
 * Lays out the piano, its bevels and its octave buttons, and keeps track of which white keys are
 * visible. Buttons and wheel scroll through scrollBy(), which reports the new range. A change of
 * size or width first notes the leftmost key, then calls layOut(), which places the views from the
 * data of the current size and scrolls back to that key. The width of the complete view serves as
 * the window width, so it has to be set before layOut() runs.
 */
#include "corvina/Source/Keyboard/WsNewKeyboardController.h"

#include <QLabel>
#include <QWheelEvent>
#include <algorithm>
#include <cmath>

#include "corvina/Source/Keyboard/WsNewKeyboardView.h"
#include "corvina/Source/UI/Drawing/WsGeometry.h"
#include "corvina/Source/UI/Views/WsButtonControl.h"

namespace {

// Counted in white keys from C-2, the lowest key: four octaves of seven keys make 28.
constexpr int keyOfC2 = 28;
constexpr int leftMargin = 15;
constexpr QSize buttonSize(13, 28);
// How far the user has to drag beyond the middle between two heights before the size changes.
constexpr int reluctance = 5;

int windowHeightOf(int sizeIndex) { return WsKeyboardDataInfo::ofSize(WsKeyboardSize(sizeIndex)).windowHeight; }

}  // namespace

// The members are created in the order of their declaration, and later ones need earlier ones as
// parents. The octave buttons also rely on m_completeView being there.
WsNewKeyboardController::WsNewKeyboardController(QWidget* content)
    : m_completeView(new QWidget(content)),
      m_scrollView(new QWidget(m_completeView)),
      m_keyboardView(new WsNewKeyboardView(m_scrollView)),
      m_leftBevelImageView(new QLabel(m_completeView)),
      m_rightBevelImageView(new QLabel(m_completeView)),
      m_leftButton(makeOctaveButton(WsImageSet::OctaveDown, tr("Octave down"), -1)),
      m_rightButton(makeOctaveButton(WsImageSet::OctaveUp, tr("Octave up"), 1))
{
    m_scrollView->installEventFilter(this);
    hideDependentViews();
    // A width of 0 is raised to the least allowed width, which layOut() then reads from the view.
    // As the view is already hidden, no range is reported.
    m_completeView->resize(windowWidthAdjustedToMultiplesOfKeyWidth(0), 0);
    layOut(keyOfC2);
}

WsButtonControl* WsNewKeyboardController::makeOctaveButton(WsImageSet image, const QString& name, int octaves)
{
    auto* button = new WsButtonControl(m_completeView);
    auto& cell = button->cell();
    cell.setImageID(image);
    cell.isContinuous = true;
    cell.showsDisabledWhenNotMainWindow = false;
    cell.imageInset = {4, 10};
    cell.accessibleName = name;
    cell.action = [this, octaves](Click) { scrollBy(octaves); };
    return button;
}

// ---- Scrolling -----------------------------------------------------------------------------------------------------

WhiteKeyRange WsNewKeyboardController::range() const { return m_keyboardView->keyRange(); }

// Emits nothing itself, unlike scrolling by button or wheel. The caller reads range() to learn how
// far the piano could scroll.
void WsNewKeyboardController::setLeftRangeKey(int whiteKey) { m_keyboardView->scrollToKey(whiteKey); }

void WsNewKeyboardController::scrollBy(int octaves)
{
    octaves < 0 ? m_keyboardView->scrollLeft(-octaves) : m_keyboardView->scrollRight(octaves);
    notifyRangeDelegate();
}

bool WsNewKeyboardController::eventFilter(QObject*, QEvent* event)
{
    if (event->type() != QEvent::Wheel)
        return false;
    const auto angle = static_cast<QWheelEvent*>(event)->angleDelta();
    // Turning the wheel away from the user gives positive angles and scrolls to lower keys. Small
    // movements add up: with 120 per step, three events of -50 make 150, which scrolls one octave
    // up and leaves 30. Division and remainder both cut toward zero, so this works alike in both
    // directions.
    m_wheelAngle -= angle.x() + angle.y();
    scrollBy(m_wheelAngle / QWheelEvent::DefaultDeltasPerStep);
    m_wheelAngle %= QWheelEvent::DefaultDeltasPerStep;
    return true;
}

void WsNewKeyboardController::notifyRangeDelegate()
{
    // Tests whether the view itself was hidden, not whether its window is on the screen.
    if (!m_completeView->isHidden())
        emit rangeDidChange(range());
}

// ---- Sizes ---------------------------------------------------------------------------------------------------------

WsKeyboardSize WsNewKeyboardController::keyboardSizeIndex() const { return m_keyboardView->sizeIndex(); }

void WsNewKeyboardController::setKeyboardSizeIndex(WsKeyboardSize size)
{
    // Read before the change, because the same scroll position means another key once the keys
    // have another width.
    const int leftKey = range().location;
    m_keyboardView->setSizeIndex(size);
    layOut(leftKey);
}

void WsNewKeyboardController::setWindowWidth(int width)
{
    const int leftKey = range().location;
    m_completeView->resize(width, m_completeView->height());
    layOut(leftKey);
}

int WsNewKeyboardController::windowWidthAdjustedToMultiplesOfKeyWidth(int width) const
{
    const auto& info = m_keyboardView->currentDataInfo();
    const int least = info.leastOctaves * info.octaveWidth + info.windowMargin;
    // Rounds to whole white keys, counted from the least width. With keys 10 wide and a least
    // width of 200, 234 becomes 230 and 236 becomes 240. The upper limit is the whole piano plus
    // the margin.
    const int snapped = int(std::lround(double(width - least) / info.ivoryKeyWidth)) * info.ivoryKeyWidth + least;
    return std::clamp(snapped, least, info.viewSize.width() + info.windowMargin);
}

QSize WsNewKeyboardController::windowWillResizeToSize(QSize size)
{
    const int index = int(keyboardSizeIndex());
    const auto middleTo = [&](int other) { return (windowHeightOf(index) + windowHeightOf(other)) / 2; };
    // The size changes by one step at most per call. With window heights of 200 and 240, the
    // middle is 220: the piano grows above 225 and shrinks below 215. In between it keeps its
    // size, so that it does not flicker between two sizes during a drag.
    if (index > int(WsKeyboardSize::Small) && size.height() < middleTo(index - 1) - reluctance)
        setKeyboardSizeIndex(WsKeyboardSize(index - 1));
    else if (index < int(WsKeyboardSize::Large) && size.height() > middleTo(index + 1) + reluctance)
        setKeyboardSizeIndex(WsKeyboardSize(index + 1));
    // The width is adjusted last, as the size chosen above decides how wide a key is.
    return {windowWidthAdjustedToMultiplesOfKeyWidth(size.width()), m_keyboardView->currentDataInfo().windowHeight};
}

void WsNewKeyboardController::layOut(int leftKey)
{
    const auto& info = m_keyboardView->currentDataInfo();
    const int height = info.viewYPos + info.scrollViewHeight;
    const int keysWidth = m_completeView->width() - info.windowMargin, right = leftMargin + keysWidth;
    const auto place = [&](QWidget* view, int x, int y, QSize size) {
        // The positions in the data count from the bottom, those of Qt from the top.
        view->setGeometry(WsRectFlipped({QPointF(x, y), size}, height).toRect());
    };
    const auto leftBevel = imageInSet(info.bevelsID, info.leftBevel);
    const auto rightBevel = imageInSet(info.bevelsID, info.rightBevel);
    m_leftBevelImageView->setPixmap(leftBevel.icon().pixmap(leftBevel.size()));
    m_rightBevelImageView->setPixmap(rightBevel.icon().pixmap(rightBevel.size()));

    m_completeView->setGeometry(0, info.windowHeight - height, m_completeView->width(), height);
    place(m_scrollView, leftMargin, info.viewYPos, {keysWidth, info.scrollViewHeight});
    place(m_leftBevelImageView, leftMargin - leftBevel.size().width(), info.viewBevelYPos, leftBevel.size());
    place(m_rightBevelImageView, right, info.viewBevelYPos, rightBevel.size());
    place(m_leftButton, -1, info.buttonY, buttonSize);
    place(m_rightButton, right + 2, info.buttonY, buttonSize);
    // Has to follow the placing of m_scrollView, whose new width limits how far the piano can
    // scroll.
    m_keyboardView->scrollToKey(leftKey);
    notifyRangeDelegate();
}
