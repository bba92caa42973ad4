// The plug-in windows of one project: at most one for each slot. Main thread only.
#pragma once

#include <QList>
#include <QObject>
#include <QPointer>
#include <QWidget>
#include <functional>
#include <memory>

#include "pelionpro/core/PnTypes.h"
#include "platform/base/NotificationName.h"

class CPnPluginWindow;

class CPnPluginManager : public QObject {
public:
    struct ButtonPress {
        CPnPluginWindow* pluginController = nullptr;
        int intValue = 0;  // the button's new state
    };
    static constexpr NotificationName<ButtonPress> linkButtonPressedNotification {"linkButtonPressed"};
    // Posted after the bypass has changed.
    static constexpr NotificationName<ButtonPress> plugInBypassPressedNotification {"plugInBypassPressed"};

    static std::unique_ptr<CPnPluginManager> pluginManagerWithDocument(PNDOCUMENT document);
    ~CPnPluginManager() override;

    PNDOCUMENT document() const { return m_document; }

    // Shows the slot in its existing window, otherwise in a linked window, otherwise in a new one. Also shows windows
    // that are hidden. Returns false if the slot is empty.
    bool openPlugin(int32_t instance, int32_t slot);
    // Switches a linked window to the slot, without changing the keyboard focus. Returns false if the slot is empty or
    // no window is linked.
    bool showInLinkedWindow(int32_t instance, int32_t slot);
    // Returns false if the slot has no window.
    bool closePlugin(int32_t instance, int32_t slot);
    // Closes the slot's window if it is visible, otherwise opens it.
    bool togglePlugin(int32_t instance, int32_t slot);

    // All open windows, including hidden ones.
    QList<CPnPluginWindow*> pluginControllers() const;
    void closeAllPlugins();

    void hideAllPlugins();
    void showAllPlugins();
    bool pluginsAreHidden() const { return m_areHidden; }

    // The parent of new windows, which open centred on it.
    QPointer<QWidget> mainWindow;
    // Called by a window's bypass button. The program replaces it to register undo.
    std::function<void(int32_t instance, int32_t slot, bool bypasses)> setBypass;
    // Called to load another setting or instrument: must call `load`, which returns false on failure. The program
    // replaces it to register undo.
    std::function<bool(int32_t instance, int32_t slot, const std::function<bool()>& load)> changeSetting;

private:
    explicit CPnPluginManager(PNDOCUMENT document);
    CPnPluginWindow* windowFor(int32_t instance, int32_t slot) const;
    CPnPluginWindow* linkedWindowFor(int32_t slot) const;
    void placeWindow(QWidget& window) const;
    CPnPluginWindow* makeWindow(int32_t instance, int32_t slot);
    void activateLastWindow() const;

    const PNDOCUMENT m_document;
    QList<CPnPluginWindow*> m_windows;  // owned
    bool m_areHidden = false;
};
