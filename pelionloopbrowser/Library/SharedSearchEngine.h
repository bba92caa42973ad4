// The search interface that all loop browsers of the process share. Main thread only.
#pragma once

#include <QFile>
#include <QString>
#include <QStringList>
#include <string>

#include "kxloopmanagement/loop/DfSearchEngineWrapper.h"

// The first call opens the index of loops.
DfSearchEngineWrapper& sharedSEWrapper();
// The next call of sharedSEWrapper() creates a new one.
void deleteSharedSEWrapper();

// Convert paths between Qt and the search interface, which uses the bytes of the file system.
inline std::string enginePath(const QString& path) { return QFile::encodeName(path).toStdString(); }
inline QString pathFromEngine(const std::string& path) { return QFile::decodeName(path.c_str()); }
inline DfSearchEngineWrapper::Paths enginePaths(const QStringList& paths)
{
    DfSearchEngineWrapper::Paths result;
    for (const auto& path : paths)
        result.push_back(enginePath(path));
    return result;
}
