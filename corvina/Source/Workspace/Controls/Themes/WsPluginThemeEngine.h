// The themes that come with the program, and the one that a layout uses. What the current theme lacks is looked up in
// the default one. Thread-safe, but not real-time safe, unless noted otherwise.
#pragma once

#include <QStringList>
#include <atomic>
#include <map>

#include "corvina/Source/Workspace/Controls/Themes/WsPluginTheme.h"
#include "platform/base/NotificationName.h"

class QObject;

class WsPluginThemeEngine {
public:
    using Themes = std::map<QString, WsPluginTheme>;

    // The sender is the window.
    struct ThemeChange {
        const WsPluginThemeEngine* pluginTheme = nullptr;
    };
    static constexpr NotificationName<ThemeChange> themeChangedNotification {"Update Icon Theme Type Notification"};

    // The built-in themes by name. They are read on the first call.
    static const Themes& themes();
    // The themes in a folder. If two have the same name, the package that sorts last is used.
    static Themes themesInFolder(const QString& folder);
    static void preloadThemes();

    // The current and the default theme are "Default", or else the first one. The themes must outlive the engine.
    explicit WsPluginThemeEngine(const Themes& all = themes());

    QStringList themeNameList() const;
    QStringList localizedThemeNameList() const { return themeNameList(); }
    // Null for a name that no theme has.
    const WsPluginTheme* themeForName(const QString& name) const;

    // Null when there are no themes, or after a change to an unknown one.
    const WsPluginTheme* currentTheme() const { return m_currentTheme; }
    // Main thread.
    void changeCurrentThemeToInWindow(const QString& name, QObject* window);

    const ClassInfo* classInCurrentThemeForKey(const QString& item) const;
    QString meshPathInCurrentThemeForKey(const QString& item) const;

    // ---- Offered: Corvina does not call these ----

    static bool doesThemeContainObjectOfType(const WsPluginTheme* theme, const QString& type)
    {
        return theme && theme->containsObjectOfType(type);
    }
    // Main thread.
    QImage imageInCurrentThemeForKey(const QString& item) const;

private:
    template <typename Result>
    Result lookUp(Result (WsPluginTheme::*ask)(const QString&) const, const QString& item) const;

    const Themes& m_themes;
    const WsPluginTheme* m_defaultTheme;
    std::atomic<const WsPluginTheme*> m_currentTheme;
};
