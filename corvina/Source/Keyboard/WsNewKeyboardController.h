// The piano's part of the keyboard window: the piano behind an opening with a bevel and an octave button at either
// side. It knows the three sizes, and which sizes of the window go with them. Main thread only.
#pragma once

#include <QObject>

#include "corvina/Source/Keyboard/WsKeyboardDataInfo.h"
#include "frameworks/KxCore/ui/DfOctavePickerView.h"

class QLabel;
class WsButtonControl;
class WsNewKeyboardView;

class WsNewKeyboardController : public QObject {
    Q_OBJECT
public:
    // Makes its views in `content`, which outlives it: hidden, small, and scrolled to C2.
    explicit WsNewKeyboardController(QWidget* content);

    WsNewKeyboardView& keyboardView() const { return *m_keyboardView; }
    QWidget& completeView() const { return *m_completeView; }
    void showDependentViews() { m_completeView->show(); }
    void hideDependentViews() { m_completeView->hide(); }

    // The white keys that can be seen.
    WhiteKeyRange range() const;
    void setLeftRangeKey(int whiteKey);

    WsKeyboardSize keyboardSizeIndex() const;
    // The leftmost key stays.
    void setKeyboardSizeIndex(WsKeyboardSize size);

    // The nearest width at which the window shows whole white keys, and neither too few nor more than there are.
    int windowWidthAdjustedToMultiplesOfKeyWidth(int width) const;
    // Takes one step to the next size if the height asks for it, and returns the size that the window may have.
    QSize windowWillResizeToSize(QSize size);
    // Fills the bottom of a window of that width. The leftmost key stays, unless there are too few above it.
    void setWindowWidth(int width);

signals:
    // By the user's scrolling or resizing, and only while the views are shown.
    void rangeDidChange(WhiteKeyRange range);

protected:
    bool eventFilter(QObject* scrollView, QEvent* event) override;

private:
    WsButtonControl* makeOctaveButton(WsImageSet image, const QString& name, int octaves);
    void scrollBy(int octaves);
    void layOut(int leftKey);
    void notifyRangeDelegate();

    QWidget* m_completeView;
    QWidget* m_scrollView;
    WsNewKeyboardView* m_keyboardView;
    QLabel* m_leftBevelImageView;
    QLabel* m_rightBevelImageView;
    WsButtonControl* m_leftButton;
    WsButtonControl* m_rightButton;
    int m_wheelAngle = 0;  // that has not made a step yet
};
