/*
 * Lists the LV2 plug-ins in a single window that polls the engine with a timer. refresh() compares
 * revision numbers and calls fill() to rebuild the rows only when something has changed. In the
 * other direction, a tick that the user changes goes from the list's itemChanged signal to the
 * engine.
 */
#include "pelionpro/ui/PnAudioUnitManager.h"

#include <QBoxLayout>
#include <QHeaderView>
#include <QLabel>
#include <QPointer>
#include <QPushButton>
#include <QTimer>
#include <QTreeWidget>

#include "pelionpro/core/PlugIns/PnLv2PlugIns.h"
#include "platform/ui/closeByKey.h"
#include "platform/ui/ignoreUndoKeys.h"
#include "platform/ui/stayAbove.h"

namespace {

enum Column { Name, Maker, Kind, State, NumColumns };
// The URI is kept in the Name column of each row. It identifies the plug-in however the rows are
// sorted.
constexpr int uriRole = Qt::UserRole;
constexpr std::chrono::milliseconds refreshInterval(250);

class Manager : public QWidget {
public:
    Manager() : QWidget(nullptr, Qt::Window)
    {
        setAttribute(Qt::WA_DeleteOnClose);
        // Qt leaves this window out when it decides whether the last window has closed, so it does
        // not keep the program running.
        setAttribute(Qt::WA_QuitOnClose, false);
        setWindowTitle(tr("Plug-in Manager"));
        resize(720, 480);
        closeByKey(*this);
        ignoreUndoKeys(*this);
        closeByEscape(*this);

        m_list->setAccessibleName(tr("Plug-ins"));
        m_list->setHeaderLabels({tr("Name"), tr("Maker"), tr("Kind"), tr("State")});
        m_list->setRootIsDecorated(false);
        m_list->setUniformRowHeights(true);
        m_list->setSortingEnabled(true);
        m_list->sortByColumn(Name, Qt::AscendingOrder);
        m_list->setColumnWidth(Name, 240);
        m_list->setColumnWidth(Maker, 160);
        connect(m_list, &QTreeWidget::itemChanged, this, [](const QTreeWidgetItem* item, int column) {
            // Qt::Unchecked is 0, so removing the tick passes true for hidden. Changes made by
            // fill() do not arrive here, as it blocks the signal.
            if (column == Name)
                PnLv2PlugInSetHidden(item->data(Name, uriRole).toString().toStdString(), !item->checkState(Name));
        });

        m_scan->setAccessibleName(m_scan->text());
        connect(m_scan, &QPushButton::clicked, this, [this] {
            // Refreshes at once so that the button and the count do not wait for the next timeout.
            PnLv2PlugInsScanAgain();
            refresh();
        });
        auto* footer = new QHBoxLayout;
        footer->addWidget(m_progress, 1);
        footer->addWidget(m_scan);
        auto* column = new QVBoxLayout(this);
        column->addWidget(new QLabel(tr("Menus offer the plug-ins that are ticked.")));
        column->addWidget(m_list, 1);
        column->addLayout(footer);

        connect(&m_timer, &QTimer::timeout, this, &Manager::refresh);
        m_timer.start(refreshInterval);
        refresh();
    }

private:
    void refresh()
    {
        const bool isScanning = PnLv2PlugInsAreScanning();
        m_scan->setEnabled(!isScanning);
        // m_revision is empty at first, which differs from any number, so the first call fills the
        // list even at revision 0. While the number stays the same, the rows and the user's
        // selection are left alone.
        if (std::exchange(m_revision, PnLv2PlugInRevision()) != PnLv2PlugInRevision())
            fill();
        m_progress->setText(
            (isScanning ? tr("%1 plug-ins so far…") : tr("%1 plug-ins")).arg(m_list->topLevelItemCount()));
    }

    void fill()
    {
        // Without this, storing the URI would emit itemChanged while the row has no tick yet, and
        // the plug-in would be hidden in the engine.
        const QSignalBlocker blocker(m_list);
        // clear() deletes the items, so the selected row is remembered by its URI and found again
        // below.
        const auto current = m_list->currentItem() ? m_list->currentItem()->data(Name, uriRole) : QVariant();
        // Otherwise rows would be sorted while they are being added. Switching it on again sorts
        // them once, by the column that the user chose.
        m_list->setSortingEnabled(false);
        m_list->clear();
        for (const auto& record : PnLv2PlugInRecords()) {
            const auto text = [](const std::string& text) { return QString::fromStdString(text).simplified(); };
            const auto kind = record.kind == PnLv2PlugInRecord::Instrument ? tr("Instrument")
                : record.kind == PnLv2PlugInRecord::Effect                 ? tr("Effect")
                                                                           : QString();
            const auto state = record.failure.empty() ? tr("Ready") : tr("Not offered: %1").arg(text(record.failure));
            auto* item = new QTreeWidgetItem(m_list, {text(record.name), text(record.maker), kind, state});
            item->setData(Name, uriRole, QString::fromStdString(record.uri));
            item->setToolTip(State, state);
            // Plug-ins that failed get no box to tick, as menus do not offer them anyway.
            if (record.failure.empty())
                item->setCheckState(Name, record.isHidden ? Qt::Unchecked : Qt::Checked);
            if (item->data(Name, uriRole) == current)
                m_list->setCurrentItem(item);
        }
        m_list->setSortingEnabled(true);
    }

    // Replaces the tr() of QWidget, which would look up the texts in that class's context, as
    // Manager has no Q_OBJECT.
    static QString tr(const char* text) { return QCoreApplication::translate("PnAudioUnitManager", text); }

    QTreeWidget* const m_list = new QTreeWidget;
    QLabel* const m_progress = new QLabel;
    QPushButton* const m_scan = new QPushButton(tr("Scan Again"));
    QTimer m_timer;
    std::optional<uint32_t> m_revision;
};

}  // namespace

void PnAudioUnitManager(const QWidget* mainWindow)
{
    // Becomes null when the closed window deletes itself, so the next call makes a new one.
    static QPointer<Manager> window;
    if (!window)
        window = new Manager;
    openAbove(*window, mainWindow);
}
