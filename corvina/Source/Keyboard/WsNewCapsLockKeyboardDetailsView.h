// Lists the characters of the eighteen note keys in three columns of six, and can highlight them. Main thread only.
#pragma once

#include <QWidget>
#include <bitset>

#include "corvina/Source/Keyboard/ComputerKeys.h"

class WsNewCapsLockKeyboardDetailsView : public QWidget {
    Q_OBJECT
public:
    explicit WsNewCapsLockKeyboardDetailsView(QWidget* parent = nullptr);

    void setKeyboardStringsFromDictionary(const computerKeys::Strings& strings);

    // Slots beyond the note keys are never highlighted.
    void setHighlightedForSlot(bool isHighlighted, size_t slot);

    // ---- Offered: Corvina does not call these ----

    void resetHighlightedForSlot();
    bool isHighlightedForSlot(size_t slot) const { return slot < m_isHighlighted.size() && m_isHighlighted[slot]; }

protected:
    void mousePressEvent(QMouseEvent*) override {}  // prevents dragging the window
    void paintEvent(QPaintEvent* event) override;

private:
    QRect rectOfSlot(size_t slot) const;

    computerKeys::Strings m_keyboardStrings;
    std::bitset<computerKeys::slotCount> m_isHighlighted;
};
