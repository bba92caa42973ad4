/*
 * Shows a tool window with a device menu and a channel menu for each part of the multitimbral
 * settings. The rows are created once; showSettings() fills them from the controller on opening
 * and after each change that it signals, and takeRow() sends a choice back. The position is stored
 * when the window hides and is used again by open().
 */
#include "corvina/Source/Mixer/Inspector/MultitimbralPanel.h"

#include <QComboBox>
#include <QGridLayout>
#include <QLabel>
#include <QScreen>

#include "corvina/Source/Mixer/Inspector/WsChannelController.h"
#include "corvina/Source/UI/Drawing/WsGeometry.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/values/GeometryText.h"
#include "platform/ui/closeByKey.h"
#include "platform/ui/scrollPast.h"

namespace {

constexpr const char* positionKey = "MultitimbralWindowPosition";

}  // namespace

MultitimbralPanel::MultitimbralPanel(WsChannelController& controller, QWidget* mainWindow)
    : QWidget(mainWindow, Qt::Tool), m_controller(controller), m_deviceHeader(new QLabel), m_channelHeader(new QLabel)
{
    setAttribute(Qt::WA_QuitOnClose, false);
    closeByKey(*this);
    closeByEscape(*this);
    auto* layout = new QGridLayout(this);
    layout->setVerticalSpacing(2);
    layout->addWidget(m_deviceHeader, 0, 1);
    layout->addWidget(m_channelHeader, 0, 2);
    for (int i = 0; i < WsChannelController::multitimbralRowCount; ++i) {
        const auto& row = m_rows.emplace_back(new QComboBox, new QComboBox);
        row.device->setAccessibleName(tr("Device of Part %1").arg(i + 1));
        row.channel->setAccessibleName(tr("Channel of Part %1").arg(i + 1));
        row.device->setMinimumContentsLength(18);
        for (int channel = 1; channel <= 16; ++channel)
            row.channel->addItem(QString::number(channel), channel);
        for (auto* box : {row.device, row.channel}) {
            scrollPast(*box);
            // activated() is emitted for choices by the user, not for setCurrentIndex(), so
            // filling the menus in showSettings() does not write settings back.
            connect(box, &QComboBox::activated, this, [this, i] { takeRow(i); });
        }
        layout->addWidget(new QLabel(QString::number(i + 1)), i + 1, 0);
        layout->addWidget(row.device, i + 1, 1);
        layout->addWidget(row.channel, i + 1, 2);
    }
    connect(&controller, &WsChannelController::multitimbralSettingsChanged, this, &MultitimbralPanel::showSettings);
}

// Hides while this class is still intact. In the destructor of QWidget, hideEvent() would no
// longer reach the override that stores the position.
MultitimbralPanel::~MultitimbralPanel() { hide(); }

void MultitimbralPanel::open()
{
    showSettings();
    const auto stored = UserSettings::standard().stringForKey(positionKey);
    const auto screen = this->screen()->availableGeometry();
    // Must precede the frame, which is made from size().
    adjustSize();
    QRectF frame(pointFromText(stored), size());
    if (stored.isEmpty())
        frame.moveCenter(screen.center());
    move(WsRectMoveInside(frame, screen).topLeft().toPoint());
    show();
    activateWindow();
}

void MultitimbralPanel::hideEvent(QHideEvent* event)
{
    UserSettings::standard().setValue(textOfPoint(pos()), positionKey);
    QWidget::hideEvent(event);
}

void MultitimbralPanel::showSettings()
{
    setWindowTitle(m_controller.multitimbralPanelTitle());
    m_deviceHeader->setText(m_controller.deviceHeader());
    m_channelHeader->setText(m_controller.channelHeader());
    const auto keyboards = m_controller.multitimbralKeyboards();
    const auto& settings = m_controller.multitimbralSettings();
    for (size_t i = 0; i < m_rows.size(); ++i) {
        auto& device = *m_rows[i].device;
        device.clear();
        for (const auto& keyboard : keyboards)
            device.addItem(keyboard.description, keyboard.index);
        const auto& setting = settings[qsizetype(i)];
        // findData() returns -1 for a keyboard that is not in the list; the menu then shows its
        // first entry.
        device.setCurrentIndex(std::max(0, device.findData(setting.keyboardIndex)));
        // Channels count from 1 and menu entries from 0: channel 10 is at index 9.
        m_rows[i].channel->setCurrentIndex(setting.channel - 1);
    }
}

void MultitimbralPanel::takeRow(int row)
{
    const auto& [device, channel] = m_rows[size_t(row)];
    // Sends both values of the row, even if only one was changed. The data of the device menu is
    // the keyboard's index, which need not be its position in the menu.
    m_controller.setMultitimbralSettingAtRow({device->currentData().toInt(), channel->currentData().toInt()}, row);
}
