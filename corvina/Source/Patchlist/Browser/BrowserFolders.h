// The contents of folders, as browsers list them. Each listing is cached until something in its folders changes, which
// is reported to the delegate. Main thread only.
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
    // The delegate must outlive this object.
    explicit BrowserFolders(WsFSEventDelegate& delegate);
    ~BrowserFolders();

    struct Entry {
        QString path;
        bool isFolder = false;  // not a package, which users see as a file
        bool isLink = false;
    };
    using Entries = std::shared_ptr<const QList<Entry>>;
    // Everything in the folders, sorted by name. Files only with one of the extensions, or all files if there are none.
    // Folders of the same name are listed once. Invisible and unreadable entries and broken links are left out.
    Entries entriesOf(const QStringList& folders, const QStringList& extensions);

    // Reports changes in these folders and in all folders below them to the delegate.
    void watch(const QStringList& folders);
    // To be called when the delegate is notified.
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
    void linkedFolderChanged();

    WsFSEventDelegate& m_delegate;
    QHash<QStringList, Listing> m_listings;
    struct Watch {
        QStringList folders;
        std::shared_ptr<WsFSEventController> controller;
    };
    std::vector<Watch> m_watches;  // of the folders that were asked for last
    QFileSystemWatcher m_linkedFolders;  // those that are reached only by a link
    DelayedCalls m_delayed;
};
