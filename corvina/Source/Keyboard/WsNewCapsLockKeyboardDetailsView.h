// Lists what the eighteen note keys type, in three columns of six, and highlights some of them. Main thread only.
#pragma once

#include <QWidget>
#include <bitset>

#include "corvina/Source/Keyboard/ComputerKeys.h"

class WsNewCapsLockKeyboardDetailsView : public QWidget {
    Q_OBJECT
public:
    explicit WsNewCapsLockKeyboardDetailsView(QWidget* parent = nullptr);

    void setKeyboardStringsFromDictionary(const computerKeys::Strings& strings);

    // Slots that no key has are never highlighted.
    bool isHighlightedForSlot(size_t slot) const { return slot < m_isHighlighted.size() && m_isHighlighted[slot]; }
    void setHighlightedForSlot(bool isHighlighted, size_t slot);
    void resetHighlightedForSlot();

protected:
    void mousePressEvent(QMouseEvent*) override {}  // never a drag of the window
    void paintEvent(QPaintEvent* event) override;

private:
    QRect rectOfSlot(size_t slot) const;

    computerKeys::Strings m_keyboardStrings;
    std::bitset<computerKeys::slotCount> m_isHighlighted;
};
