// Copies loops into the library: folders as they are, single files into a folder of their own. The library is only
// changed after everything has been copied, so that a full disk or cancelling leaves it unchanged. What others could
// not read before, they cannot read in the library either. Runs on any thread.
//
//     const auto result = DfCopyFilesController(panel, {.files = paths, .destination = library}).copyFiles();
//     index(result.copied);
#pragma once

#include <QStringList>
#include <filesystem>
#include <functional>
#include <map>
#include <vector>

#include "platform/base/HeldFolder.h"
#include "platform/base/Permissions.h"
#include "platform/base/WorkFolder.h"
#include "platform/ui/Alert.h"

class DfCopyFilesController {
public:
    // The interface for progress and questions to the user.
    struct Question {
        QString title;
        QString message = {};
        QString defaultButton = {};
        QString alternateButton = {};
        QString otherButton = {};
        bool isCritical = false;
    };
    struct Panel {
        std::function<bool()> isCanceled;
        std::function<void(int percent)> showProgress;
        std::function<Alert::Answer(const Question& question)> ask;
    };

    struct Request {
        QStringList files;    // and folders
        QString destination;  // the library's folder
        bool moves = false;   // whether the files are deleted where they came from
        bool isForAllUsers = false;
    };
    struct Result {
        QStringList copied;    // where the loops and folders are now, with those that were there already
        QStringList replaced;  // folders that are no longer in the library
    };

    DfCopyFilesController(Panel panel, Request request);
    ~DfCopyFilesController();

    // Call it only once.
    Result copyFiles();

    // The folder for loops that were added as single files. It is never replaced.
    static QString singleLoopsFolder(const QString& library) { return library + "/SingleFiles"; }

    // Asks what to do if a folder name is taken: replace the old folder, skip it, or rename it.
    static Question folderIsThere(const QString& path);
    // Message that there are no loops, or that these files are not loops.
    static Question noLoops(const QStringList& files = {});
    // Whether the file's name alone says that it may be a loop.
    static bool hasLoopExtension(const QString& path);
    // The first shortens a name only if it has no room for a counter. The second returns a name that is not taken, such
    // as "Kick 2.aif". Otherwise names are kept, as they describe loops without tags.
    static QString getShortName(const QString& path);
    static QString getNonDuplicateNameFromName(const QString& path);

private:
    struct Loop;
    struct Item;
    void findLoops();
    void findLoopsInFolder(Item& item) const;
    // Tells the user if the disk is too full, and returns false.
    bool checkRoom();
    bool chooseTarget(Item& item);
    bool isTaken(const QString& path) const;
    void copyItem(Item& item);
    bool copyLoop(const Item& item, Loop& loop, const QString& to);
    void makeFolders(const Item& item, const QString& copy, const QString& loop) const;
    bool allow(const std::filesystem::path& copy, const Permissions& original, const HeldFolder& folder) const;
    void showProgress(double copiedSize);
    WorkFolder& workFolderBeside(const QString& path);
    bool flushDisks();
    Result putInPlace();
    void deleteSources();
    void tellOfFailures() const;

    const Panel m_panel;
    const Request m_request;
    const QString m_libraryPlace;  // without symbolic links
    const Permissions m_readers;   // others who can read what is copied there
    std::vector<Item> m_items;
    std::map<QString, WorkFolder> m_workFolders;  // by parent folder
    qint64 m_totalSize = 0;
    qint64 m_copiedSize = 0;
    int m_percent = 0;
    QStringList m_failedFiles;
    bool m_isDiskFull = false;
};
