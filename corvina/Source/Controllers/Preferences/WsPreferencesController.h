// The preferences window. Its tool bar, WsPreferences.toolbar, selects one of the panes. Each is a subclass of
// PreferencesPane and is identified by its class name. Ctrl+Page Down and Ctrl+Tab lead to the next pane, because the
// tool bar takes no keys. Main thread only.
//
//     WsPreferencesController::sharedPreferencesController().showWindow();
//
// Most fields are bound directly to preferences in UserSettings, which other code observes or reads. Anything more
// complex is implemented in the pane.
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
    // Posted when the list of available outputs may have changed.
    static constexpr NotificationName<> outputMenuChangedNotification {
        "Preferences Controller Output Menu Changed Notification"};

    static WsPreferencesController& sharedPreferencesController() { return sharedInstance(); }
    // Call when a concert has closed: closes this window, too.
    static void closeWithConcert();

    // The window stays above the main window. If the user closes it while no concert is open, the templates are
    // offered.
    void showWindow();
    // `identifier` is the name of the pane's class. Unknown names are ignored: they are an error in the tool bar.
    void selectPreferencesPane(const QString& identifier);

    // Fills the menu with the device's pairs of outputs, with their numbers from 0 as data, and selects one. A pair
    // that the device lacks stays selected, but cannot be selected again.
    static void configureOutputPopUpWithSelectedIndex(QComboBox& popUp, int selectedIndex);
    void outputMenuChanged();

    bool validate(const QString& command, QAction& item) override;

    void setVisible(bool isVisible) override;
    bool eventFilter(QObject* receiver, QEvent* event) override;

public slots:
    // The name of the pane's class is in the sender's data().
    void selectPreferencesPaneUsingToolbar(QObject* sender);

private:
    friend class JxSingleton<WsPreferencesController>;
    WsPreferencesController();
    void switchToPane(PreferencesPane* pane);
    // Selects the next pane in that direction (1 or -1), wrapping around, and gives the keys to its first control.
    void selectPaneBeside(int direction);
    void windowWillClose(int result);

    ToolBar* m_toolBar;
    PreferencesPane* m_pane = nullptr;
    QString m_identifier;  // of the current pane
    std::shared_ptr<QEventLoopLocker> m_keepsRunning;  // keeps the program running while this is its only window
    std::vector<Observation> m_observations;
};
