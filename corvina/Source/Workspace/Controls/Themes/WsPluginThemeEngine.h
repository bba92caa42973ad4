// The themes that come with the program, and the one that a layout uses: "Default". Main thread.
#pragma once

#include <QStringList>
#include <map>

#include "corvina/Source/Workspace/Controls/Themes/WsPluginTheme.h"

class WsPluginThemeEngine {
public:
    // All by name, read when they are first asked for.
    static const std::map<QString, WsPluginTheme>& themes();
    // Null for a name that no theme has.
    static const WsPluginTheme* themeForName(const QString& name);

    WsPluginThemeEngine();

    QStringList themeNameList() const;
    // Null when there are no themes.
    const WsPluginTheme* currentTheme() const { return m_currentTheme; }
    QString meshPathInCurrentThemeForKey(const QString& item) const;

private:
    const WsPluginTheme* m_currentTheme;
};
