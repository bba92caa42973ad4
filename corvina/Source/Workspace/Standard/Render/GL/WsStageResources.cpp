/*
 * Builds paths below the program's resource folder, recognises such paths, and checks the files
 * against a list of sizes.
 */
#include "corvina/Source/Workspace/Standard/Render/GL/WsStageResources.h"

#include <QDir>

#include "platform/base/Folders.h"

QString WsStageResourcePath(const QString& folder, const QString& fileName)
{
    return QDir::cleanPath(QString::fromStdString(resourceFolder().string()) + '/' + folder + '/' + fileName);
}

bool WsIsProgramResource(const QString& path)
{
    // The slash keeps a sibling such as "resources2" from passing for "resources".
    return !resourceFolder().empty() && QDir::cleanPath(path).startsWith(WsStageResourcePath({}) + '/');
}

QString WsDamagedStageResource(const QString& folder)
{
    const QDir resources(folder);
    QFile list(resources.filePath("StageFiles.txt"));
    if (!list.open(QIODevice::ReadOnly))
        return list.fileName();
    for (const auto& line : QString::fromUtf8(list.readAll()).split('\n', Qt::SkipEmptyParts)) {
        // In "1234 Meshes/My Knob", the size ends at the first space; the rest is the path, which
        // may contain spaces.
        const QFileInfo file(resources.filePath(line.section(' ', 1)));
        if (!file.isReadable() || file.size() != line.section(' ', 0, 0).toLongLong())
            return file.filePath();
    }
    return {};
}
