#include "corvina/Source/Workspace/Controls/Inspectors/WsMappingTableView.h"

#include <QHeaderView>
#include <QSpinBox>

#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "frameworks/Tessel/theme.h"

namespace {

// Room at the left of the horizontal scroll bar, for the table's own button.
constexpr int cornerWidth = 15;

class ValueField : public QSpinBox {
public:
    ValueField(std::shared_ptr<WsParameterMapping> mapping, QWidget* parent)
        : QSpinBox(parent), m_mapping(std::move(mapping))
    {
        setRange(m_mapping->minLongValue(), m_mapping->maxLongValue());
    }

protected:
    QString textFromValue(int value) const override { return m_mapping->editingStringForLongValue(value); }
    int valueFromText(const QString& text) const override
    {
        return m_mapping->canConvertStringValue() ? m_mapping->longValueForString(text) : value();
    }
    QValidator::State validate(QString&, int&) const override { return QValidator::Acceptable; }

private:
    std::shared_ptr<WsParameterMapping> m_mapping;
};

}  // namespace

WsMappingTableView::WsMappingTableView(QWidget* parent) : QTableView(parent)
{
    setSelectionBehavior(SelectRows);
    verticalHeader()->hide();
    auto* corner = new QFrame;
    corner->setFrameShape(QFrame::Box);
    corner->setFixedWidth(cornerWidth);
    QPalette border;
    border.setColor(QPalette::WindowText, theme::color("browserCornerBorderColor"));
    corner->setPalette(border);
    addScrollBarWidget(corner, Qt::AlignLeft);
}

void WsMappingTableView::setLearnModeEnabled(bool isEnabled)
{
    QPalette colors;
    if (isEnabled)
        colors.setColor(QPalette::Highlight, theme::color("mappingTableLearnHighlightColor"));
    setPalette(colors);
}

WsMappingTableRangeColumn::WsMappingTableRangeColumn(MappingOfRow mappingOfRow, QObject* parent)
    : QStyledItemDelegate(parent), m_mappingOfRow(std::move(mappingOfRow))
{
}

std::shared_ptr<WsParameterMapping> WsMappingTableRangeColumn::mappingAt(const QModelIndex& index) const
{
    const auto mapping = m_mappingOfRow(index.row());
    return mapping && mapping->kind() != WsMapping::Kind::None ? mapping : nullptr;
}

QWidget* WsMappingTableRangeColumn::createEditor(
    QWidget* parent, const QStyleOptionViewItem&, const QModelIndex& index) const
{
    const auto mapping = mappingAt(index);
    return mapping ? new ValueField(mapping, parent) : nullptr;
}

void WsMappingTableRangeColumn::initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const
{
    QStyledItemDelegate::initStyleOption(option, index);
    if (const auto mapping = mappingAt(index))
        option->text = mapping->stringForLongValue(index.data().toInt());
}
