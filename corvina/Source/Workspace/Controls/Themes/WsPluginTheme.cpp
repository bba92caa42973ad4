/*
 * Reads a theme's property list and answers, for a kind of item, which class, mesh and picture
 * belong to it. The lookups go through the "Mixer Items" dictionary, where a missing entry gives
 * an empty result rather than an error. File names there are relative to the theme's folder.
 * preloadModels() combines class and mesh: it asks a sample object of the class which mesh objects
 * to prepare.
 */
#include "corvina/Source/Workspace/Controls/Themes/WsPluginTheme.h"

#include <QApplication>
#include <QStyle>

#include "corvina/Source/Workspace/Controls/Themes/ThemeTarget.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMesh.h"
#include "platform/model/archives/ClassRegistry.h"
#include "platform/model/files/PropertyListFile.h"

namespace {

// Goes through a QPixmap, which Qt ties to the main thread in general.
QImage errorImage() { return QApplication::style()->standardIcon(QStyle::SP_MessageBoxWarning).pixmap(64).toImage(); }

}  // namespace

// The items are read from the member, not from the parameter that has been moved from. This relies
// on m_themeDict being declared before m_items.
WsPluginTheme::WsPluginTheme(QVariantMap themeDict, QString rootPath)
    : m_themeDict(std::move(themeDict)),
      m_items(m_themeDict.value("Mixer Items").toMap()),
      m_rootPath(std::move(rootPath))
{
}

std::optional<WsPluginTheme> WsPluginTheme::themeAtPath(const QString& rootPath)
{
    const auto themeDict = readPropertyListFile(rootPath + "/Index.plist");
    // A file that cannot be read or whose root is not a dictionary ends here, so a theme always
    // has an index.
    if (themeDict.typeId() != QMetaType::QVariantMap)
        return std::nullopt;
    return WsPluginTheme(themeDict.toMap(), rootPath);
}

QString WsPluginTheme::entryOf(const QString& item, const char* key) const
{
    // An unknown item or key passes through as an empty map or invalid value and ends as an empty
    // string.
    return m_items.value(item).toMap().value(key).toString();
}

QString WsPluginTheme::pathOf(const QString& item, const char* key) const
{
    const auto file = entryOf(item, key);
    // Without this check a missing entry would give the path of the folder itself, and callers
    // test for an empty path.
    return file.isEmpty() ? QString() : m_rootPath + '/' + file;
}

const ClassInfo* WsPluginTheme::classForKey(const QString& item) const
{
    return ClassRegistry::find(entryOf(item, "Class"));
}

QImage WsPluginTheme::imageForKey(const QString& item) const
{
    const auto path = pathOf(item, "Image");
    if (path.isEmpty())
        return {};
    // Creates a null image on the first request. If loading fails, the error picture is cached in
    // its place, so the file is not tried again each time.
    auto& image = m_imageCache[item];
    if (image.isNull() && !image.load(path))
        image = errorImage();
    return image;
}

void WsPluginTheme::preloadModels() const
{
    for (const auto& item : m_items.keys()) {
        const auto* itemClass = classForKey(item);
        // The sample exists only to be asked for its objects, and must outlive target, which
        // points into it. An unknown class, or one that is no ThemeTarget, leads to an empty list.
        const auto sample = itemClass && itemClass->create ? itemClass->create() : nullptr;
        const auto* target = dynamic_cast<const ThemeTarget*>(sample.get());
        const auto objects = target ? target->preloadObjectsDict() : ThemeTarget::PreloadObjects();
        // The mesh is read only if the class asks for objects, which spares loading files that
        // need no preparation.
        const auto mesh = objects.empty() ? nullptr : WsGLMesh::meshForPath(meshPathForKey(item));
        if (!mesh)
            continue;
        for (const auto& [name, canBeHit] : objects)
            mesh->createObjectNamedUseForHitTesting(name, canBeHit);
    }
}
