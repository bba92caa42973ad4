// The look of screen controls: for each kind of item, such as "Keyboard Case", the file of its mesh. A theme is a
// folder "NAME.pte" with the property list "Index.plist". Never changes; from any thread but those that play.
#pragma once

#include <QString>
#include <QVariantMap>
#include <optional>

class WsPluginTheme {
public:
    // None when the folder has no index that can be read.
    static std::optional<WsPluginTheme> themeAtPath(const QString& rootPath);

    QString name() const { return m_themeDict["Theme Name"].toString(); }
    // The mesh's file; empty when the theme has none for the item.
    QString meshPathForKey(const QString& item) const;

private:
    WsPluginTheme(QVariantMap themeDict, QString rootPath)
        : m_themeDict(std::move(themeDict)), m_rootPath(std::move(rootPath))
    {
    }

    QVariantMap m_themeDict;
    QString m_rootPath;
};
