// The folders of loops that the search engine has indexed, as the manager of content packs needs them. Main thread
// only.
#pragma once

#include <QString>
#include <QStringList>
#include <memory>

class LoopFolders {
public:
    virtual ~LoopFolders() = default;

    // Those of the search engine that all loop browsers share.
    static std::unique_ptr<LoopFolders> ofSearchEngine();

    virtual QStringList folders() = 0;
    virtual bool isEmpty(const QString& folder) = 0;
    // Whether it is still being indexed, here or by another program, or was when the program ended. Its first loops may
    // be missing then.
    virtual bool isUnfinished(const QString& folder) = 0;
    virtual bool isOnTheWeb(const QString& folder) = 0;
    virtual bool isEnabled(const QString& folder) = 0;
    // Whether its loops are found. A folder that is not indexed is passed over.
    virtual void setEnabled(const QString& folder, bool enabled) = 0;
    // Whether its disk is gone. Its loops are not found then, but it stays enabled.
    virtual void setMissing(const QString& folder, bool isMissing) = 0;
    // Takes it out of the index; the loops stay where they are.
    virtual void forget(const QString& folder) = 0;
};
