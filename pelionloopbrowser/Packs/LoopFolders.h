// The folders of loops that the search engine has indexed, as the manager of content packs needs them. Main thread
// only.
#pragma once

#include <QString>
#include <QStringList>
#include <memory>

class LoopFolders {
public:
    virtual ~LoopFolders() = default;

    // The indexed folders of the search engine that all loop browsers share.
    static std::unique_ptr<LoopFolders> ofSearchEngine();

    virtual QStringList folders() = 0;
    virtual bool isEmpty(const QString& folder) = 0;
    // True if indexing is still running, here or in another program, or was interrupted when a program ended. Then
    // isEmpty() can return true although the folder contains loops.
    virtual bool isUnfinished(const QString& folder) = 0;
    virtual bool isOnTheWeb(const QString& folder) = 0;
    virtual bool isEnabled(const QString& folder) = 0;
    // Whether searches include its loops. setEnabled() ignores folders that are not indexed.
    virtual void setEnabled(const QString& folder, bool enabled) = 0;
    // Whether the folder is missing, for instance because its disk is not connected. Searches then skip it, but it
    // stays enabled.
    virtual void setMissing(const QString& folder, bool isMissing) = 0;
    // Removes the folder from the index. Its files are kept.
    virtual void forget(const QString& folder) = 0;
};
