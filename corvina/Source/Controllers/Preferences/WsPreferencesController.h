// The preferences window. Its tool bar, WsPreferences.toolbar, chooses one of the panes, each a PreferencesPane that is
// known by the name of its class. Main thread only.
//
//     WsPreferencesController::sharedPreferencesController().showWindow();
//
// Most fields are bound to the preferences of UserSettings, where others observe or read them. What takes more than
// that is in the pane.
#pragma once

#include <QDialog>
#include <memory>
#include <vector>

#include "frameworks/KxCore/ui/JxSingleton.h"
#include "platform/base/NotificationName.h"
#include "platform/model/observing/Observation.h"
#include "platform/ui/Commands.h"

class PreferencesPane;
class QComboBox;
class QEventLoopLocker;
class ToolBar;

class WsPreferencesController : public QDialog, public CommandValidator, public JxSingleton<WsPreferencesController> {
    Q_OBJECT
public:
    // The outputs that can be chosen may be others now.
    static constexpr NotificationName<> outputMenuChangedNotification {
        "Preferences Controller Output Menu Changed Notification"};

    static WsPreferencesController& sharedPreferencesController() { return sharedInstance(); }
    // A concert has closed, and the window goes with it.
    static void closeWithConcert();

    // Above the main window. When the user closes it and no concert is open, the templates are offered.
    void showWindow();
    // By the name of its class. An unknown name is a fault of the tool bar, and refused.
    void selectPreferencesPane(const QString& identifier);

    // Offers the device's outputs in pairs, with their numbers from 0 as data, and selects one. A pair that the device
    // lacks stays selected, but is not offered.
    static void configureOutputPopUpWithSelectedIndex(QComboBox& popUp, int selectedIndex);
    void outputMenuChanged();

    bool validate(const QString& command, QAction& item) override;

public slots:
    // The sender's data() is the name of the pane's class.
    void selectPreferencesPaneUsingToolbar(QObject* sender);

private:
    friend class JxSingleton<WsPreferencesController>;
    WsPreferencesController();
    void switchToPane(PreferencesPane* pane);
    void windowWillClose(int result);

    ToolBar* m_toolBar;
    PreferencesPane* m_pane = nullptr;
    QString m_identifier;  // of that pane
    std::shared_ptr<QEventLoopLocker> m_keepsRunning;  // the program, while this is its only window
    std::vector<Observation> m_observations;
};
