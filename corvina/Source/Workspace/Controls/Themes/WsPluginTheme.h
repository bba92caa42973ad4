// The look of screen controls: for each kind of item, such as "Round Knob", the class that shows it, its mesh and its
// picture for the palette. A theme is a folder "NAME.pte" with the property list "Index.plist". Thread-safe, but not
// real-time safe, unless noted otherwise.
#pragma once

#include <QHash>
#include <QImage>
#include <QVariantMap>
#include <optional>

struct ClassInfo;

class WsPluginTheme {
public:
    // Returns nullopt if the folder has no readable index.
    static std::optional<WsPluginTheme> themeAtPath(const QString& rootPath);

    QString name() const { return m_themeDict["Theme Name"].toString(); }

    // Null when the theme names no class for the item, or one that is not registered.
    const ClassInfo* classForKey(const QString& item) const;
    // The mesh's file; empty when the theme has none for the item.
    QString meshPathForKey(const QString& item) const { return pathOf(item, "Mesh"); }
    // Null when the theme has none; a picture that shows an error when its file cannot be read. Main thread.
    QImage imageForKey(const QString& item) const;

    // Reads the meshes and prepares the objects that their classes ask for.
    void preloadModels() const;

    // ---- Offered: Corvina does not call these ----

    bool containsObjectOfType(const QString& type) const { return m_themeDict.contains(type); }

private:
    WsPluginTheme(QVariantMap themeDict, QString rootPath);
    QString entryOf(const QString& item, const char* key) const;
    QString pathOf(const QString& item, const char* key) const;

    QVariantMap m_themeDict;
    QVariantMap m_items;
    QString m_rootPath;
    mutable QHash<QString, QImage> m_imageCache;
};
