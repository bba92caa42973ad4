// Knows which pane of a main window has the keyboard focus: the one where the user clicked or typed last. It keeps it
// while menus, dialogs and other windows are used. Main thread only.
//
//     connect(&focus, &WsFocusController::focusUpdated, inspector, &Inspector::reloadData);
//     focus.setCurrentBox(patchListBox);
#pragma once

#include <QList>
#include <QObject>
#include <QPointer>

#include "corvina/Source/Controllers/Focus/WsFocussingBox.h"

class WsFocusController : public QObject {
    Q_OBJECT
public:
    WsFocusController();

    // Watches the pane in this box from now on.
    void addBox(WsFocussingBox* box) { m_boxes.append(box); }

    // Null before any pane has had the focus.
    WsFocussingBox* currentBox() const { return m_currentBox; }
    // Moves the keyboard there, too.
    void setCurrentBox(WsFocussingBox* box);

signals:
    // Another pane has the focus.
    void focusUpdated();

private:
    void focusDidChange(QWidget* now);

    QList<QPointer<WsFocussingBox>> m_boxes;
    QPointer<WsFocussingBox> m_currentBox;
};
