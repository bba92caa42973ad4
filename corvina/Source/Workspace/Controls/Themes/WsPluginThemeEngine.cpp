#include "corvina/Source/Workspace/Controls/Themes/WsPluginThemeEngine.h"

#include <QDir>

#include "platform/base/Folders.h"
#include "platform/base/Log.h"

namespace {

std::map<QString, WsPluginTheme> readThemes()
{
    std::map<QString, WsPluginTheme> themes;
    const QDir folder(resourceFolder() / "Themes");
    for (const auto& package : folder.entryList({"*.pte"}, QDir::Dirs))
        if (auto theme = WsPluginTheme::themeAtPath(folder.filePath(package)))
            themes.insert_or_assign(theme->name(), *std::move(theme));
    if (themes.empty())
        logMessage("No themes found.");
    return themes;
}

}  // namespace

const std::map<QString, WsPluginTheme>& WsPluginThemeEngine::themes()
{
    static const auto themes = readThemes();
    return themes;
}

const WsPluginTheme* WsPluginThemeEngine::themeForName(const QString& name)
{
    const auto theme = themes().find(name);
    return theme == themes().end() ? nullptr : &theme->second;
}

WsPluginThemeEngine::WsPluginThemeEngine() : m_currentTheme(themeForName("Default"))
{
    if (!m_currentTheme && !themes().empty())
        m_currentTheme = &themes().begin()->second;
}

QStringList WsPluginThemeEngine::themeNameList() const
{
    QStringList names;
    for (const auto& [name, theme] : themes())
        names.append(name);
    return names;
}

QString WsPluginThemeEngine::meshPathInCurrentThemeForKey(const QString& item) const
{
    return m_currentTheme ? m_currentTheme->meshPathForKey(item) : QString();
}
