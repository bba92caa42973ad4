#include "corvina/Source/Controllers/Focus/WsFocusController.h"

#include <QApplication>
#include <algorithm>

WsFocusController::WsFocusController()
{
    connect(qApp, &QApplication::focusChanged, this, [this](QWidget*, QWidget* now) { focusDidChange(now); });
}

void WsFocusController::focusDidChange(QWidget* now)
{
    const auto found = std::ranges::find_if(m_boxes, [&](const auto& box) { return box && box->isAncestorOf(now); });
    if (now && found != m_boxes.end() && *found != m_currentBox)
        setCurrentBox(*found);
}

void WsFocusController::setCurrentBox(WsFocussingBox* box)
{
    if (!box->isAncestorOf(QApplication::focusWidget()))
        box->takeFocus();
    if (box == m_currentBox)
        return;
    m_currentBox = box;
    for (const auto& other : m_boxes) {
        if (other)
            other->setShowsFocus(other == box);
    }
    emit focusUpdated();
}
