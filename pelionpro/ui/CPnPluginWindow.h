// The window of a slot: bypass, link and the setting menu above the plug-in's form or its own window. It shows whatever stands in the
// slot, and closes when that is empty. While it is visible it looks for changes 30 times a second; hidden, it does
// nothing.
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
    // The main window's keys work in this one, too, which stays above it. Close closes this one.
    explicit CPnPluginWindow(const PlugInPlace& place, QWidget* mainWindow = nullptr);
    ~CPnPluginWindow() override;

    // The strip's instance number, and the slot.
    int32_t channelStripIndex() const { return m_place.instance; }
    int32_t insert() const { return m_place.slot; }
    // A linked window follows the selection in the mixer.
    bool isSlaved() const;
    bool pluginIsCarbonBasedAudioUnit() const { return false; }
    bool hasPlugIn() const { return m_place.call(PnInsertGet).has_value(); }

    void setPlace(const PlugInPlace& place);
    void refresh();

    // Each tells of a failure in the window, and then leaves the plug-in as it was.
    void loadSetting(const QString& path);
    void saveSettingAs(const QString& name);

    // Calls `load`, which gives the plug-in another setting or instrument, and returns its result.
    std::function<bool(const std::function<bool()>& load)> changeSetting = [](const auto& load) { return load(); };

signals:
    // The receiver carries it out.
    void bypassPressed(bool bypasses);
    void linkPressed(bool isLinked);
    void closed();

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void showEvent(QShowEvent*) override;
    void hideEvent(QHideEvent*) override;
    void closeEvent(QCloseEvent*) override;

private:
    void replaceForm(const PnInsert& insert);
    void endOwnView();
    void addForm();
    void replaceOwnView();
    void fillSettingMenu(QMenu& menu);
    void stepSetting(int step);
    bool load(const std::string& path);
    void playInstrument(const QString& path);
    void askForSetting();
    void askForName();
    void showMessage(const QString& message);

    PlugInPlace m_place;
    QPushButton* m_bypass;
    QPushButton* m_link;
    QPushButton* m_setting;
    QLabel* m_message;
    PlugInForm* m_form = nullptr;        // or, for a plug-in that brings one,
    PlugInOwnView* m_ownView = nullptr;  // its own window
    struct Shown {
        int32_t plugIn = -1;  // in the catalogue; -1 while none is loaded
        bool isStuck = false;
        friend bool operator==(const Shown&, const Shown&) = default;
    };
    std::optional<Shown> m_shown;
    QTimer m_timer;
};
