#include "corvina/Source/Workspace/Controls/Themes/WsPluginTheme.h"

#include <QFile>

#include "platform/model/PropertyList.h"

std::optional<WsPluginTheme> WsPluginTheme::themeAtPath(const QString& rootPath)
{
    QFile index(rootPath + "/Index.plist");
    if (!index.open(QIODevice::ReadOnly))
        return std::nullopt;
    const auto themeDict = readPropertyList(index.readAll());
    if (themeDict.typeId() != QMetaType::QVariantMap)
        return std::nullopt;
    return WsPluginTheme(themeDict.toMap(), rootPath);
}

QString WsPluginTheme::meshPathForKey(const QString& item) const
{
    const auto mesh = m_themeDict["Mixer Items"].toMap()[item].toMap()["Mesh"].toString();
    return mesh.isEmpty() ? QString() : m_rootPath + '/' + mesh;
}
