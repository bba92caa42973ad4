// What the user can do with the library of loops: add files and folders, delete a loop, have all indexed anew. Each
// returns at once and goes on as one of the LibraryJobs; in the end all browsers show the library as it is then. Main
// thread only.
#pragma once

#include <QStringList>
#include <functional>

class QWidget;

namespace looplibrary {

// Files and folders that were dropped. The first one decides whether they are copied, moved or used where they lie, and
// whether the user is asked.
void searchEngineAddDirectories(const QStringList& paths, QWidget* window);
// Copies or moves loops into the library. `added` gets the path of the first one that the browser shows, if any.
void addLoops(const QStringList& paths, bool movesFiles, QWidget* window,
    std::function<void(const QString& path)> added = nullptr);

// Everything that the library has, or the folder of single loops.
void searchEngineReIndexAll(QWidget* window);
// What an earlier run of the program has left undone, in the background. For its beginning.
void indexUnfinished();
void searchEngineReindexUserSingleFiles(QWidget* window);
// Links a folder into the user's library and indexes it, as a browser would, or only indexes it anew.
void addFolder(const QString& path);
void reIndexFolder(const QString& path);

// Asks first. Only loops of the user's folder of single loops can be deleted; for others it does nothing.
void removeLoop(const QString& path, QWidget* window);

}  // namespace looplibrary
