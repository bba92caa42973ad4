/*
 * Shows the values of an observed object in rows of widgets, and writes back what the user enters.
 * Rows and their options add bindings, pairs of a key and a function that displays its value. A
 * change of the object puts the key into m_changedKeys and queues showChanges(), which runs the
 * bindings in the order of their creation and then decides which rows and titles are visible. In
 * the other direction, fields call write(), which sets the value and has the key displayed again.
 * m_isShowing keeps the first path from starting the second.
 */
#include "platform/ui/Form.h"

#include <QAbstractScrollArea>
#include <QCheckBox>
#include <QComboBox>
#include <QEvent>
#include <QFormLayout>
#include <QLabel>
#include <QListView>
#include <QPointer>
#include <QScopedValueRollback>
#include <QSlider>
#include <QStandardItemModel>
#include <algorithm>
#include <ranges>
#include <utility>

#include "platform/ui/ColorWell.h"
#include "platform/ui/Multiple.h"
#include "platform/ui/TextField.h"
#include "platform/ui/literalTitle.h"
#include "platform/ui/scrollPast.h"

namespace {

QVariant firstOf(const QVariant& value)
{
    return isMultiple(value) ? value.value<Multiple>().first : value;
}

// If the objects differ, both the key and its negation are false.
bool holds(const QVariant& value, bool isNegated)
{
    return !isMultiple(value) && value.toBool() != isNegated;
}

// The data of an item is its row, which equals the index in the list, as separators take up a row,
// too: "A", "-", "!B" gives the data 0, none and 2. Marks are cut off, so that the item's text is
// the bare title.
void fill(QComboBox& box, const QStringList& titles)
{
    box.clear();
    for (const auto& title : titles) {
        const int row = box.count();
        if (title == "-") {
            box.insertSeparator(row);
            continue;
        }
        const bool isDisabled = title.startsWith('-');
        const bool isHidden = title.startsWith('!');
        const bool isMarked = isDisabled || isHidden || title.startsWith(literalTitleMark);
        box.addItem(isMarked ? title.mid(1) : title, row);
        if (isDisabled)
            qobject_cast<QStandardItemModel*>(box.model())->item(row)->setEnabled(false);
        if (isHidden)
            qobject_cast<QListView*>(box.view())->setRowHidden(row, true);
    }
}

int rowOf(const QComboBox& box, const QVariant& value)
{
    for (int row = 0; row < box.count(); ++row) {
        const auto data = box.itemData(row);
        // Separators have no data and never match. A string can also match the text: "B" finds the
        // item that the list calls "!B".
        if (data.isValid() && (data == value || (value.typeId() == QMetaType::QString && box.itemText(row) == value)))
            return row;
    }
    return -1;
}

// QFormLayout (6.4) can leave a text, and the texts below it, the height that its former text needed.
class Note : public QLabel {
public:
    Note() { setWordWrap(true); }
    void showText(const QString& text)
    {
        setText(text);
        // The width may stay the same, and then no resize event comes to do this.
        reserveHeight();
    }

protected:
    void resizeEvent(QResizeEvent* event) override
    {
        QLabel::resizeEvent(event);
        reserveHeight();
    }

private:
    void reserveHeight()
    {
        setMinimumHeight(0);  // or else it counts, too
        setMinimumHeight(std::max(heightForWidth(width()), 0));  // -1 without a text
    }
};

// QFormLayout (6.4) remembers the position of a hidden row, and gives the row that is there now a size of 0. A row that
// is inserted again has no position until it is shown.
void setRowVisible(QFormLayout& layout, QWidget* field, bool isVisible)
{
    if (!isVisible && layout.isRowVisible(field)) {
        int row = 0;
        QFormLayout::ItemRole role {};
        layout.getWidgetPosition(field, &row, &role);
        // Taking the row out and inserting it at the same position makes the layout forget where
        // it was. The widgets survive this; only their layout items are deleted here.
        const auto taken = layout.takeRow(row);
        const std::unique_ptr<QLayoutItem> labelItem(taken.labelItem), fieldItem(taken.fieldItem);
        if (role == QFormLayout::SpanningRole)
            layout.insertRow(row, field);
        else
            layout.insertRow(row, labelItem ? labelItem->widget() : nullptr, field);
    }
    layout.setRowVisible(field, isVisible);
}

}  // namespace

FormRow& FormRow::enabled(const QString& key)
{
    return require(key, m_disablingKeys, [this] {
        m_field->setEnabled(m_disablingKeys.isEmpty());
        if (m_label)
            m_label->setEnabled(m_field->isEnabled());
    });
}

FormRow& FormRow::shown(const QString& key)
{
    // Nothing to update here: showChanges() calls updateRows() after the bindings, and that reads
    // m_hidingKeys.
    return require(key, m_hidingKeys, [] {});
}

// Keeps the set of unmet conditions, with "!" as part of the entry. After
// enabled("a").enabled("!b"), if both keys are true, "!b" is in the set, and the field stays
// disabled until "b" turns false. The binding refers to the set inside the row, so the row must
// not move.
FormRow& FormRow::require(const QString& key, QSet<QString>& unmetKeys, const std::function<void()>& update)
{
    const bool isNegated = key.startsWith('!');
    m_form->bind(isNegated ? key.mid(1) : key, [key, isNegated, &unmetKeys, update](const QVariant& value) {
        if (holds(value, isNegated))
            unmetKeys.remove(key);
        else
            unmetKeys.insert(key);
        update();
    });
    return *this;
}

FormRow& FormRow::titleFrom(const QString& key)
{
    m_form->bind(key, [this](const QVariant& value) {
        if (auto* box = qobject_cast<QAbstractButton*>(m_field))
            box->setText(value.toString());
        else if (m_label)
            m_label->setText(value.toString());
        if (!m_field->accessibleName().isEmpty())
            m_field->setAccessibleName(value.toString());
    });
    return *this;
}

FormRow& FormRow::toolTipFrom(const QString& key)
{
    m_form->bind(key, [this](const QVariant& value) { toolTip(value.toString()); });
    return *this;
}

FormRow& FormRow::toolTip(const QString& text)
{
    m_field->setToolTip(text);
    return *this;
}

Form::Form(QWidget* parent) : QWidget(parent), m_layout(new QFormLayout(this))
{
    m_layout->setFieldGrowthPolicy(QFormLayout::AllNonFixedFieldsGrow);
    m_layout->setLabelAlignment(Qt::AlignRight | Qt::AlignVCenter);
    m_layout->setRowWrapPolicy(QFormLayout::WrapLongRows);
    m_layout->setHorizontalSpacing(8);
    m_layout->setVerticalSpacing(6);
}

Form::~Form() = default;

void Form::setObject(std::shared_ptr<Observable> object)
{
    // Has to come first, while m_object is still the object that the text belongs to.
    commitEditing();
    m_observation = {};
    m_object = std::move(object);
    if (m_object)
        m_observation = m_object->observeKeys([this](const QString& key) { keyChanged(key); });
    // All keys count as changed, and are shown at once for the new object. A call that is still
    // queued then finds no changed keys, and only updates the rows. With null, no binding runs,
    // and updateRows() hides all rows and titles.
    for (const auto& binding : m_bindings)
        m_changedKeys.insert(binding.key);
    showChanges();
}

void Form::title(const QString& text)
{
    auto* label = new QLabel(text);
    auto font = label->font();
    font.setBold(true);
    label->setFont(font);
    label->setContentsMargins(0, m_rows.empty() ? 0 : 8, 0, 0);
    m_layout->addRow(label);
    m_sections.push_back({label, m_rows.size()});
}

FormRow& Form::text(const QString& label, const QString& key)
{
    auto* field = new TextField;
    connect(field, &TextField::taken, this, [this, key, field](const QString& text) {
        // Different texts appear as an empty field with a placeholder. Leaving it empty must not
        // erase the texts of all objects.
        const bool keepsDifferentTexts = text.isEmpty() && !field->placeholderText().isEmpty();
        if (!keepsDifferentTexts)
            write(key, text);
    });
    return this->field(label, key, field, [field](const QVariant& value) {
        field->setPlaceholderText(isMultiple(value) ? tr("Multiple Selected") : QString());
        field->showText(isMultiple(value) ? QString() : value.toString());
    });
}

FormRow& Form::number(const QString& label, const QString& key, const NumberRange& range)
{
    auto* field = new NumberField(range);
    connect(field, &NumberField::taken, this, [this, key](double number) { write(key, number); });
    return this->field(label, key, field, [field](const QVariant& value) {
        if (isMultiple(value))
            field->showMultiple(firstOf(value).toDouble());
        else
            field->showNumber(value.toDouble());
    });
}

FormRow& Form::slider(const QString& label, const QString& key, int minimum, int maximum)
{
    auto* field = new QSlider(Qt::Horizontal);
    field->setRange(minimum, maximum);
    // Also emitted when setValue() below moves the slider. If the value 2.6 is displayed as 3,
    // write() must ignore this signal, or else displaying would change the object to 3.
    connect(field, &QSlider::valueChanged, this, [this, key](int value) { write(key, value); });
    return this->field(
        label, key, field, [field](const QVariant& value) { field->setValue(qRound(firstOf(value).toDouble())); });
}

FormRow& Form::checkBox(const QString& title, const QString& key)
{
    auto* field = new QCheckBox(title);
    // Only clicks emit this, not setCheckState(). A click on a partially checked box checks it, so
    // that differing values all become true.
    connect(field, &QCheckBox::clicked, this, [this, key](bool isChecked) { write(key, isChecked); });
    return this->field({}, key, field, [field](const QVariant& value) {
        field->setTristate(isMultiple(value));
        field->setCheckState(isMultiple(value) ? Qt::PartiallyChecked : value.toBool() ? Qt::Checked : Qt::Unchecked);
    });
}

FormRow& Form::popUp(const QString& label, const QString& key, const QString& listKey)
{
    auto* box = new QComboBox;
    // This binding must be created before that of `key`, which field() adds. Filling the box loses
    // the current row, so `key` joins the keys that are being shown, and showChanges() selects the
    // row again later in the same pass.
    bind(listKey, [this, key, box, shown = QStringList()](const QVariant& value) mutable {
        const auto titles = firstOf(value).toStringList();
        if (std::exchange(shown, titles) != titles)  // screen readers are told of each change
            fill(*box, titles);
        m_keysToShow.insert(key);
    });
    return popUp(label, key, box);
}

FormRow& Form::popUp(const QString& label, const QString& key, const QList<Choice>& choices)
{
    auto* box = new QComboBox;
    for (const auto& choice : choices)
        box->addItem(choice.title, choice.value);
    return popUp(label, key, box);
}

FormRow& Form::popUp(const QString& label, const QString& key, QComboBox* box)
{
    box->setPlaceholderText(tr("Multiple Selected"));
    box->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    connect(box, &QComboBox::activated, this, [this, key, box](int row) {
        const bool isTitle = box->property("isTitle").toBool();
        write(key, isTitle ? box->itemText(row) : box->itemData(row));
    });
    return field(label, key, box, [box](const QVariant& value) {
        const auto first = firstOf(value);
        // Remembers whether the object uses titles or the items' data, so that a choice is written
        // back in the same form. With the rows 0 to 2 as data, "USB" is not found, and so titles
        // are written; for the value 1, it is the row.
        box->setProperty("isTitle", first.typeId() == QMetaType::QString && box->findData(first) < 0);
        box->setCurrentIndex(isMultiple(value) ? -1 : rowOf(*box, value));
    });
}

FormRow& Form::color(const QString& label, const QString& key)
{
    auto* field = new ColorWell;
    field->setAccessibleName(label);
    connect(field, &ColorWell::taken, this, [this, key](const QColor& color) { write(key, color); });
    return this->field(
        label, key, field, [field](const QVariant& value) { field->showColor(value.value<QColor>()); });
}

FormRow& Form::note(const QString& key)
{
    auto* field = new Note;
    return this->field({}, key, field, [field](const QVariant& value) { field->showText(value.toString()); });
}

FormRow& Form::field(
    const QString& label, const QString& key, QWidget* field, std::function<void(const QVariant&)> show)
{
    // On the heap, so that the address stays valid for the caller and the bindings while m_rows
    // grows.
    auto& row = *m_rows.emplace_back(std::make_unique<FormRow>());
    row.m_form = this;
    row.m_key = key;
    row.m_field = field;
    m_layout->addRow(label, field);
    row.m_label = qobject_cast<QLabel*>(m_layout->labelForField(field));
    const bool isTextView = qobject_cast<QAbstractScrollArea*>(field);  // the wheel scrolls it
    auto widgets = isTextView ? QList<QWidget*>() : field->findChildren<QWidget*>();
    widgets.append(field);
    for (auto* widget : widgets) {
        // With StrongFocus, turning the wheel over a field does not focus it. Children that the
        // field gets later are not covered.
        if (widget->focusPolicy() == Qt::WheelFocus)
            widget->setFocusPolicy(Qt::StrongFocus);
        widget->installEventFilter(this);
    }
    bind(key, std::move(show));
    return row;
}

void Form::write(const QString& key, const QVariant& value)
{
    // The setter may replace the object or destroy the form. This copy keeps an owned object alive
    // until the setter returns, and `self` tells whether the form still exists.
    const auto object = m_object;
    if (m_isShowing || !object)
        return;
    const QPointer<Form> self = this;
    object->setValueForKey(value, key);
    if (self)
        keyChanged(key);  // the object may have rejected or changed the value
}

QStringList Form::keysThatNoObjectHad() const
{
    QStringList keys;
    for (const auto& binding : m_bindings) {
        if (!m_foundKeys.contains(binding.key) && !keys.contains(binding.key))
            keys.append(binding.key);
    }
    keys.sort();
    return keys;
}

bool Form::eventFilter(QObject* receiver, QEvent* event)
{
    return isScrollingPast(*static_cast<QWidget*>(receiver), *event);
}

// Only stores the binding. Its value appears with the next setObject() or the next change of the
// key.
void Form::bind(const QString& key, std::function<void(const QVariant&)> show)
{
    m_bindings.push_back({key, std::move(show)});
}

void Form::keyChanged(const QString& key)
{
    // A set that is not empty means that showChanges() is already queued: three keys changed in a
    // row give one call.
    if (m_changedKeys.isEmpty())
        QMetaObject::invokeMethod(this, &Form::showChanges, Qt::QueuedConnection);
    m_changedKeys.insert(key);
}

void Form::showChanges()
{
    const QScopedValueRollback showing(m_isShowing, true);
    m_keysToShow = std::exchange(m_changedKeys, {});
    QHash<QString, QVariant> values;
    for (const auto& binding : m_bindings) {
        // m_keysToShow is looked up anew for each binding, as pop-up lists add to it during the
        // loop.
        if (!m_object || !m_keysToShow.contains(binding.key))
            continue;
        if (m_object->hasKey(binding.key))
            m_foundKeys.insert(binding.key);
        if (!values.contains(binding.key))
            values[binding.key] = m_object->valueForKey(binding.key);
        binding.show(values[binding.key]);
    }
    updateRows();
}

void Form::updateRows()
{
    const auto isVisible = [this](const std::unique_ptr<FormRow>& row) {
        return m_object && row->m_hidingKeys.isEmpty() && m_object->hasKey(row->m_key);
    };
    for (const auto& row : m_rows)
        setRowVisible(*m_layout, row->m_field, isVisible(row));
    auto end = m_rows.end();
    // From the last section to the first, as each ends where the one after it begins. With 5 rows
    // and titles at 0 and 3, the second covers rows 3 and 4, the first 0 to 2. A section without
    // rows hides its title.
    for (const auto& section : m_sections | std::views::reverse) {
        const auto begin = m_rows.begin() + ptrdiff_t(section.firstRow);
        setRowVisible(*m_layout, section.title, std::any_of(begin, end, isVisible));
        end = begin;
    }
}
