// The search interface that all loop browsers of the process share. Main thread only.
#pragma once

#include <QString>
#include <QStringList>
#include <string>

#include "kxloopmanagement/loop/DfSearchEngineWrapper.h"

// The first call opens the index of loops.
DfSearchEngineWrapper& sharedSEWrapper();
// The next call of sharedSEWrapper() creates a new one.
void deleteSharedSEWrapper();

// Convert paths between Qt and the search interface, which uses the bytes of the file system. Bytes that are not UTF-8
// become characters for private use, so that enginePath() restores them: QFile would not find such a file.
std::string enginePath(const QString& path);
QString pathFromEngine(const std::string& path);
inline DfSearchEngineWrapper::Paths enginePaths(const QStringList& paths)
{
    DfSearchEngineWrapper::Paths result;
    for (const auto& path : paths)
        result.push_back(enginePath(path));
    return result;
}
