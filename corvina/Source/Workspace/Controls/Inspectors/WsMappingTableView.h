// The table in which an inspector lists the mappings of a screen control, one in each row. Main thread only.
//
//     table->setItemDelegateForColumn(
//         minimum, new WsMappingTableRangeColumn([this](int row) { return mappingAt(row); }, table));
#pragma once

#include <QPointer>
#include <QStyledItemDelegate>
#include <QTableView>
#include <functional>
#include <memory>

class WsParameterMapping;

class WsMappingTableView : public QTableView {
    Q_OBJECT
public:
    explicit WsMappingTableView(QWidget* parent = nullptr);

    // While learn mode is on, the selected row has the learn colour.
    void setLearnModeEnabled(bool isEnabled);

protected:
    // Selects the row even if the cell cannot be edited.
    void mousePressEvent(QMouseEvent* event) override;
};

// A column whose cells hold a value of the row's parameter: shown as the parameter shows it, and within its range. A
// value is dragged up and down, or typed after a double click.
class WsMappingTableRangeColumn : public QStyledItemDelegate {
    Q_OBJECT
public:
    // Returns null for a row without a parameter.
    using MappingOfRow = std::function<std::shared_ptr<WsParameterMapping>(int row)>;
    // `otherColumn` has the other end of the range. An end that is dragged too far takes the other one along, and back.
    WsMappingTableRangeColumn(MappingOfRow mappingOfRow, int otherColumn, QObject* parent);

    QWidget* createEditor(QWidget* parent, const QStyleOptionViewItem& option, const QModelIndex& index) const override;
    void setEditorData(QWidget* editor, const QModelIndex& index) const override;
    void setModelData(QWidget* editor, QAbstractItemModel* model, const QModelIndex& index) const override;

protected:
    void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const override;
    bool editorEvent(QEvent* event, QAbstractItemModel* model, const QStyleOptionViewItem& option,
        const QModelIndex& index) override;
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    void drag(const QMouseEvent& event);
    void bringBackOtherEnd() const;
    std::shared_ptr<WsParameterMapping> mappingAt(const QModelIndex& index) const;

    MappingOfRow m_mappingOfRow;
    const int m_otherColumn;
    int m_otherEndBefore = 0;  // its value when the drag began
    // The cell whose value is being dragged, wherever the mouse is, and its table.
    QPersistentModelIndex m_pressedIndex;
    QPointer<QAbstractItemView> m_pressedView;
    int m_yOfLastStep = 0;
};
