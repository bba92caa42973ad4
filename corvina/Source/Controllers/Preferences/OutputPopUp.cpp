/*
 * Connects a combo box with a stored choice of output: a pick goes to deviceRoutes, and a
 * notification fills the menu again.
 */
#include "corvina/Source/Controllers/Preferences/OutputPopUp.h"

#include "corvina/Source/Controllers/Preferences/WsPreferencesController.h"
#include "corvina/Source/Mixer/Models/DeviceRoutes.h"
#include "platform/model/observing/NotificationCenter.h"

OutputPopUp::OutputPopUp(const QString& key, QWidget* parent)
    : QComboBox(parent),
      m_key(key),
      m_observation(NotificationCenter::defaultCenter().addObserver(
          WsPreferencesController::outputMenuChangedNotification, nullptr, [this](const auto&) { updateMenu(); }))
{
    // Changing the selection in code does not emit activated(), so updateMenu() stores nothing.
    connect(this, &QComboBox::activated, this, [this] { deviceRoutes::chooseOutput(currentData().toInt(), m_key); });
    updateMenu();
}

void OutputPopUp::updateMenu()
{
    WsPreferencesController::configureOutputPopUpWithSelectedIndex(*this, deviceRoutes::chosenOutput(m_key));
}
