/*
 * Copies or moves loops into a library so that unfinished copies never appear under their final
 * names. copyFiles() runs the stages in a fixed order: list the loops in m_items, check the disk
 * space, settle a target for each item and copy it into a work folder beside that target, flush,
 * move the copies to their places, and only then delete sources. The stages communicate through
 * the flags of Item and Loop: what is not staged is not put in place, and what is not in place
 * keeps its source. Failures gather in m_failedFiles and m_isDiskFull and are told once, at the
 * end.
 */
#include "pelionloopbrowser/Library/DfCopyFilesController.h"

#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <QDirIterator>
#include <QFile>
#include <QFileInfo>
#include <algorithm>
#include <cerrno>
#include <string>
#include <utility>

#include "kxfiles/Source/FileStatus.h"
#include "pelionloopbrowser/LBResourceProvider.h"
#include "pelionloopbrowser/Library/LoopFiles.h"
#include "platform/base/CopyFile.h"
#include "platform/base/FileRemoval.h"
#include "platform/base/Links.h"
#include "platform/base/OthersAccess.h"
#include "platform/model/files/FileNameLength.h"
#include "platform/model/values/InOneLine.h"
#include "platform/ui/Alert.h"

namespace {

const auto localized = &LBResourceProvider::localizedString;

// 128 << 20 is 134,217,728 bytes, or 128 MiB, which checkRoom() demands on top of the size of the
// loops.
constexpr qint64 roomToLeave = 128 << 20;  // on the library's disk
constexpr mode_t folderModeForAll = 0777;
constexpr mode_t fileModeForAll = 0666;
// A mask for the two modes above: 0777 becomes 0700 for a folder, and 0666 becomes 0600 for a
// file.
constexpr mode_t ofOwner = 0700;

// Thrown to end the copy of a long file.
struct Canceled {};

bool isThere(const QString& path)
{
    // exists() follows links and is false for one that leads nowhere. Such a link still occupies
    // the name, hence the second test.
    const QFileInfo item(path);
    return item.exists() || item.isSymLink();
}

bool isLoop(const QString& path) { return DfCopyFilesController::hasLoopExtension(path) || DfIsLoopAudioFile(path); }

std::filesystem::path bytesOf(const QString& path) { return QFile::encodeName(path).toStdString(); }

void makeFolder(const QString& path, bool isForAllUsers)
{
    if (isForAllUsers)
        DfCreateDirectoriesRecursively(path, folderModeForAll);
    else
        QDir().mkpath(path);
}

QString inFolder(const QString& folder, const QString& name) { return folder + '/' + name; }

// Tries the name itself and then numbers from 2: if "Kick.wav" and "Kick 2.wav" are taken, the
// result is "Kick 3.wav". The name is shortened first, so that the counter still fits.
QString freeName(const QString& path, const std::function<bool(const QString&)>& isTaken)
{
    const auto shortPath = DfCopyFilesController::getShortName(path);
    const QFileInfo name(shortPath);
    const auto base = inFolder(name.path(), name.completeBaseName());
    const auto extension = name.suffix().isEmpty() ? QString() : '.' + name.suffix();
    auto candidate = shortPath;
    for (int counter = 2; counter < 1000 && isTaken(candidate); ++counter)
        candidate = base + ' ' + QString::number(counter) + extension;
    return candidate;
}

QString listOfPaths(const QStringList& paths)
{
    auto lines = shortList(paths, 5);
    std::ranges::transform(lines, lines.begin(), qOverload<const QString&>(inOneLine));
    return lines.join('\n');
}

// ---- Questions

using Question = DfCopyFilesController::Question;

Question noRoom()
{
    return {.title = localized("Not Enough Disk Space"),
        .message = localized("There is not enough free space on your computer's hard disk to copy the Korvan Loops."),
        .isCritical = true};
}

Question notCopied(const QString& paths)
{
    return {.title = localized("Some loops could not be copied"), .message = paths};
}

// chooseTarget() acts on the button and not on its text: default replaces, alternate skips, other
// renames. The texts here and in folderIsThere() must stay in that order.
Question loopIsThere(const QString& path)
{
    return {.title = localized("Loop name already exists"),
        .message = localized("A loop with the name %@ is already in your loop library. What do you want to do?")
                       .replace("%@", fileNameInText(path)),
        .defaultButton = localized("Replace original with new loop"),
        .alternateButton = localized("Do not add this loop"),
        .otherButton = localized("Add loop using a new name")};
}

}  // namespace

Question DfCopyFilesController::noLoops(const QStringList& files)
{
    Question question {.title = localized("Only files in Korvan Loops format will be shown in the loop browser.")};
    if (!files.isEmpty())
        question.message =
            localized(
                "These files are left out. Their format is not supported, or neither their names nor their folders "
                "say what they are, such as \"Kick\" or \"Jazz\".")
            + "\n\n" + listOfPaths(files);
    return question;
}

bool DfCopyFilesController::hasLoopExtension(const QString& path)
{
    static const QStringList extensions {
        "aif", "AIF", "aiff", "AIFF", "aifc", "AIFC", "wav", "WAV", "wave", "WAVE", "caf", "caff"};
    // The comparison is exact: "Kick.WAV" is in the list, "Kick.Wav" is not. isLoop() then leaves
    // the decision to DfIsLoopAudioFile().
    return extensions.contains(QFileInfo(path).suffix());
}

Question DfCopyFilesController::folderIsThere(const QString& path)
{
    return {.title = localized("Folder was already added"),
        .message = localized("A folder with the name %@ is already used in your loop library. What do you want to do?")
                       .replace("%@", fileNameInText(path)),
        .defaultButton = localized("Replace original with new folder"),
        .alternateButton = localized("Do not add this folder"),
        .otherButton = localized("Add folder using a new name")};
}

struct DfCopyFilesController::Loop {
    QString path;  // within the folder; empty for a single file
    // As found by findLoops(). The check for room and the progress both use this value, so that
    // they add up even if the file changes later.
    qint64 size = 0;
    bool isCopied = false;
    // Whether the source may be deleted after a move. It stays false until allow() has judged the
    // copied file.
    bool mayBeMoved = false;
    std::optional<FileState> state = {};  // of the copied file; none of a link
};

// A file or folder that is to be copied.
struct DfCopyFilesController::Item {
    QString source;
    bool isFolder = false;
    bool isLink = false;
    // The folder, or the one with the single file. While the user is asked and files are copied, others could put links
    // in the place of both.
    HeldFolder folder = {};
    bool isInPlace = false;  // it is already in the library
    std::vector<Loop> loops = {};
    // The final path in the library. chooseTarget() can still change its name, and until
    // putInPlace() the copy lies elsewhere.
    QString target = {};
    bool replaces = false;
    Descriptor former {-1};  // what the user has agreed to replace
    bool isStaged = false;  // there is a copy that can be moved to its place

    QString pathOf(const Loop& loop) const { return isFolder ? inFolder(source, loop.path) : source; }
    HeldPlace placeOf(const Loop& loop) const
    {
        // For a folder, "Drums/Kick.wav" gives the held folder's subfolder "Drums" and the name
        // "Kick.wav". For a single file the parent path is empty, which stands for the held folder
        // itself.
        const std::filesystem::path inside = bytesOf(isFolder ? loop.path : QFileInfo(source).fileName());
        return {folder.folder(inside.parent_path()), inside.filename()};
    }
    qint64 size() const
    {
        qint64 size = 0;
        for (const auto& loop : loops)
            size += loop.size;
        return size;
    }
};

// Lengths are counted in UTF-8 bytes, not characters. The extension is kept and the base name
// gives way: with ".wav" it gets four bytes less than `longest`. The max() covers an extension
// that alone exceeds the limit.
QString DfCopyFilesController::getShortName(const QString& path)
{
    constexpr qsizetype roomForCounter = 4;  // such as " 999"
    constexpr auto longest = longestFileName - roomForCounter;
    const QFileInfo name(path);
    if (name.fileName().toUtf8().size() <= longest)
        return path;
    const auto extension = name.suffix().isEmpty() ? QString() : '.' + name.suffix();
    const auto room = std::max<qsizetype>(longest - extension.toUtf8().size(), 0);
    return inFolder(name.path(), shortened(name.completeBaseName(), room) + extension);
}

QString DfCopyFilesController::getNonDuplicateNameFromName(const QString& path) { return freeName(path, isThere); }

// The comma operator creates the destination before its path is resolved. If it cannot be
// resolved, m_libraryPlace is empty and copyFiles() ends with a message.
DfCopyFilesController::DfCopyFilesController(Panel panel, Request request)
    : m_panel(std::move(panel)),
      m_request(std::move(request)),
      m_libraryPlace((QDir().mkpath(m_request.destination), DfResolveAliasPath(m_request.destination))),
      m_readers(readersIn(HeldFolder(bytesOf(m_libraryPlace))))
{
}

// Defined here because Item and Loop are complete types only in this file, and destroying m_items
// needs both.
DfCopyFilesController::~DfCopyFilesController() = default;

DfCopyFilesController::Result DfCopyFilesController::copyFiles()
{
    if (m_libraryPlace.isEmpty()) {
        m_panel.ask(notCopied(m_request.destination));
        return {};
    }
    findLoops();
    if (m_panel.isCanceled())
        return {};
    // An item that is already in the library has no loops to copy but still counts, since
    // putInPlace() reports it as copied.
    if (std::ranges::none_of(m_items, [](const Item& item) { return item.isInPlace || !item.loops.empty(); })) {
        m_panel.ask(noLoops());
        return {};
    }
    if (!checkRoom())
        return {};

    const auto isOver = [this] { return m_panel.isCanceled() || m_isDiskFull; };
    for (auto& item : m_items)
        if (!isOver() && !item.loops.empty() && chooseTarget(item))
            copyItem(item);
    Result result;
    // The last point at which canceling prevents changes to the library. Once putInPlace() begins,
    // the copies are placed and the sources of a move deleted without asking the panel again.
    if (!isOver() && flushDisks()) {
        result = putInPlace();
        // This second flush covers the renaming done by putInPlace(). Without it, a power failure
        // could leave neither the source nor a copy under its final name.
        if (m_request.moves && flushDisks())
            deleteSources();
    }
    m_workFolders.clear();  // deletes everything that was not moved to its place
    tellOfFailures();
    return result;
}

// ---- What there is to copy -----------------------------------------------------------------------------------------

// Looks at each file once.
void DfCopyFilesController::findLoops()
{
    for (const auto& path : m_request.files) {
        const QFileInfo source(QDir::cleanPath(path));
        const auto place = source.canonicalFilePath();
        // canonicalFilePath() is empty for a missing file and for a link that leads nowhere. The
        // file name is empty for the root folder. All of these are passed over silently.
        if (place.isEmpty() || source.fileName().isEmpty())
            continue;
        Item item {.source = source.filePath(), .isFolder = source.isDir(), .isLink = source.isSymLink()};
        item.folder = HeldFolder(bytesOf(item.isFolder ? item.source : source.path()));
        const auto singleLoops = singleLoopsFolder(m_request.destination);
        item.target = inFolder(item.isFolder ? m_request.destination : singleLoops, source.fileName());
        // Both sides are resolved, so this also recognizes an item that was reached through a link
        // or another spelling of its path.
        item.isInPlace = DfResolveAliasPath(item.target) == place;
        // A folder that happens to have the name of the folder of single loops would otherwise be
        // offered as a replacement for all of those loops.
        if (item.isFolder && !item.isInPlace && item.target == singleLoops)
            item.target += " 2";
        if (item.isFolder)
            findLoopsInFolder(item);
        else if (!item.isInPlace && source.isFile() && isLoop(item.source))
            item.loops.push_back({{}, source.size()});
        // Items without loops are kept too: those in place are needed for the result, and the
        // others are skipped by copyFiles().
        m_items.push_back(std::move(item));
    }
}

void DfCopyFilesController::findLoopsInFolder(Item& item) const
{
    const auto isInLibrary = [this](const QString& path) { return isPathInFolder(path, m_libraryPlace); };
    if (item.isInPlace || isInLibrary(DfResolveAliasPath(item.source)))
        return;
    const QDir root(item.source);
    // Links inside the folder are not followed. If the user cancels, the list stays incomplete,
    // which does no harm because copyFiles() returns before using it.
    for (QDirIterator entry(item.source, QDir::Files | QDir::NoSymLinks, QDirIterator::Subdirectories);
         entry.hasNext() && !m_panel.isCanceled();) {
        const auto file = entry.next();
        // The source can contain the library, for example when a whole home folder is added. The
        // loops that are already in the library are then left out.
        if (isLoop(file) && !isInLibrary(entry.fileInfo().canonicalFilePath()))
            item.loops.push_back({root.relativeFilePath(file), entry.fileInfo().size()});
    }
}

bool DfCopyFilesController::checkRoom()
{
    for (const auto& item : m_items)
        for (const auto& loop : item.loops)
            m_totalSize += loop.size;
    // Loops of 300 MiB need 428 MiB of free space. A total of 0, as when everything is in place
    // already, passes even on a full disk.
    if (m_totalSize == 0 || m_totalSize + roomToLeave <= qint64(DfFreeBytesOnVolumeOfPath(m_request.destination)))
        return true;
    m_panel.ask(noRoom());
    return false;
}

// ---- Where it goes -------------------------------------------------------------------------------------------------

bool DfCopyFilesController::isTaken(const QString& path) const
{
    // Staged copies are not at their targets yet, so the disk alone does not show them. Without
    // the second test, two files called "Kick.wav" from different folders would get the same
    // target in one call.
    return isThere(path)
        || std::ranges::any_of(m_items, [&](const Item& item) { return item.isStaged && item.target == path; });
}

// Asks the user if the name is taken. Returns false if the item is not wanted.
bool DfCopyFilesController::chooseTarget(Item& item)
{
    const auto isNameTaken = [this](const QString& path) { return isTaken(path); };
    if (isTaken(item.target)) {
        // Others who share the library can exchange it while the user is asked.
        const auto place = bytesOf(item.target);
        auto former = HeldFolder(place.parent_path()).item(place.filename());
        const auto question = QFileInfo(item.target).isDir() ? folderIsThere(item.target) : loopIsThere(item.target);
        switch (m_panel.ask(question)) {
        case Alert::Default:
            item.replaces = true;
            item.former = std::move(former);
            // The later item takes over the target. Clearing the flag also makes deleteSources()
            // keep the sources of the earlier one, whose copy is about to be removed by
            // copyItem().
            for (auto& earlier : m_items)  // from the same call of copyFiles()
                if (earlier.isStaged && earlier.target == item.target)
                    earlier.isStaged = false;
            return true;
        case Alert::Alternate:
            // A skipped item counts as done, so that the progress can still reach 100 percent.
            m_copiedSize += item.size();
            // A loop that was created in this folder and is then declined is deleted. Escape,
            // below, skips the item too but leaves the file alone.
            if (isPathInFolder(item.source, createdLoopsFolder()))
                QFile::remove(item.source);
            return false;
        case Alert::Escape: return false;
        case Alert::Other: break;
        }
    } else if (item.isFolder) {
        // A folder whose name is free keeps it as it is. A single file goes on to freeName(),
        // which also shortens a name that is too long.
        return true;
    }
    item.target = freeName(item.target, isNameTaken);
    return true;
}

WorkFolder& DfCopyFilesController::workFolderBeside(const QString& path)
{
    const auto folder = QFileInfo(path).path();
    makeFolder(folder, m_request.isForAllUsers);
    // try_emplace() keeps an existing entry, so items with the same parent folder share one work
    // folder. putInPlace() depends on this to find what copyItem() has staged.
    return m_workFolders.try_emplace(folder, bytesOf(folder)).first->second;
}

// Only copies that have reached the disk may replace other items. Only then may their sources be deleted.
bool DfCopyFilesController::flushDisks()
{
    for (const auto& [folder, work] : m_workFolders) {
        if (!work.isOpen() || work.flushDisk())
            continue;
        // errno must be read before anything else is called that could change it. A used-up quota
        // is treated like a full disk.
        m_isDiskFull = errno == ENOSPC || errno == EDQUOT;
        m_failedFiles.append(folder);
        return false;
    }
    return true;
}

DfCopyFilesController::Result DfCopyFilesController::putInPlace()
{
    Result result;
    for (auto& item : m_items) {
        if (item.isInPlace)
            result.copied.append(item.target);
        if (!item.isStaged)
            continue;
        auto& work = workFolderBeside(item.target);
        const auto stagedName = bytesOf(QFileInfo(item.target).fileName());
        // Resolved before the exchange, because afterwards the same path leads to the new item.
        const auto formerPlace = DfResolveAliasPath(item.target);
        std::error_code error;
        if (!item.replaces)
            error = work.putInPlace(stagedName, Descriptor(-1));  // what was created since the user was asked stays
        else if (!(error = work.remember(stagedName, {})))
            error = work.putInPlace(stagedName, item.former);
        if (error) {
            m_failedFiles.append(item.source);
            // Keeps deleteSources() away from the originals of an item that did not reach its
            // place.
            item.isStaged = false;
        } else {
            result.copied.append(item.target);
            if (item.replaces && !formerPlace.isEmpty())  // a link can lead nowhere
                result.replaced.append(formerPlace);
            if (item.replaces)
                throwAwayReplaced(work.replaced(), item.target);  // on failure it is kept beside the new one
        }
    }
    return result;
}

// ---- Copying -------------------------------------------------------------------------------------------------------

void DfCopyFilesController::copyItem(Item& item)
{
    const auto& work = workFolderBeside(item.target);
    if (!work.isOpen()) {
        m_failedFiles.append(item.source);
        return;
    }
    const auto staged = QFile::decodeName(work.newPath(bytesOf(QFileInfo(item.target).fileName())).c_str());
    removeFromLibrary(staged);  // left by an item that this one replaces
    for (auto& loop : item.loops) {
        // Returning here leaves isStaged false, so a copy that was broken off is never put in
        // place.
        if (m_panel.isCanceled() || m_isDiskFull)
            return;
        auto copy = staged;
        if (item.isFolder) {
            makeFolders(item, staged, loop.path);
            // Shortening can make two long names in a folder equal. The second then gets a number
            // instead of colliding with the first.
            copy = getNonDuplicateNameFromName(inFolder(staged, loop.path));
        }
        loop.isCopied = copyLoop(item, loop, copy);
    }
    // If 9 of 10 loops were copied, a new folder is still added with those 9, but a replacement is
    // dropped and the former folder stays.
    const auto copied = std::ranges::count_if(item.loops, &Loop::isCopied);
    // Only a complete copy may replace another item.
    item.isStaged = item.replaces ? size_t(copied) == item.loops.size() : copied > 0;
}

// Makes the folders of a copy in which the loop is to lie.
void DfCopyFilesController::makeFolders(const Item& item, const QString& copy, const QString& loop) const
{
    const auto make = [&](const std::filesystem::path& inside) {
        const auto folder = bytesOf(copy) / inside;
        const auto original = item.folder.folder(inside);
        const auto permissions = Permissions::of(original.item("."));
        // mkdir() fails for a folder that an earlier loop has already made, so the permissions are
        // set only once, on creation.
        if (::mkdir(folder.c_str(), folderModeForAll) == 0 && permissions)
            allow(folder, *permissions, original);
    };
    make({});
    std::filesystem::path inside;
    // For "Drums/Low/Kick.wav" this makes "Drums" and then "Drums/Low". Going one level at a time
    // lets each take its permissions from its own original.
    for (const auto& name : bytesOf(loop).parent_path())
        make(inside /= name);
}

// Sets the permissions of a copy. `folder` is the original itself, or contains it. Returns false if others may have put
// the original there: whoever shares a folder with the user can move closed items of his into it.
bool DfCopyFilesController::allow(
    const std::filesystem::path& copy, const Permissions& original, const HeldFolder& folder) const
{
    const auto isForNobody = [](const Permissions& item) { return !item.ofOthers && !item.mostOfAnyMember(); };
    const auto around = Permissions::of(folder.item("."));
    // In a library for all users, closed means that the original or the folder around it grants
    // nothing to anyone else. In the user's own library it means that some who can read the
    // library could not read the original.
    const bool isClosed = m_request.isForAllUsers
        ? isForNobody(original) || (around && isForNobody(*around))
        : m_readers.asClosedAs(original) != m_readers || !canAllRead(m_readers, {folder.folder({}), "."});
    const bool mayBePutThere = isClosed && !folder.limitsIfShared().empty();
    // The user's own closed files are opened when he adds them for everybody, unless they lay in a
    // shared folder. In his own library whatever was closed remains so.
    const bool staysClosed = m_request.isForAllUsers ? mayBePutThere : isClosed;
    const auto forAll = original.isFolder ? folderModeForAll : fileModeForAll;
    // Closed copies get 0600, or 0700 for folders; open ones in a library for all get 0666 or
    // 0777. An open copy in the user's own library keeps the mode it was created with.
    if (staysClosed || m_request.isForAllUsers)
        ::chmod(copy.c_str(), staysClosed ? forAll & ofOwner : forAll);
    return !mayBePutThere;
}

bool DfCopyFilesController::copyLoop(const Item& item, Loop& loop, const QString& to)
{
    auto place = item.placeOf(loop);
    // Recorded before copying, so that deleteSources() can later compare the file with what was
    // there at this moment.
    loop.state = place.folder.fileAt(place.name);
    // For a link to a file, the contents come from the file that it leads to. The recorded state
    // and the later deletion still concern the link itself.
    if (item.isLink && !item.isFolder)
        place = placeWithoutLinks(realPathToRead(bytesOf(item.source)).value_or(""));
    const auto size = loop.size;
    const auto showPart = [&](const std::filesystem::path&, int percent) {
        // The exception passes through copyItem() to the handler below, which is how a long copy
        // ends midway. A canceled loop is not listed as a failure.
        if (m_panel.isCanceled())
            throw Canceled();
        showProgress(double(m_copiedSize) + double(size) * percent / 100);
    };
    CopiedFile copied;
    std::error_code error;
    try {
        error = ::copyItem(
            place.path(), bytesOf(to), {.isFile = true, .unlocks = true, .copied = &copied, .progress = showPart});
    } catch (const Canceled&) {
        return false;  // the partial copy is deleted with the work folder
    }
    // Added even if the copy failed, so that the loops after it start from the right position.
    m_copiedSize += size;
    showProgress(double(m_copiedSize));
    if (error) {
        m_isDiskFull |= error == std::errc::no_space_on_device || error.value() == EDQUOT;
        m_failedFiles.append(item.pathOf(loop));
        return false;
    }
    loop.mayBeMoved = allow(bytesOf(to), copied.original, place.folder);
    return true;
}

void DfCopyFilesController::showProgress(double copiedSize)
{
    // With 50 of 200 MB copied this gives 25. The panel is called only when the whole number
    // rises, not for each part of a file.
    const int percent = m_totalSize > 0 ? int(copiedSize * 100 / double(m_totalSize)) : 0;
    if (percent > std::exchange(m_percent, percent))
        m_panel.showProgress(percent);
}

// Deletes only what was copied. Keeps the contents of a folder that was reached through a link, as others may need
// them.
void DfCopyFilesController::deleteSources()
{
    for (const auto& item : m_items) {
        std::optional<FileRemoval> removal;
        std::filesystem::path folder;  // that of the last loop
        for (const auto& loop : item.loops) {
            if (!item.isStaged || !loop.isCopied || !loop.mayBeMoved || (item.isFolder && item.isLink))
                continue;
            const auto place = item.placeOf(loop);
            // Consecutive loops of one folder share a FileRemoval. `folder` starts out empty,
            // which is also the value for loops directly inside the item, so the test of `removal`
            // is needed for the first one.
            if (const auto inside = bytesOf(loop.path).parent_path(); !removal || folder != inside) {
                removal.reset();
                removal.emplace(place.folder);
                folder = inside;
            }
            if (loop.state)
                removal->remove(place.name, *loop.state);
            else
                removal->remove(place.name, [](const HeldPlace& link) {
                    // No state was recorded for a link, so the only condition is that a link is
                    // still there. A real file that has taken its place is not deleted.
                    std::error_code error;
                    return std::filesystem::is_symlink(link.path(), error);
                });
        }
    }
}

void DfCopyFilesController::tellOfFailures() const
{
    // A full disk is reported even after canceling, and instead of the list of files, which would
    // only show its consequences.
    if (m_isDiskFull)
        m_panel.ask(noRoom());
    else if (!m_failedFiles.isEmpty() && !m_panel.isCanceled())
        m_panel.ask(notCopied(listOfPaths(m_failedFiles)));
}
