/*
 * Runs one window that shows either the piano or the computer keyboard, and passes key events to
 * the latter. open() sets the mode, switches the views, finds a place on a screen and animates to
 * the size remembered for that mode. The octave picker holds the visible range for both modes,
 * which carries it over when they are switched. The window also follows the main window:
 * orderOut() hides it for a while and sets m_orderedOut, and orderFront() brings back only a
 * window hidden that way, while closing clears the flag and ends the computer keyboard's playing.
 */
#include "corvina/Source/Keyboard/WsNewKeyboardWindowController.h"

#include <QAbstractButton>
#include <QApplication>
#include <QKeyEvent>
#include <QScreen>
#include <QWindow>

#include "corvina/Source/Keyboard/ComputerKeycaps.h"
#include "corvina/Source/Keyboard/WsKeyboardFrameView.h"
#include "corvina/Source/Keyboard/WsNewCapsLockKeyboardController.h"
#include "corvina/Source/Keyboard/WsNewKeyboardController.h"
#include "corvina/Source/Keyboard/WsNewKeyboardView.h"
#include "corvina/Source/UI/Drawing/WsGeometry.h"
#include "corvina/Source/UI/Views/WsSwitchControl.h"
#include "frameworks/Tessel/theme.h"
#include "platform/model/values/GeometryText.h"
#include "platform/ui/TextField.h"
#include "platform/ui/closeByKey.h"

namespace {

// One octave from C2, in white keys counted from C-2: the first key, then the number of keys.
constexpr WhiteKeyRange firstRange {28, 7};
constexpr QPoint firstPlace(450, 450);  // from the bottom left corner of the screen
constexpr QPoint switchPlace(12, 27);
constexpr int pickerTop = 26;
constexpr int computerKeyboardTop = 52;
// What setDetailsAreaVisible() adds to the height of the window, or takes off again.
constexpr int detailsHeight = 125;
constexpr int animationMilliseconds = 200;

bool isModifier(const QKeyEvent& event)
{
    switch (event.key()) {
    case Qt::Key_Shift:
    case Qt::Key_Control:
    case Qt::Key_Alt:
    case Qt::Key_AltGr:
    case Qt::Key_Meta:
    case Qt::Key_Super_L:
    case Qt::Key_Super_R: return true;
    default: return false;
    }
}

// Asked for presses and shortcuts but not for releases: a note that was begun has to end even if a
// dialog has opened or a modifier is held by then.
bool isMeantForOthers(const QKeyEvent& keyDown)
{
    constexpr auto modifiers = Qt::ShiftModifier | Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier;
    return keyDown.modifiers() & modifiers || QApplication::activeModalWidget() || QApplication::activePopupWidget()
        || takesTyping(QApplication::focusWidget());
}

}  // namespace

WsNewKeyboardWindowController::WsNewKeyboardWindowController() : WindowController(std::make_unique<JxTexturedWindow>())
{
    auto& window = texturedWindow();
    window.setCanBecomeKeyWindow(true);
    window.setCanBecomeMainWindow(false);
    window.setDelegate(*this);
    closeByKey(window);
    // The screen's y axis points down, so a place above the bottom needs a negative offset.
    m_lastTopLeftWindowPoint = window.screen()->geometry().bottomLeft() + QPoint(firstPlace.x(), -firstPlace.y());
    makeControls();

    m_sizeAnimation.setDuration(animationMilliseconds);
    m_sizeAnimation.setEasingCurve(QEasingCurve::InOutSine);
    connect(&m_sizeAnimation, &QVariantAnimation::valueChanged, this, [this](const QVariant& size) {
        // The value can also change while the animation is not running, as when animateToSize()
        // sets a new start. Only a running animation may resize the window.
        if (m_sizeAnimation.state() == QAbstractAnimation::Running)
            this->window()->resize(size.toSize());
    });
    // Connected after makeControls(), because layOut() uses the picker and the computer keyboard.
    connect(&window, &JxTexturedWindow::resized, this, &WsNewKeyboardWindowController::layOut);
    // The release of a held key may go to another application, so its note would never end.
    connect(qGuiApp, &QGuiApplication::applicationStateChanged, this, [this](Qt::ApplicationState state) {
        if (state != Qt::ApplicationActive && this->window()->isVisible())
            playingNotesOff();
    });
}

WsNewKeyboardWindowController::~WsNewKeyboardWindowController()
{
    // The base class still holds the window when the members of this class are already gone.
    // Nothing the window does from here on may reach this object.
    window()->removeEventFilter(this);
    window()->disconnect(this);
}

void WsNewKeyboardWindowController::makeControls()
{
    auto* content = texturedWindow().contentView();
    m_newKeyboardController = std::make_unique<WsNewKeyboardController>(content);
    m_newCapsLockKeyboardController = std::make_unique<WsNewCapsLockKeyboardController>(content);
    connect(&capsLockKeyboardController().detailsButton(), &QAbstractButton::clicked, this,
        &WsNewKeyboardWindowController::setDetailsAreaVisible);

    m_pickerView = new DfOctavePickerView(content);
    m_pickerView->setDragRaster(WhiteKeyRange::keysInOctave);
    m_pickerView->setClickRaster(WhiteKeyRange::keysInOctave);
    m_pickerView->setKeyRange(firstRange);
    // The picker asks for a position, and setLeftRangeKey() gives it back the range that was
    // actually reached.
    connect(
        m_pickerView, &DfOctavePickerView::moved, this, [this] { setLeftRangeKey(m_pickerView->keyRange().location); });
    // Needs no check of the mode, as a hidden piano does not report its range.
    connect(&keyboardController(), &WsNewKeyboardController::rangeDidChange, m_pickerView,
        &DfOctavePickerView::setKeyRange);
    connect(&capsLockKeyboardController(), &WsNewCapsLockKeyboardController::rangeDidChange, this,
        [this](WhiteKeyRange range) {
            // The computer keyboard can go on playing while the piano is visible. Its range must
            // not move the picker then.
            if (!showsPiano())
                m_pickerView->setKeyRange(range);
        });

    m_switchButton = new WsSwitchControl(content);
    // The index of a segment is cast to a WsKeyboardViewMode and back, so the segments have to be
    // in the order of its values.
    m_switchButton->configForButtonCells(
        {WsImageSet::PianoSegment, WsImageSet::ComputerKeyboardSegment}, WsImageSet::SegmentDivider);
    m_switchButton->buttonCell(0).toolTip = tr("Keyboard");
    m_switchButton->buttonCell(1).toolTip = tr("Keystrum");
    m_switchButton->setShowsDisabledWhenNotMainWindow(false);
    m_switchButton->setAcceptsFirstMouse(true);
    m_switchButton->setGeometry({switchPlace, m_switchButton->sizeHint()});
    connect(
        m_switchButton, &WsSwitchControl::clicked, this, [this](int index) { open(WsKeyboardViewMode(index), false); });
}

// ---- Opening and switching -----------------------------------------------------------------------------------------

void WsNewKeyboardWindowController::open(WsKeyboardViewMode mode, bool center)
{
    const bool wasVisible = window()->isVisible();
    // Choosing the current mode again does nothing, not even centre the window.
    if (wasVisible && mode == m_currentViewMode)
        return;
    // Has to come before the switch, so that notes held in the old mode do not outlast it.
    if (wasVisible)
        playingNotesOff();
    // Opening replaces a pending return by orderFront().
    m_orderedOut = false;
    m_currentViewMode = mode;
    showViewsOfCurrentMode();

    QRect frame(wasVisible ? window()->pos() : m_lastTopLeftWindowPoint, sizeOfCurrentMode());
    // A place restored by setStates() decides the screen, unless no screen is there any more.
    // Otherwise a hidden window opens on the screen of the main window, and a visible one stays on
    // its own.
    const auto* ofPlace = m_hasFormerPlace ? QGuiApplication::screenAt(frame.center()) : nullptr;
    const auto* above = m_mainWindow && !wasVisible ? m_mainWindow.data() : window();
    const auto screen = (ofPlace ? ofPlace : above->screen())->availableGeometry();
    if (center)
        frame.moveCenter(screen.center());
    // Shifts the window into the area not taken by panels, for instance if the new mode is larger
    // or the screen has become smaller.
    m_lastTopLeftWindowPoint = WsRectMoveInside(frame, screen).toRect().topLeft();
    window()->move(m_lastTopLeftWindowPoint);
    // A hidden window gets its size at once here, so it is shown below with its final place and
    // size.
    animateToSize(frame.size());
    if (!wasVisible) {
        window()->setWindowState(Qt::WindowNoState);
        showWindow();
    }
}

void WsNewKeyboardWindowController::showViewsOfCurrentMode()
{
    auto& piano = keyboardController();
    auto& computerKeyboard = capsLockKeyboardController();
    // Read first, because a piano that is not hidden reports its range during setWindowWidth() and
    // so changes the picker.
    const int leftKey = m_pickerView->keyRange().location;
    m_switchButton->setSelectedIndex(int(m_currentViewMode));
    m_pickerView->setLarge(showsPiano());
    if (showsPiano()) {
        // Only hides the computer keyboard and leaves it enabled, so it can still be played by
        // typing.
        computerKeyboard.hideDependentViews();
        piano.setWindowWidth(m_pianoSize.width());
        piano.keyboardView().allVisualKeysUp();
        piano.keyboardView().setEnabled(true);
        piano.showDependentViews();
        window()->setWindowTitle(tr("Keyboard"));
        // Only the piano can be resized by the user; the computer keyboard changes its height
        // through the details area alone.
        texturedWindow().setJxStyleMask(JxTexturedWindow::Closable | JxTexturedWindow::Resizable);
    } else {
        piano.hideDependentViews();
        computerKeyboard.updateKeyboardLayout();
        computerKeyboard.allVisualKeysUp();
        computerKeyboard.setEnabled(true);
        computerKeyboard.showDependentViews();
        window()->setWindowTitle(tr("Keystrum"));
        texturedWindow().setJxStyleMask(JxTexturedWindow::Closable);
    }
    // Applies the old position to the new mode, now that its views have their size.
    setLeftRangeKey(leftKey);
}

void WsNewKeyboardWindowController::setLeftRangeKey(int whiteKey)
{
    // Both controllers offer the same two methods, but have no common type here. The range is read
    // back because the position may have been limited to what the keyboard can show.
    const auto set = [&](auto& controller) {
        controller.setLeftRangeKey(whiteKey);
        m_pickerView->setKeyRange(controller.range());
    };
    showsPiano() ? set(keyboardController()) : set(capsLockKeyboardController());
}

// ---- Sizes ---------------------------------------------------------------------------------------------------------

void WsNewKeyboardWindowController::setDetailsAreaVisible(bool isVisible)
{
    // A call without a change must not alter the height again. Setting the button below does not
    // emit clicked(), so it does not lead back here.
    if (std::exchange(m_isDetailsAreaVisible, isVisible) == isVisible)
        return;
    capsLockKeyboardController().detailsButton().setChecked(isVisible);
    // The height is also adjusted while the piano is visible, and takes effect the next time the
    // computer keyboard is opened.
    m_computerKeyboardSize.rheight() += isVisible ? detailsHeight : -detailsHeight;
    if (m_currentViewMode == WsKeyboardViewMode::ComputerKeyboard)
        animateToSize(m_computerKeyboardSize);
}

QSize WsNewKeyboardWindowController::windowWillResizeToSize(QSize size)
{
    // Otherwise the next step of the animation would undo what the user drags.
    m_sizeAnimation.stop();
    if (showsPiano()) {
        // May switch the piano to another size. The allowed width is then applied, and the result
        // is kept for the next time the piano is opened.
        m_pianoSize = keyboardController().windowWillResizeToSize(size);
        keyboardController().setWindowWidth(m_pianoSize.width());
    }
    // For the computer keyboard the requested size is ignored.
    return sizeOfCurrentMode();
}

// Keeps the top left corner.
void WsNewKeyboardWindowController::animateToSize(QSize size)
{
    m_sizeAnimation.stop();
    if (window()->isVisible()) {
        // Starts from the present size, so a change in the middle of an animation continues
        // without a jump.
        m_sizeAnimation.setStartValue(window()->size());
        m_sizeAnimation.setEndValue(size);
        m_sizeAnimation.start();
    } else {
        window()->resize(size);
    }
    // Needed even if the window keeps its size, as the views may have been switched and no resize
    // would follow.
    layOut();
}

void WsNewKeyboardWindowController::layOut()
{
    const int keysWidth = computerKeys::pictureSize.width();
    m_pickerView->move((window()->width() - m_pickerView->width()) / 2, pickerTop);
    // Centred within the final width, not the present one, so the keys do not slide sideways
    // during an animation. The height follows the window, which uncovers the details area bit by
    // bit.
    capsLockKeyboardController().completeView().setGeometry((m_computerKeyboardSize.width() - keysWidth) / 2,
        computerKeyboardTop, keysWidth, window()->height() - computerKeyboardTop);
}

// ---- Playing -------------------------------------------------------------------------------------------------------

bool WsNewKeyboardWindowController::handleKeyEvent(QKeyEvent& event)
{
    const auto key = keyCodeOf(event);
    // A modifier alone neither plays nor ends anything. While the window is hidden, events are
    // left to others.
    if (!window()->isVisible() || key == KeyCode::None || isModifier(event))
        return false;
    switch (event.type()) {
    case QEvent::ShortcutOverride:
        // The computer keyboard overrides shortcuts without a modifier only while it is enabled.
        if (!capsLockKeyboardController().enabled() || isMeantForOthers(event)
            || computerKeys::indexIn(computerKeys::passThrough, key))
            return false;
        // Qt asks this before it triggers a shortcut. Accepting makes the key arrive as an
        // ordinary key press instead.
        event.accept();
        return true;
    // Repeats are passed on marked as such, so that the controller can tell them from a new press.
    case QEvent::KeyPress: return !isMeantForOthers(event) && handleKeyCodeDown(key, event.isAutoRepeat());
    // While a key is held, the system may send pairs of release and press. Taking such a release
    // for a real one would cut the note short, so it is swallowed.
    case QEvent::KeyRelease: return event.isAutoRepeat() || handleKeyCodeUp(key);
    default: return false;
    }
}

bool WsNewKeyboardWindowController::handleKeyCodeDown(KeyCode key, bool isARepeat)
{
    // handleKeyEvent() already refuses a hidden window; this also covers direct calls while the
    // window is ordered out.
    return !m_orderedOut && capsLockKeyboardController().handleKeyCodeDown(key, isARepeat);
}

bool WsNewKeyboardWindowController::handleKeyCodeUp(KeyCode key)
{
    return !m_orderedOut && capsLockKeyboardController().handleKeyCodeUp(key);
}

// Once it was shown, the computer keyboard continues to play while the piano is visible.
void WsNewKeyboardWindowController::playingNotesOff()
{
    keyboardController().keyboardView().allKeysUp();
    if (capsLockKeyboardController().enabled())
        capsLockKeyboardController().playingNotesOff();
}

void WsNewKeyboardWindowController::visualNotesOff()
{
    if (showsPiano())
        keyboardController().keyboardView().allVisualKeysUp();
}

// ---- Following the main window -------------------------------------------------------------------------------------

// The keyboard window is a child of the main window, so that it stays above it and shares its shortcuts.
void WsNewKeyboardWindowController::setMainWindow(QWidget* mainWindow)
{
    // The parent is compared too: when the main window is being destroyed, m_mainWindow can
    // already be null while the old parent is still set.
    if (mainWindow == m_mainWindow && mainWindow == window()->parentWidget())
        return;
    // Remembers whether the window was visible, so that orderFront() can show it again above the
    // new main window. Without a new one, it stays hidden until the next call.
    orderOut();
    if (m_mainWindow) {
        m_mainWindow->removeEventFilter(this);
        m_mainWindow->disconnect(this);
    }
    m_mainWindow = mainWindow;
    // Passing the flags keeps it a window of its own. Without them, setParent() would embed it in
    // the main window.
    window()->setParent(mainWindow, window()->windowFlags());
    if (!mainWindow)
        return;
    mainWindow->installEventFilter(this);
    connect(mainWindow, &QObject::destroyed, this, [this] {
        window()->close();
        setMainWindow(nullptr);  // before the window deletes its children
    });
    orderFront();
}

bool WsNewKeyboardWindowController::eventFilter(QObject* receiver, QEvent* event)
{
    if (receiver == m_mainWindow) {
        // The same filter watches two windows. Everything after this branch concerns the keyboard
        // window.
        mainWindowEvent(*event);
    } else if (event->type() == QEvent::Close) {
        m_lastTopLeftWindowPoint = window()->pos();
        // Has to come before the computer keyboard is disabled below, because playingNotesOff()
        // skips it once it is disabled.
        playingNotesOff();
        // Without the window, nothing might end its vibrato.
        if (capsLockKeyboardController().modulation() != 0)
            capsLockKeyboardController().setModulation(0);
        capsLockKeyboardController().setEnabled(false);
        // A closed window must not come back when the main window is restored.
        m_orderedOut = false;
        emit closed();
    } else if (event->type() == QEvent::WindowActivate || event->type() == QEvent::Enter) {
        // The user may have chosen another keyboard layout in the meantime, which changes the
        // characters on the keys.
        if (m_currentViewMode == WsKeyboardViewMode::ComputerKeyboard)
            capsLockKeyboardController().updateKeyboardLayout();
    }
    return WindowController::eventFilter(receiver, event);
}

void WsNewKeyboardWindowController::mainWindowEvent(const QEvent& event)
{
    switch (event.type()) {
    case QEvent::WindowBlocked: modalWindowDidOpen(); break;
    case QEvent::WindowUnblocked:
        // Undoes the change of parent made in modalWindowDidOpen(), as the dialog is about to go
        // away.
        if (auto* handle = window()->windowHandle())
            handle->setTransientParent(m_mainWindow->windowHandle());
        // A minimized main window shows the keyboard later, through the change of its window
        // state.
        if (!m_mainWindow->isMinimized())
            orderFront();
        break;
    case QEvent::WindowStateChange:
        if (m_mainWindow->isMinimized())
            orderOut();
        else if (!QGuiApplication::modalWindow())
            orderFront();
        break;
    case QEvent::Hide:  // not on a close request, which the user can still cancel
        // A spontaneous event comes from the window system, for instance on minimizing. Only
        // hiding by the program itself closes the keyboard.
        if (!event.spontaneous())
            window()->close();
        break;
    default: break;
    }
}

void WsNewKeyboardWindowController::modalWindowDidOpen()
{
    auto* modal = QGuiApplication::modalWindow();
    // For a dialog that is modal to its window only, the keyboard steps aside. WindowUnblocked
    // brings it back.
    if (modal && modal->modality() == Qt::WindowModal) {
        orderOut();
    } else if (auto* handle = window()->windowHandle()) {
        // A modal dialog blocks all windows except its children, but the keyboard has to stay usable. A dialog that was
        // opened above this window becomes a child of the main window, as circular parents would cause an endless loop
        // in Qt.
        if (modal && handle->isAncestorOf(modal, QWindow::IncludeTransients))
            modal->setTransientParent(m_mainWindow->windowHandle());
        // As a child of the dialog, the keyboard is not blocked by it.
        handle->setTransientParent(modal);
    }
}

void WsNewKeyboardWindowController::orderOut()
{
    // A window that is already hidden keeps its flag: one closed by the user does not become due
    // to return, and one ordered out before still does.
    if (!window()->isVisible())
        return;
    playingNotesOff();
    // Hiding sends no close event, so closed() is not emitted and the computer keyboard stays
    // enabled, unlike on closing.
    window()->hide();
    m_orderedOut = true;
}

void WsNewKeyboardWindowController::orderFront()
{
    // Clears the flag as it reads it, so the window returns once per orderOut().
    if (!std::exchange(m_orderedOut, false))
        return;
    // The main window is to keep the focus when the keyboard returns with it. The attribute is
    // taken back afterwards, so that opening by the user still activates the window.
    window()->setAttribute(Qt::WA_ShowWithoutActivating);
    // The desktop has minimized this window together with the main window. Showing it minimized would minimize the main
    // window again.
    window()->showNormal();
    window()->setAttribute(Qt::WA_ShowWithoutActivating, false);
    playingNotesOff();
}

// ---- States --------------------------------------------------------------------------------------------------------

QVariantMap WsNewKeyboardWindowController::states() const
{
    // The picker's range is valid for both modes, so one entry is enough. Its two numbers are
    // stored as a point, which setStates() takes apart again.
    const auto range = m_pickerView->keyRange();
    return {
        {"kStateVersionKey", 1},
        {"kStateActiveViewKey", int(m_currentViewMode)},
        {"kStateKeyboardSizeIndexKey", int(keyboardController().keyboardSizeIndex())},
        {"kStateVelocityKey", capsLockKeyboardController().velocity()},
        {"kStateModulationKey", capsLockKeyboardController().modulation()},
        {"kStateDetailsAreaVisibleKey", m_isDetailsAreaVisible},
        {"kStateCapsLockSizeKey", textOfSize(m_computerKeyboardSize)},
        {"kStateKeyboardSizeKey", textOfSize(m_pianoSize)},
        {"kStateTopLeftPointKey", textOfPoint(m_lastTopLeftWindowPoint)},
        {"kStateLeftKeyRangeKey", textOfPoint(QPoint(range.location, range.length))},
    };
}

void WsNewKeyboardWindowController::setStates(const QVariantMap& states)
{
    // Without a version there are no saved states, and the defaults stay as they are.
    if (!states.contains("kStateVersionKey"))
        return;
    auto& piano = keyboardController();
    // A missing entry reads as 0, the small size, and a number out of range is limited to the
    // valid sizes.
    const int sizeIndex = std::clamp(states["kStateKeyboardSizeIndexKey"].toInt(), 0, int(WsKeyboardSize::Large));
    piano.setKeyboardSizeIndex(WsKeyboardSize(sizeIndex));
    const int width = sizeFromText(states["kStateKeyboardSizeKey"].toString()).toSize().width();
    // Has to follow the change of size above, which decides the key width and the height. Only the
    // width is taken from the saved text.
    m_pianoSize = {
        piano.windowWidthAdjustedToMultiplesOfKeyWidth(width), piano.keyboardView().currentDataInfo().windowHeight};

    // Comes before the saved size, which already includes the details area. In the other order its
    // 125 would be added twice.
    setDetailsAreaVisible(states["kStateDetailsAreaVisibleKey"].toBool());
    if (const auto size = sizeFromText(states["kStateCapsLockSizeKey"].toString()).toSize(); !size.isEmpty())
        m_computerKeyboardSize = size;
    capsLockKeyboardController().setVelocity(states["kStateVelocityKey"].toInt());
    capsLockKeyboardController().setModulation(states["kStateModulationKey"].toInt());

    m_lastTopLeftWindowPoint = pointFromText(states["kStateTopLeftPointKey"].toString()).toPoint();
    m_hasFormerPlace = true;
    const auto range = pointFromText(states["kStateLeftKeyRangeKey"].toString()).toPoint();
    // Only the picker is set here. The next open() takes the leftmost key from it and scrolls the
    // keyboard there.
    m_pickerView->setKeyRange({range.x(), range.y()});
}

// ---- The frame -----------------------------------------------------------------------------------------------------

QStringList WsNewKeyboardWindowController::texturedWindowGetImageNamesSet() const
{
    return {"Ivory_Resize_small", "Ivory_BG_LeftBottom", "Ivory_BG_RightBottom", "Ivory_BG_LeftTop",
        "Ivory_BG_RightTop", "Ivory_BG_MiddleBottom", "Ivory_BG_MiddleTop", "Ivory_BG_LeftMiddle",
        "Ivory_BG_RightMiddle", "Ivory_BG_Middle"};
}

JxTexturedFrameView* WsNewKeyboardWindowController::texturedWindowMakeFrameView(JxTexturedWindow& window) const
{
    return new WsKeyboardFrameView(window);
}

void WsNewKeyboardWindowController::texturedWindowSetTitleFontAttributes(
    JxTitleAttributes& title, JxTitleAttributes& shadow) const
{
    // Both have the same font, so that the light shadow matches the dark title letter by letter.
    title = {theme::font(12), QColor::fromRgbF(0, 0, 0, 0.9F)};
    shadow = {theme::font(12), QColor::fromRgbF(1, 1, 1, 0.5F)};
}
