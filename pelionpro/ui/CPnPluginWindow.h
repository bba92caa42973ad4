// The window of a slot: bypass button, link button and settings menu above the plug-in's form or its own window. It
// always shows the slot's current plug-in, and closes when the slot becomes empty. While visible, it polls for changes
// 30 times a second.
#pragma once

#include <QTimer>
#include <QWidget>
#include <functional>

#include "pelionpro/ui/PlugInPlace.h"

class PlugInForm;
class PlugInOwnView;
class QLabel;
class QMenu;
class QPushButton;

class CPnPluginWindow : public QWidget {
    Q_OBJECT
public:
    // Stays above the main window, whose shortcuts also work here, except Close, which closes this window.
    explicit CPnPluginWindow(const PlugInPlace& place, QWidget* mainWindow = nullptr);
    ~CPnPluginWindow() override;

    // The strip's instance number, and the slot.
    int32_t channelStripIndex() const { return m_place.instance; }
    int32_t insert() const { return m_place.slot; }
    // True if the window is linked: it follows the selection in the mixer.
    bool isSlaved() const;
    bool hasPlugIn() const { return m_place.call(PnInsertGet).has_value(); }

    // Follows at the next refresh() after the user has let go of this window's controls, menus and dialogs, which are
    // meant for the present plug-in.
    void setPlace(const PlugInPlace& place);
    void refresh();
    // Call it before the project is deleted, if the window may outlive it.
    void leavePlugIn();

    // These report a failure in the window and then leave the plug-in unchanged.
    void loadSetting(const QString& path);
    void saveSettingAs(const QString& name);

    // Calls `load`, which gives the plug-in another setting or instrument, and returns its result.
    std::function<bool(const std::function<bool()>& load)> changeSetting = [](const auto& load) { return load(); };

    // ---- Offered: Corvina does not call these ----

    bool pluginIsCarbonBasedAudioUnit() const { return false; }

signals:
    // The receiver must change the bypass.
    void bypassPressed(bool bypasses);
    void linkPressed(bool isLinked);
    void closed();

protected:
    bool event(QEvent* event) override;
    bool eventFilter(QObject* receiver, QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void showEvent(QShowEvent*) override;
    void hideEvent(QHideEvent*) override;
    void closeEvent(QCloseEvent*) override;

private:
    bool isInUse() const;
    void replaceForm(const PnInsert& insert);
    void endOwnView();
    void addForm();
    void replaceOwnView();
    void fillSettingMenu(QMenu& menu);
    void stepSetting(int step);
    bool load(const std::string& path);
    // The same for a file that the user has chosen.
    bool choose(const std::string& path);
    void playInstrument(const QString& path);
    void askForSetting();
    void askForName();
    void showMessage(const QString& message);

    PlugInPlace m_place;
    PlugInPlace m_nextPlace;  // differs from m_place while that is in use or the window is hidden
    QPushButton* m_bypass;
    QPushButton* m_link;
    QPushButton* m_setting;
    QLabel* m_message;
    PlugInForm* m_form = nullptr;        // either this or m_ownView is set
    PlugInOwnView* m_ownView = nullptr;  // for plug-ins with their own window
    struct Shown {
        int32_t plugIn = -1;  // catalogue index; -1 while no plug-in is loaded
        bool isStuck = false;
        friend bool operator==(const Shown&, const Shown&) = default;
    };
    std::optional<Shown> m_shown;
    QTimer m_timer;
};
