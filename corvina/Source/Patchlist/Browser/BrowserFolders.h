// The contents of folders, as browsers list them. Each listing is kept until something changes in its folders, which the
// delegate is told of. Main thread only.
#pragma once

#include <QFileSystemWatcher>
#include <QHash>
#include <QList>
#include <QStringList>
#include <memory>
#include <vector>

#include "platform/model/application/DelayedCalls.h"

class WsFSEventController;
class WsFSEventDelegate;

class BrowserFolders {
public:
    // The delegate outlives this.
    explicit BrowserFolders(WsFSEventDelegate& delegate);
    ~BrowserFolders();

    struct Entry {
        QString path;
        bool isFolder = false;  // not a package, which users see as a file
        bool isLink = false;
    };
    using Entries = std::shared_ptr<const QList<Entry>>;
    // All that is in the folders, sorted by name. Files only with one of the extensions, or all if there are none.
    // Folders of one name are listed once. What is invisible, cannot be opened or leads nowhere is left out.
    Entries entriesOf(const QStringList& folders, const QStringList& extensions);

    // Has the delegate told of changes in these folders and all below.
    void watch(const QStringList& folders);
    // To be called when the delegate is told.
    void forget() { m_listings.clear(); }

private:
    struct Folder {
        QString path;
        qint64 changeTime = 0;
        bool operator==(const Folder&) const = default;
    };
    struct Listing {
        QList<Folder> folders;
        Entries entries;
    };
    void watchLinked(const QString& folder);
    void linkedFolderChanged(const QString& folder);

    WsFSEventDelegate& m_delegate;
    QHash<QStringList, Listing> m_listings;
    struct Watch {
        QStringList folders;
        std::shared_ptr<WsFSEventController> controller;
    };
    std::vector<Watch> m_watches;  // of the folders that were asked for last
    QFileSystemWatcher m_linkedFolders;  // those that only a link leads to
    DelayedCalls m_delayed;
};
