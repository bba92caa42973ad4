/*
 * Reads theme packages into a map by name and answers lookups by key, first from the current theme
 * and then from the default one. The three lookups share lookUp, which is handed the WsPluginTheme
 * method to ask. The engine keeps a reference to the map and points to themes inside it, so it
 * owns none of them.
 */
#include "corvina/Source/Workspace/Controls/Themes/WsPluginThemeEngine.h"

#include <QDir>

#include "platform/base/Folders.h"
#include "platform/base/Log.h"
#include "platform/model/observing/NotificationCenter.h"

WsPluginThemeEngine::Themes WsPluginThemeEngine::themesInFolder(const QString& folder)
{
    Themes themes;
    const QDir packages(folder);
    for (const auto& package : packages.entryList({"*.pte"}, QDir::Dirs, QDir::Name)) {
        if (auto theme = WsPluginTheme::themeAtPath(packages.filePath(package))) {
            // The name is taken first, because the next line moves the theme away.
            const auto name = theme->name();
            themes.insert_or_assign(name, *std::move(theme));
        }
    }
    if (themes.empty())
        logMessage("No themes found.");
    return themes;
}

const WsPluginThemeEngine::Themes& WsPluginThemeEngine::themes()
{
    static const auto themes = themesInFolder(QString::fromStdString(resourceFolder() / "Themes"));
    return themes;
}

void WsPluginThemeEngine::preloadThemes()
{
    for (const auto& [name, theme] : themes())
        theme.preloadModels();
}

// themeForName already searches m_themes here, which works because m_themes is declared, and so
// initialized, before m_defaultTheme.
WsPluginThemeEngine::WsPluginThemeEngine(const Themes& all) : m_themes(all), m_defaultTheme(themeForName("Default"))
{
    if (!m_defaultTheme && !all.empty())
        m_defaultTheme = &all.begin()->second;
    m_currentTheme = m_defaultTheme;
}

QStringList WsPluginThemeEngine::themeNameList() const
{
    QStringList names;
    for (const auto& [name, theme] : m_themes)
        names.append(name);
    return names;
}

const WsPluginTheme* WsPluginThemeEngine::themeForName(const QString& name) const
{
    const auto theme = m_themes.find(name);
    return theme == m_themes.end() ? nullptr : &theme->second;
}

void WsPluginThemeEngine::changeCurrentThemeToInWindow(const QString& name, QObject* window)
{
    // An unknown name stores null, and lookups then fall through to the default theme. The store
    // comes before the post, so that observers already find the new theme.
    m_currentTheme = themeForName(name);
    NotificationCenter::defaultCenter().post(themeChangedNotification, window, {this});
}

template <typename Result>
Result WsPluginThemeEngine::lookUp(Result (WsPluginTheme::*ask)(const QString&) const, const QString& item) const
{
    // A result equal to a default-constructed one, such as a null pointer or an empty path, counts
    // as a miss and passes the question on. If both themes miss, the caller gets that empty value.
    for (const auto* theme : {currentTheme(), m_defaultTheme})
        if (auto result = theme ? (theme->*ask)(item) : Result(); result != Result())
            return result;
    return {};
}

const ClassInfo* WsPluginThemeEngine::classInCurrentThemeForKey(const QString& item) const
{
    return lookUp(&WsPluginTheme::classForKey, item);
}

QString WsPluginThemeEngine::meshPathInCurrentThemeForKey(const QString& item) const
{
    return lookUp(&WsPluginTheme::meshPathForKey, item);
}

QImage WsPluginThemeEngine::imageInCurrentThemeForKey(const QString& item) const
{
    return lookUp(&WsPluginTheme::imageForKey, item);
}
