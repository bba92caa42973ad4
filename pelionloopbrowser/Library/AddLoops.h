// User actions on the loop library: add files and folders, delete a loop, reindex everything. They return at once and
// run as LibraryJobs; afterwards all browsers are updated. Main thread only.
#pragma once

#include <QStringList>
#include <functional>

class QWidget;

namespace looplibrary {

// Adds dropped files and folders. The first one determines whether they are copied, moved or used in place, and whether
// the user is asked.
void searchEngineAddDirectories(const QStringList& paths, QWidget* window);
// Copies or moves loops into the library. `added` gets the path of the first one that the browser shows, if any.
void addLoops(const QStringList& paths, bool movesFiles, QWidget* window,
    std::function<void(const QString& path)> added = nullptr);

// Reindexes the whole library, or only the folder of single loops.
void searchEngineReIndexAll(QWidget* window);
// Resumes indexing that was interrupted when the program last exited, in the background. Call it at start-up.
void indexUnfinished();
void searchEngineReindexUserSingleFiles(QWidget* window);
// Add a folder to the user's library as a link and index it, or only reindex it.
void addFolder(const QString& path);
void reIndexFolder(const QString& path);

// Deletes a loop after confirmation. Only works for loops in the user's folder of single loops.
void removeLoop(const QString& path, QWidget* window);

}  // namespace looplibrary
