#include "pelionpro/ui/PlugInControlRow.h"

#include <QCheckBox>
#include <QComboBox>
#include <QHBoxLayout>
#include <QPushButton>
#include <QSlider>

#include "kxaudioengine/Engine/Host/CPlugIn.h"
#include "platform/ui/TextField.h"
#include "platform/ui/scrollPast.h"
#include "platform/ui/selectWholeByClick.h"

namespace {

constexpr int32_t mostMenuItems = 160;

}  // namespace

PlugInControlRow::PlugInControlRow(
    const PlugInPlace& place, int32_t control, const PnParamRecord& record, QWidget* parent)
    : QWidget(parent), m_place(place), m_control(control)
{
    KxDSPEditor& editor = *place.editor();
    const int32_t limit = editor.limit(control);
    const auto name = QString::fromStdString(record.name);
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins({});

    QWidget* widget = nullptr;
    if (record.flags & kPnParamMomentary)
        widget = makeButton(name);
    else if (limit == 1)
        widget = makeSwitch();
    else if ((record.flags & kFlagStepped) && limit < mostMenuItems)
        widget = makeMenu(editor);
    else
        widget = makeSlider(*row, name, limit);
    widget->setAccessibleName(name);
    row->insertWidget(0, widget, 1);
    setEnabled(!(record.flags & kPnParamReadOnly));
    refresh(editor);
}

QWidget* PlugInControlRow::makeButton(const QString& name)
{
    auto* button = new QPushButton(name);
    connect(button, &QPushButton::pressed, this, [this] { moveTo(1); });
    connect(button, &QPushButton::released, this, [this] { moveTo(0); });
    return button;
}

QWidget* PlugInControlRow::makeSwitch()
{
    auto* box = new QCheckBox;
    connect(box, &QCheckBox::clicked, this, [this](bool isOn) { moveTo(isOn); });
    m_show = [this, box](KxDSPEditor& editor, int32_t position) {
        box->setChecked(position != 0);
        box->setText(QString::fromStdString(editor.text(m_control, position)));
    };
    return box;
}

// Positions without text are gaps in the list, and are omitted.
QWidget* PlugInControlRow::makeMenu(KxDSPEditor& editor)
{
    auto* menu = new QComboBox;
    scrollPast(*menu);
    menu->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    for (int32_t position = 0; position <= editor.limit(m_control); ++position) {
        if (const auto text = QString::fromStdString(editor.text(m_control, position)).trimmed(); !text.isEmpty())
            menu->addItem(text, position);
    }
    connect(menu, &QComboBox::activated, this, [this, menu] { moveTo(menu->currentData().toInt()); });
    m_show = [menu](KxDSPEditor&, int32_t position) { menu->setCurrentIndex(menu->findData(position)); };
    return menu;
}

QWidget* PlugInControlRow::makeSlider(QHBoxLayout& row, const QString& name, int32_t limit)
{
    auto* slider = new QSlider(Qt::Horizontal);
    scrollPast(*slider);
    slider->setRange(0, limit);
    slider->setPageStep(std::max(limit / 20, 1));
    slider->setMinimumWidth(90);
    connect(slider, &QSlider::valueChanged, this, &PlugInControlRow::moveTo);

    auto* field = new TextField;
    selectWholeByClick(*field);
    field->setAccessibleName(tr("%1 value").arg(name));
    field->setAlignment(Qt::AlignRight);
    field->setFixedWidth(field->fontMetrics().horizontalAdvance("-00000.0 cent"));
    field->setFocusPolicy(Qt::ClickFocus);
    connect(field, &TextField::taken, this, [this, field](const QString& text) {
        enter(text);
        PnPlugInReportEdits(m_place.document);
        field->clearFocus();
    });
    row.addWidget(field);

    m_show = [this, slider, field](KxDSPEditor& editor, int32_t position) {
        const QSignalBlocker blocker(slider);
        if (!slider->isSliderDown())
            slider->setValue(position);
        const auto record = m_place.call(PnPlugInParamRecord, m_control);
        auto text = QString::fromStdString(editor.text(m_control, position)).trimmed();
        bool isNumber = false;
        text.toDouble(&isNumber);
        if (isNumber && record && !record->unit.empty())
            text += ' ' + QString::fromStdString(record->unit).trimmed();
        field->showText(text);
    };
    return slider;
}

void PlugInControlRow::moveTo(int32_t position)
{
    if (auto* editor = m_place.editor())
        editor->move(m_control, position);
    refreshNow();
}

// Ignores text that the plug-in cannot interpret.
void PlugInControlRow::enter(const QString& text)
{
    auto* editor = m_place.editor();
    const auto record = m_place.call(PnPlugInParamRecord, m_control);
    if (!editor || !record)
        return;
    auto entry = text.trimmed();
    const bool wantsDefault = entry.isEmpty();
    if (const auto unit = QString::fromStdString(record->unit).trimmed(); entry.endsWith(unit, Qt::CaseInsensitive))
        entry = entry.chopped(unit.size()).trimmed();
    const auto position =
        wantsDefault ? editor->defaultPosition(m_control) : editor->positionOfText(m_control, entry.toStdString());
    position ? moveTo(*position) : refreshNow();
}

void PlugInControlRow::refreshNow()
{
    m_shown.reset();
    if (auto* editor = m_place.editor())
        refresh(*editor);
}

void PlugInControlRow::refresh(KxDSPEditor& editor)
{
    const std::pair now(editor.position(m_control), editor.revision());
    if (std::exchange(m_shown, now) != now)
        m_show(editor, now.first);
}
