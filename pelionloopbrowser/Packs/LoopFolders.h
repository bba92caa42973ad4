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
    // The first loops of an empty folder may still be on their way then.
    virtual bool isIndexing() = 0;
    virtual bool isOnTheWeb(const QString& folder) = 0;
    virtual bool isEnabled(const QString& folder) = 0;
    // Whether its loops are found. A folder that is not indexed is passed over.
    virtual void setEnabled(const QString& folder, bool enabled) = 0;
    // Takes it out of the index; the loops stay where they are.
    virtual void forget(const QString& folder) = 0;
};
