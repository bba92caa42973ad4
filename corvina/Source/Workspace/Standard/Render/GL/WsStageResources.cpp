#include "corvina/Source/Workspace/Standard/Render/GL/WsStageResources.h"

#include <QDir>

#include "platform/base/Folders.h"

QString WsStageResourcePath(const QString& folder, const QString& fileName)
{
    return QDir::cleanPath(QString::fromStdString(resourceFolder().string()) + '/' + folder + '/' + fileName);
}

bool WsIsProgramResource(const QString& path)
{
    return !resourceFolder().empty() && QDir::cleanPath(path).startsWith(WsStageResourcePath({}) + '/');
}
