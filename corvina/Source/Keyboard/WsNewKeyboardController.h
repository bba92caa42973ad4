// The piano in the keyboard window, with an octave button on either side. Manages the piano's three sizes and the
// window sizes that fit them. Main thread only.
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
    // Creates its views in `content`, which must outlive it; they are hidden, in the small size, and scrolled to C2.
    explicit WsNewKeyboardController(QWidget* content);

    WsNewKeyboardView& keyboardView() const { return *m_keyboardView; }
    QWidget& completeView() const { return *m_completeView; }
    void showDependentViews() { m_completeView->show(); }
    void hideDependentViews() { m_completeView->hide(); }

    // The visible white keys.
    WhiteKeyRange range() const;
    void setLeftRangeKey(int whiteKey);

    WsKeyboardSize keyboardSizeIndex() const;
    // Keeps the leftmost key.
    void setKeyboardSizeIndex(WsKeyboardSize size);

    // The nearest width at which the window shows only whole white keys, within the minimum and maximum number of keys.
    int windowWidthAdjustedToMultiplesOfKeyWidth(int width) const;
    // Switches to the next larger or smaller size if the height requires it, and returns the allowed window size.
    QSize windowWillResizeToSize(QSize size);
    // Fits the piano into a window of that width, at the bottom. Keeps the leftmost key if there are enough keys above
    // it.
    void setWindowWidth(int width);

signals:
    // Emitted when the user scrolls or resizes, but only while the views are visible.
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
    int m_wheelAngle = 0;  // the rest that was too small for a step
};
