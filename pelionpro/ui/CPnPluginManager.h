// The plug-in windows of one project: at most one for each slot. Main thread.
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
    // After the bypass has changed.
    static constexpr NotificationName<ButtonPress> plugInBypassPressedNotification {"plugInBypassPressed"};

    static std::unique_ptr<CPnPluginManager> pluginManagerWithDocument(PNDOCUMENT document);
    ~CPnPluginManager() override;

    PNDOCUMENT document() const { return m_document; }

    // Shows the slot in the window that it has, else in a linked one, else in a new one; hidden windows come back. False
    // for an empty slot.
    bool openPlugin(int32_t instance, int32_t slot);
    // Has a linked window follow to the slot, which leaves the keyboard where it is. False for an empty slot, or when no
    // window is linked.
    bool showInLinkedWindow(int32_t instance, int32_t slot);
    // False when the slot has no window.
    bool closePlugin(int32_t instance, int32_t slot);
    // Closes a window that is visible, and opens one otherwise.
    bool togglePlugin(int32_t instance, int32_t slot);

    // The windows that are open, also while they are hidden.
    QList<CPnPluginWindow*> pluginControllers() const;
    void closeAllPlugins();

    void hideAllPlugins();
    void showAllPlugins();
    bool pluginsAreHidden() const { return m_areHidden; }

    // New windows belong to this one, and open in its middle.
    QPointer<QWidget> mainWindow;
    // How a window's button bypasses its plug-in. The program replaces it, to make that an undo step.
    std::function<void(int32_t instance, int32_t slot, bool bypasses)> setBypass;
    // How a window gives its plug-in another setting or instrument: `load` does it, false for a failure. Replaced
    // likewise.
    std::function<bool(int32_t instance, int32_t slot, const std::function<bool()>& load)> changeSetting;

private:
    explicit CPnPluginManager(PNDOCUMENT document);
    CPnPluginWindow* windowFor(int32_t instance, int32_t slot) const;
    CPnPluginWindow* linkedWindowFor(int32_t slot) const;
    void placeWindow(QWidget& window) const;
    CPnPluginWindow* makeWindow(int32_t instance, int32_t slot);

    const PNDOCUMENT m_document;
    QList<CPnPluginWindow*> m_windows;  // owned
    bool m_areHidden = false;
};
