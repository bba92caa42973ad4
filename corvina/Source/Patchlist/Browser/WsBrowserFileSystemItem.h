// The files and folders of several folders, as if these were one: folders of the same name open together. Main thread
// only.
//
//     std::make_shared<WsBrowserFileSystemItem>(parent(), WsBrowserFileSystemItem::Configuration {
//         .tag = 100, .basePaths = {factoryFolder, userFolder}, .extensions = {"cst"}});
#pragma once

#include <functional>

#include "corvina/Source/Patchlist/Browser/BrowserFolders.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserItem.h"

class WsBrowserFileSystemItem : public WsBrowserItem {
public:
    struct Configuration {
        QString title = {};
        int tag = 0;
        QStringList basePaths = {};
        QString subPath = {};                                  // below each base path
        QStringList extensions = {};                           // of the files that are listed; all if empty
        std::function<bool(const QString& path)> accepts = {}; // which of them can be used; others are dimmed
    };
    WsBrowserFileSystemItem(WsBrowserMainController* parent, const Configuration& configuration);

    int count() override { return int(m_fileList->size()); }
    bool isLeafAtIndex(int index) override { return !m_fileList->at(index).isFolder; }
    WsBrowserItems childrenAtIndex(int index) override;
    void updateCellAtIndex(WsBrowserCell& cell, int index) override;
    // The full path.
    QVariant selectionReferenceAtIndex(int index) override { return m_fileList->at(index).path; }
    bool findInItemAtIndex(const QString& text, int index) override;
    // Finds a path however it is written, with or without links, and in any of the folders.
    std::shared_ptr<WsBrowserItem> setSelectionWithTagAndReferenceAndReturnPath(
        int tag, const QVariant& reference, WsBrowserPath& path, int* index) override;

    // ---- Offered: Corvina does not call these ----

    // The folder that is listed for that base path, with links resolved. Empty past the end.
    QString basepath(qsizetype index) const;

protected:
    bool isWorthSearchingAtIndex(int index, QSet<QString>& folders) override;

private:
    QStringList foldersAt(const QString& subPath) const;
    QString subPathAt(int index) const;
    QString displayNameAt(int index) const;

    Configuration m_configuration;
    BrowserFolders::Entries m_fileList;
};
