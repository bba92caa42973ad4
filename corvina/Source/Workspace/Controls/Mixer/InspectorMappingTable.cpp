/*
 * Shows the parameter mappings of a mixer control as a table and lets the user edit them. The
 * model holds a copy of the inspector's list of mappings, reads values from them on demand and
 * sends edits to the inspector. Changes come back as key notifications, which lead to one delayed
 * reload and then to a fresh selection. Selection runs both ways between the table and the
 * inspector's current mapping, with a flag that stops the echo.
 */
#include "corvina/Source/Workspace/Controls/Mixer/InspectorMappingTable.h"

#include <QComboBox>
#include <QHeaderView>
#include <QScopedValueRollback>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Mappings/Channel/WsAbstractChannelParameterMapping.h"
#include "corvina/Source/Patchlist/Browser/Targets/WsMappingParentItem.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsImageActionCell.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsMappingPathCell.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerController.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"

namespace {

// By the numbers of WsPMixerPlugin::patchChangeBehavior().
QStringList patchChangeTitles()
{
    // The position in this list is the stored number. The box uses it as its index, so a new title
    // must not shift the others.
    return {InspectorMappingTable::tr("Preferences"), InspectorMappingTable::tr("Keep"),
        InspectorMappingTable::tr("Reset"), InspectorMappingTable::tr("Match Hardware")};
}

class PatchChangeCell : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    QWidget* createEditor(QWidget* parent, const QStyleOptionViewItem&, const QModelIndex&) const override
    {
        auto* box = new QComboBox(parent);
        box->addItems(patchChangeTitles());
        // Commits as soon as the user picks an entry, without waiting for the box to lose focus.
        // createEditor() is const but the signals are not, hence the cast.
        connect(box, &QComboBox::activated, this, [this, box] {
            auto& cell = const_cast<PatchChangeCell&>(*this);
            emit cell.commitData(box);
            emit cell.closeEditor(box);
        });
        return box;
    }
    void setEditorData(QWidget* editor, const QModelIndex& index) const override
    {
        static_cast<QComboBox*>(editor)->setCurrentIndex(index.data(Qt::EditRole).toInt());
    }
    void setModelData(QWidget* editor, QAbstractItemModel* model, const QModelIndex& index) const override
    {
        model->setData(index, static_cast<QComboBox*>(editor)->currentIndex());
    }
};

// A box in the colour of the rows would hardly be seen.
class InvertRangeCell : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

protected:
    void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const override
    {
        QStyledItemDelegate::initStyleOption(option, index);
        option->palette.setBrush(QPalette::Base, option->palette.button());
    }
};

QString textOf(const MappingPath& path)
{
    QStringList steps;
    for (const auto& step : path)
        steps.append(step.text);
    return steps.join(", ");
}

// Only parameters of channels are restored when the patch changes.
bool followsPatches(const WsParameterMapping& mapping)
{
    return dynamic_cast<const WsAbstractChannelParameterMapping*>(&mapping) != nullptr;
}

}  // namespace

// ---- The rows ----

MappingTableModel::MappingTableModel(std::shared_ptr<WsPMixerController> inspector, QObject* parent)
    : QAbstractTableModel(parent), m_inspector(std::move(inspector)), m_mappings(m_inspector->parameterMappings())
{
    // One edit can change several keys. The first change queues a reload and sets the flag, and
    // the later ones find it set: three changes in a row give one reload, after control is back in
    // the event loop.
    m_observation = m_inspector->observeKeys([this](const QString&) {
        if (!std::exchange(m_isReloadDue, true))
            QMetaObject::invokeMethod(this, &MappingTableModel::reload, Qt::QueuedConnection);
    });
}

void MappingTableModel::reload()
{
    // Cleared before the list is read, so that a change during the reload queues another one.
    m_isReloadDue = false;
    const auto mappings = m_inspector->parameterMappings();
    // With the same mappings only the values are read again. A model reset would also drop the
    // selection and close an open editor, so it is kept for a changed list.
    if (mappings == m_mappings) {
        emit dataChanged(index(0, 0), index(rowCount() - 1, ColumnCount - 1));
    } else {
        beginResetModel();
        m_mappings = mappings;
        endResetModel();
    }
    // Sent in both cases, because a reset has cleared the selection and the current mapping may
    // have changed without one.
    emit reloaded();
}

std::shared_ptr<WsParameterMapping> MappingTableModel::mappingAt(int row) const
{
    // Null for a row outside the list and for an entry of another type, so callers have to check.
    return std::dynamic_pointer_cast<WsParameterMapping>(m_mappings.value(row));
}

QVariant MappingTableModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    if (orientation != Qt::Horizontal || role != Qt::DisplayRole)
        return {};
    // The order must match the column numbers. value() gives an empty text for a section beyond
    // the last.
    return QStringList {tr("Mapping"), tr("Min"), tr("Max"), tr("Graph"), tr("On Patch Change"), tr("Invert")}.value(
        section);
}

// While a range is inverted, its ends show in each other's place.
QVariant MappingTableModel::valueAt(const QModelIndex& index) const
{
    const auto mapping = mappingAt(index.row());
    if (!mapping)
        return {};
    // A note mapping has one note in place of a range, and both columns show it.
    const auto note = mapping->isNoteMapping() ? mapping->controller() : std::nullopt;
    switch (index.column()) {
    case RangeLow:
        // An inverted range from 20 to 100 shows 100 as Min and 20 as Max. setData() undoes this
        // exchange.
        return note ? note->noteNumber() : mapping->rangeIsFlipped() ? mapping->rangeHigh() : mapping->rangeLow();
    case RangeHigh:
        return note ? note->noteNumber() : mapping->rangeIsFlipped() ? mapping->rangeLow() : mapping->rangeHigh();
    case Transform: return QVariant::fromValue(m_inspector->graphImageForMapping(*mapping));
    // The number belongs to the inspector and not to one mapping, so the rows that follow patches
    // show the same one.
    case OnPatchChange: return followsPatches(*mapping) ? m_inspector->patchChangeBehavior() : 0;
    case InvertRange: return mapping->rangeIsFlipped();
    default: return {};
    }
}

QVariant MappingTableModel::data(const QModelIndex& index, int role) const
{
    // The plugin can go while the table still exists, and the code below needs it for its
    // identity.
    if (!m_inspector->plugin())
        return {};
    const auto column = index.column();
    if (role == Qt::CheckStateRole && column == InvertRange)
        return valueAt(index).toBool() ? Qt::Checked : Qt::Unchecked;
    if (role == Qt::ToolTipRole && column == Transform && mappingAt(index.row()))
        return WsPMixerController::rangeIsFlippedStatusTooltipForMapping(*mappingAt(index.row()));
    // Screen readers get the value as the mapping words it, not the bare number.
    if (role == Qt::AccessibleTextRole && (column == RangeLow || column == RangeHigh)) {
        const auto mapping = mappingAt(index.row());
        return mapping ? mapping->stringForLongValue(valueAt(index).toInt()) : QString();
    }
    if (role == Qt::AccessibleTextRole && column == Mapping)
        return textOf(data(index, Qt::DisplayRole).value<MappingPath>());
    if (role == Qt::AccessibleTextRole && column == Transform)
        return tr("Graph");
    if (role == Qt::EditRole)
        return valueAt(index);
    // The column for inverting has a check box only; a display value would put text beside it.
    if (role != Qt::DisplayRole || column == InvertRange)
        return {};
    // Takes the entry from the list itself and not from mappingAt(), so an entry of another type
    // still gets its path.
    if (column == Mapping)
        return QVariant::fromValue(WsMappingParentItem::browserPathForMappingPluginAtIndexDocument(
            m_mappings.value(index.row()), m_inspector->plugin()->identity(), index.row(), *m_inspector->document()));
    // A mapping that does not follow patches shows nothing, although valueAt() gives 0, which
    // would read as "Preferences".
    if (column == OnPatchChange)
        return mappingAt(index.row()) && followsPatches(*mappingAt(index.row()))
            ? patchChangeTitles().value(valueAt(index).toInt())
            : QString();
    return valueAt(index);
}

bool MappingTableModel::setData(const QModelIndex& index, const QVariant& value, int role)
{
    // Nothing here emits dataChanged(). The cells are refreshed by reload(), once the inspector
    // reports the change.
    const auto mapping = mappingAt(index.row());
    if (!mapping || !m_inspector->plugin())
        return false;
    const int row = index.row();
    const bool isFlipped = mapping->rangeIsFlipped();
    switch (index.column()) {
    case RangeLow:
    case RangeHigh:
        // Finds the stored end that the column shows. With an inverted range from 20 to 100,
        // typing 110 under Min gives false != true, so the high end becomes 110. Without inversion
        // each column sets its own end.
        if ((index.column() == RangeHigh) != isFlipped)
            m_inspector->setRangeHighForMappingIndex(value.toInt(), row);
        else
            m_inspector->setRangeLowForMappingIndex(value.toInt(), row);
        return true;
    // No row is passed on: an edit in one row sets the behaviour for the whole control.
    case OnPatchChange: m_inspector->setPatchChangeBehavior(value.toInt()); return true;
    case InvertRange:
        // Only a click on the check box counts. Other roles are turned down, so the view learns
        // that nothing was set.
        if (role == Qt::CheckStateRole)
            m_inspector->setRangeIsFlippedForMappingIndex(value.toInt() == Qt::Checked, row);
        return role == Qt::CheckStateRole;
    default: return false;
    }
}

bool MappingTableModel::isEditable(const WsParameterMapping& mapping) const
{
    return WsPMixerController::enableSegmentedControlsForMapping(mapping) && m_inspector->parametersActive();
}

Qt::ItemFlags MappingTableModel::flags(const QModelIndex& index) const
{
    const auto mapping = mappingAt(index.row());
    // False without a mapping. The conditions below test it first, and so never dereference a null
    // mapping.
    const bool canEdit = mapping && m_inspector->plugin() && isEditable(*mapping);
    const auto editable = [](bool isEnabled) {
        // A cell that cannot be edited is disabled but keeps its selectable flag.
        return Qt::ItemIsSelectable | (isEnabled ? Qt::ItemIsEnabled | Qt::ItemIsEditable : Qt::NoItemFlags);
    };
    switch (index.column()) {
    // A row without a range is opened and selected, too.
    case Mapping: return Qt::ItemIsSelectable | Qt::ItemIsEnabled;
    case RangeLow:
    case RangeHigh:
        // A note mapping shows its note in both columns, which is no range to edit.
        return editable(canEdit && !mapping->isNoteMapping() && WsPMixerController::canLimitRangeOfMapping(*mapping));
    case Transform:
        // The graph answers to a click and has no editor, so the editable flag is taken away again
        // and only the enabled state is left. An inverted range disables it.
        return editable(canEdit && !mapping->isNoteMapping() && !mapping->rangeIsFlipped()) & ~Qt::ItemIsEditable;
    case OnPatchChange: return editable(canEdit && followsPatches(*mapping));
    case InvertRange:
        // The view toggles a check box by itself if the item is enabled and checkable; an editor
        // would only get in the way.
        return (editable(canEdit && !mapping->isNoteMapping()) | Qt::ItemIsUserCheckable) & ~Qt::ItemIsEditable;
    default: return Qt::NoItemFlags;
    }
}

// ---- The table ----

InspectorMappingTable::InspectorMappingTable(std::shared_ptr<WsPMixerController> inspector, QWidget* parent)
    : WsMappingTableView(parent), m_inspector(std::move(inspector)), m_model(m_inspector)
{
    setAccessibleName(tr("Mappings"));
    setModel(&m_model);
    // The view does not own its delegates, so each one gets the table as its parent and is deleted
    // with it.
    setItemDelegateForColumn(MappingTableModel::Mapping, new WsMappingPathCell([this](int) { openMapping(); }, this));
    const auto mappingOfRow = [this](int row) { return m_model.mappingAt(row); };
    constexpr int low = MappingTableModel::RangeLow, high = MappingTableModel::RangeHigh;
    // Each of the two range columns is given the number of the column that holds the other end.
    setItemDelegateForColumn(low, new WsMappingTableRangeColumn(mappingOfRow, high, this));
    setItemDelegateForColumn(high, new WsMappingTableRangeColumn(mappingOfRow, low, this));
    auto* graphs = new WsImageActionCell([this](int) { m_inspector->openGraphPanel(); }, this);
    graphs->setImageAlignment(Qt::AlignCenter);
    setItemDelegateForColumn(MappingTableModel::Transform, graphs);
    setItemDelegateForColumn(MappingTableModel::OnPatchChange, new PatchChangeCell(this));
    setItemDelegateForColumn(MappingTableModel::InvertRange, new InvertRangeCell(this));

    constexpr int valueWidth = 56, graphWidth = 44, patchChangeWidth = 104;
    auto& header = *horizontalHeader();
    // The path takes the width that the fixed columns leave.
    header.setSectionResizeMode(MappingTableModel::Mapping, QHeaderView::Stretch);
    header.resizeSection(MappingTableModel::RangeLow, valueWidth);
    header.resizeSection(MappingTableModel::RangeHigh, valueWidth);
    header.resizeSection(MappingTableModel::Transform, graphWidth);
    header.resizeSection(MappingTableModel::OnPatchChange, patchChangeWidth);
    header.resizeSection(MappingTableModel::InvertRange, graphWidth);

    // Must follow setModel(), which gives the view a new selection model; a connection made
    // earlier would be to the old one.
    connect(&m_model, &MappingTableModel::reloaded, this, &InspectorMappingTable::selectCurrentMapping);
    connect(selectionModel(), &QItemSelectionModel::selectionChanged, this, &InspectorMappingTable::selectionDidChange);
    selectCurrentMapping();
}

// The user comes to the table to edit a mapping.
void InspectorMappingTable::showEvent(QShowEvent* event)
{
    WsMappingTableView::showEvent(event);
    if (m_inspector->plugin() && !m_inspector->mappingIsSelected())
        m_inspector->setCurrentMappingIndex(0);
}

void InspectorMappingTable::selectCurrentMapping()
{
    // Without a plugin the learn mode is shown as off, and isLearning() is not asked.
    setLearnModeEnabled(m_inspector->plugin() && m_inspector->isLearning());
    // Selecting by code also emits selectionChanged(). The guard keeps selectionDidChange() from
    // writing this back to the inspector, and restores the former value on every way out.
    const QScopedValueRollback guard(m_settingCurrentIndex, true);
    // selectRow() would follow the keys that are held: with Ctrl, as for undo, it deselects the row.
    if (m_inspector->mappingIsSelected())
        selectionModel()->setCurrentIndex(m_model.index(m_inspector->currentMappingIndex(), 0),
            QItemSelectionModel::ClearAndSelect | QItemSelectionModel::Rows);
    else if (selectionModel()->selectedRows().size() == 1)
        clearSelection();
}

void InspectorMappingTable::selectionDidChange()
{
    // Passes over changes made by selectCurrentMapping() and those in a hidden table, which must
    // not move the inspector's current mapping.
    if (m_settingCurrentIndex || !isVisible())
        return;
    const auto rows = selectionModel()->selectedRows();
    // Only a single row can be the current mapping; none or several give -1.
    // selectCurrentMapping() then clears a selection of exactly one row, so three rows selected by
    // the user stay selected.
    m_inspector->setCurrentMappingIndex(rows.size() == 1 ? rows.first().row() : -1);
}

void InspectorMappingTable::openMapping()
{
    // Both the document and its window may be absent, and then the click does nothing.
    const auto* document = m_inspector->document();
    if (auto* window = document ? document->mainWindowController() : nullptr)
        window->standardWorkspaceController()->currentMappingTabShouldOpen();
}
