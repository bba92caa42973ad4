/*
 * Shows rows of variants as a table of texts in a window of its own. The static function creates
 * the controller, fills the table, keeps the window above the main one if there is one, and then
 * shows it. Each column description is split into a title and format letters, which set the
 * alignment of header and cells and choose how values turn into text. The model therefore holds
 * finished strings, not the original values. When the window closes, the event filter schedules
 * the controller for deletion.
 */
#include "corvina/Source/Controllers/Support/DebugWindowController.h"

#include <QEvent>
#include <QHeaderView>
#include <QLocale>
#include <QStandardItemModel>
#include <QTreeView>
#include <QVBoxLayout>

#include "corvina/Source/Controllers/WsApplication.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "frameworks/Tessel/theme.h"
#include "platform/ui/closeByKey.h"
#include "platform/ui/stayAbove.h"

namespace {

struct Column {
    QString title;
    QChar alignment;
    QChar formatter;
    QChar style;
};

// "Offline|cb" gives the title "Offline", alignment c, formatter b and a null style. Without a
// bar, as in "Name", the code is empty and all three letters are null, which later means
// right-aligned and unformatted.
Column columnOf(const QString& description)
{
    const auto code = description.section('|', 1);
    const auto letter = [&](qsizetype index) { return index < code.size() ? code[index] : QChar(); };
    return {description.section('|', 0, 0), letter(0), letter(1), letter(2)};
}

Qt::Alignment alignmentOf(const Column& column)
{
    return Qt::AlignVCenter
        | (column.alignment == 'c'        ? Qt::AlignHCenter
                : column.alignment == 'l' ? Qt::AlignLeft
                                          : Qt::AlignRight);
}

// Strings and byte arrays count as convertible to double even if they hold no number, so they are
// ruled out by type. A bool passes, which lets the b format show it.
bool isNumber(const QVariant& value)
{
    return value.canConvert<double>() && value.typeId() != QMetaType::QString
        && value.typeId() != QMetaType::QByteArray;
}

QString textOfNumber(double number, QChar style)
{
    const QLocale locale;
    switch (style.unicode()) {
    case '.': return locale.toString(number, 'f', QLocale::FloatingPointShortest);
    case '$': return locale.toCurrencyString(number);
    // Expects a fraction: 0.256 becomes 25.6 and is shown as 26 with the locale's per cent sign.
    case '%': return locale.toString(100 * number, 'f', 0) + locale.percent();
    case 'e': return locale.toString(number, 'e', QLocale::FloatingPointShortest);
    default: return QString::number(number);
    }
}

QString textOf(const QVariant& value, const Column& column)
{
    const bool hasFormatter = column.formatter == 'b' || column.formatter == 'h' || column.formatter == 'n';
    // Without a known formatter the style letter has no effect. Doubles are cut to six significant
    // digits, so 1234567.0 shows as 1.23457e+06, while integers and strings appear in full.
    if (!hasFormatter)
        return value.typeId() == QMetaType::Double ? QString::number(value.toDouble()) : value.toString();
    // In a column with a number format, text and missing values leave the cell blank instead of
    // showing as 0 or "no".
    if (!isNumber(value))
        return {};
    if (column.formatter == 'b')
        return value.toLongLong() ? DebugWindowController::tr("yes") : DebugWindowController::tr("no");
    // The cast to unsigned shows negative numbers as their 64-bit pattern: -1 gives
    // 0xFFFFFFFFFFFFFFFF. Just the digits are upper-cased, so the prefix stays "0x".
    if (column.formatter == 'h')
        return "0x" + QString::number(quint64(value.toLongLong()), 16).toUpper();
    return textOfNumber(value.toDouble(), column.style);
}

}  // namespace

DebugWindowController* DebugWindowController::debugWindowTitleCellsContent(
    const QString& title, const QStringList& cells, const QList<QVariantList>& content)
{
    auto* controller = new DebugWindowController;
    controller->setTableInfoAndCellsAndContent(title, cells, content);
    if (const auto* main = WsApplication::mainWindowController())
        stayAbove(*controller->window(), main->window());
    controller->showWindow();
    return controller;
}

DebugWindowController::DebugWindowController()
    : WindowController(std::make_unique<QWidget>(nullptr, Qt::Dialog)), m_table(new QStandardItemModel(this))
{
    auto* view = new QTreeView;
    view->setModel(m_table);
    view->setFont(theme::font(11));
    view->setRootIsDecorated(false);
    view->setUniformRowHeights(true);
    // A stretched last section would fill the remaining width and override the size that its
    // contents call for.
    view->header()->setStretchLastSection(false);
    view->setEditTriggers(QAbstractItemView::NoEditTriggers);
    // The layout belongs to the window, and adding the view makes it a child of the window. The
    // search for the view when the table is filled depends on this.
    auto* column = new QVBoxLayout(window());
    column->setContentsMargins({});
    column->addWidget(view);
    window()->resize(800, 400);
    closeByKey(*window());
    closeByEscape(*window());
}

void DebugWindowController::setTableInfoAndCellsAndContent(
    const QString& title, const QStringList& cells, const QList<QVariantList>& content)
{
    window()->setWindowTitle(title);
    // Clearing also drops the headers and the row and column counts. The rows are set again at
    // once, and the columns grow as the headers are added.
    m_table->clear();
    m_table->setRowCount(int(content.size()));
    for (int index = 0; index < cells.size(); ++index) {
        const auto column = columnOf(cells[index]);
        auto* header = new QStandardItem(column.title);
        header->setTextAlignment(alignmentOf(column));
        m_table->setHorizontalHeaderItem(index, header);
        for (int row = 0; row < content.size(); ++row) {
            // A row shorter than the list of columns yields an invalid variant here and so an
            // empty cell. Values beyond the last column are ignored. The model takes ownership of
            // the items.
            auto* cell = new QStandardItem(textOf(content[row].value(index), column));
            cell->setTextAlignment(alignmentOf(column));
            m_table->setItem(row, index, cell);
        }
    }
    // Widths are measured after filling, as they depend on the texts in the cells.
    auto& view = *window()->findChild<QTreeView*>();
    for (int index = 0; index < cells.size(); ++index)
        view.resizeColumnToContents(index);
}

bool DebugWindowController::eventFilter(QObject* receiver, QEvent* event)
{
    // Deletion is put off until control returns to the event loop, because this object is still
    // needed for the base class call below.
    if (receiver == window() && event->type() == QEvent::Close)
        deleteLater();
    return WindowController::eventFilter(receiver, event);
}
