// A window with a read-only table, for the output of the Debug menu. Closing it deletes it. Main thread only.
//
//     auto* table = DebugWindowController::debugWindowTitleCellsContent("Plug-in Usage", {"Usage|r", "Name"}, rows);
//     table->setParent(this);
#pragma once

#include <QStringList>
#include <QVariantList>

#include "platform/ui/WindowController.h"

class QStandardItemModel;

class DebugWindowController : public WindowController {
    Q_OBJECT
public:
    // Shows a new window, which the caller owns.
    static DebugWindowController* debugWindowTitleCellsContent(
        const QString& title, const QStringList& cells, const QList<QVariantList>& content);

    DebugWindowController();

    // Replaces the contents. A column is described by its title and up to three letters after "|":
    //     "Offline|cb"
    // The first is its alignment: c centre, l left, any other right, which is also the default. The second is the
    // format of numbers: b yes or no, h hexadecimal, n as the third one says: "." with groups of thousands, "$" money,
    // "%" per cent, "e" with an exponent.
    void setTableInfoAndCellsAndContent(
        const QString& title, const QStringList& cells, const QList<QVariantList>& content);

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    QStandardItemModel* m_table;
};
