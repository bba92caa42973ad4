// Where the concert lies on the disk, also after it was moved there, and what a save would replace.
#include <QDir>
#include <QFileInfo>
#include <algorithm>
#include <filesystem>
#include <utility>

#include "corvina/Source/Controllers/Document/SaveTarget.h"
#include "corvina/Source/Controllers/Document/UnreportedChanges.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Scripts/KorvanScript.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "pelionpro/core/Files/PnProjectFiles.h"
#include "platform/base/FilesBelow.h"
#include "platform/model/files/DiskWork.h"
#include "platform/model/values/InOneLine.h"
#include "platform/ui/Alert.h"
#include "platform/ui/TextField.h"

namespace fs = std::filesystem;

namespace {

// The folders in a folder, and links, which may lead to one. Looks at no more than half of `room` items, and subtracts
// these.
QStringList foldersIn(const QString& folder, size_t& room)
{
    QStringList folders;
    // Halving keeps one crowded folder from using up the budget: from 100,000 the first folder may
    // take 50,000, the next 25,000 of what is left. Rounding up still grants one item when `room`
    // is 1, and the subtraction below cannot pass zero.
    const auto items = itemsIn(folder.toStdString(), (room + 1) / 2);
    room -= items.size();
    std::error_code unknown;
    // Links are accepted before is_directory is asked, because that call would follow the link. An
    // item that cannot be examined counts as no folder, and nothing is thrown.
    for (const auto& item : items)
        if (item.is_symlink(unknown) || item.is_directory(unknown))  // neither asks the item's disk
            folders.append(QString::fromStdString(item.path()));
    return folders;
}

// The concerts in the same folder and in those beside it, which can be on disks that do not answer: the folder may have
// got another name, or one above it.
QStringList concertsAround(const QString& path)
{
    constexpr qsizetype mostFolders = 1000, mostConcerts = 1000;
    size_t room = 100'000;
    const auto folder = QFileInfo(path).path();
    auto renamed = folder;
    // Climbs to the lowest folder whose parent still exists. If "/a/b/c" is wanted and "/a/b" is
    // gone but "/a" exists, `renamed` ends as "/a/b". The folders in "/a" are then each tried with
    // "/c" appended.
    while (!QFileInfo::exists(QFileInfo(renamed).path()))
        renamed = QFileInfo(renamed).path();
    QStringList folders {folder};
    for (const auto& place : foldersIn(QFileInfo(renamed).path(), room).mid(0, mostFolders))
        folders += place + folder.sliced(renamed.size());
    // All candidates are tested before any is listed, so that the loop below does not block on a
    // disk that hangs.
    const auto hanging = foldersThatHang(folders);
    QStringList concerts;
    for (const auto& place : std::as_const(folders)) {
        if (hanging.contains(place) || concerts.size() >= mostConcerts)
            continue;
        auto found = foldersIn(place, room);
        found.removeIf([](const QString& item) {
            return !item.endsWith(".concert", Qt::CaseInsensitive) || QFileInfo(item).fileName().startsWith('.');
        });
        // Sorted before it is cut, so that the choice does not depend on the order on the disk.
        // The total is tested only before a folder is read, so 999 concerts can still grow to
        // 1999.
        found.sort();
        concerts += found.mid(0, mostConcerts);
    }
    return concerts;
}

QString messageOf(SaveTarget::Conflict conflict)
{
    using Conflict = SaveTarget::Conflict;
    // Gives the texts the translation context of WsDocument, though this function is outside the
    // class. The callers fill in "%1".
    const auto tr = [](const char* text) { return WsDocument::tr(text); };
    switch (conflict) {
    case Conflict::None: break;
    case Conflict::Gone: return tr("\"%1\" is no longer where you opened or saved it.");
    case Conflict::Changed: return tr("\"%1\" has changed since you opened or saved it.");
    case Conflict::LeadsElsewhere:
    case Conflict::Displaced: return tr("Another concert is now in the place of \"%1\".");
    }
    return {};
}

}  // namespace

// The scripts are told first, while filePath() still gives the old path.
void WsDocument::moveTo(const QString& path)
{
    korvanScript::concertDidMove(filePath(), path);
    setFilePath(path);
}

// Tells whether `path` leads to this concert, even under another name: by the resolved path, or
// else by the recorded identity together with the disk.
bool WsDocument::isAt(const QString& path) const
{
    if (filePath().isEmpty())
        return false;
    // Resolving a path would block on a disk that hangs, so only the text is compared then.
    if (!foldersThatHang({filePath(), path}).isEmpty())
        return path == filePath();
    const auto canonical = QFileInfo(path).canonicalFilePath();
    // A path that does not exist resolves to an empty string. Without this test, two missing files
    // would count as the same. The disk is compared as well because folder numbers are unique only
    // within one disk.
    return !canonical.isEmpty()
        && (QFileInfo(filePath()).canonicalFilePath() == canonical
            || (m_place.identity && ConcertIdentity::of(path) == m_place.identity
                && ConcertPlace::diskOf(path) == m_place.disk));
}

void WsDocument::followMove(const QString& path)
{
    // The test for hanging disks must come before exists(), which would wait for them. As long as
    // something lies at the old path, the concert is not taken as moved.
    if (filePath().isEmpty() || !foldersThatHang({filePath(), path}).isEmpty() || QFileInfo::exists(filePath()))
        return;
    const auto concerts = concertsAround(path);
    // The old path no longer resolves here, so isAt() can match only by identity and disk.
    const auto found = std::ranges::find_if(concerts, [this](const auto& concert) { return isAt(concert); });
    // On another disk the concert's folder has another number.
    const bool isCopiedThere = m_place.identity && m_place.identity->isSameVersionAs(ConcertIdentity::of(path));
    // The concert itself, found nearby, goes before a copy of the same version at `path`. The
    // recorded real place comes last. If none of them fits, the document keeps its path.
    const auto place = found != concerts.end() ? *found
        : isCopiedThere                        ? path
        : isAt(m_place.path)                   ? m_place.path  // only a link to it has gone
                                               : QString();
    if (place.isEmpty())
        return;
    // The framework gets the new path first: concertsDidMove() finds the moved documents by
    // comparing the framework's path with filePath().
    PnDocumentDidMove(m_pelionDocument, place.toStdString());
    concertsDidMove();
}

bool WsDocument::wasWrittenByOthers() const
{
    if (!m_place.identity || !doesDiskAnswer(filePath().toStdString()))
        return false;
    // A concert that is gone gives no identity and so does not count as written by others.
    const auto present = ConcertIdentity::of(filePath());
    return present && present != m_place.identity;
}

bool WsDocument::offerOtherVersion()
{
    using Conflict = SaveTarget::Conflict;
    // No target is looked for while a save still waits for its disk, or before the concert has a
    // path.
    const auto target = m_isWaitingForDisk || filePath().isEmpty() ? nullptr : findTarget(filePath(), Pace::AtOnce);
    const auto conflict = target ? target->conflict() : Conflict::None;
    // With Conflict::Gone there is nothing in the place that could be opened.
    if (conflict == Conflict::None || conflict == Conflict::Gone)
        return false;
    // Text that is still being edited must be committed before isDirty() is asked. The search for
    // unreported changes is needed only if the document still looks unchanged.
    commitEditing();
    if (!isDirty())
        lookForUnreportedChanges(*this, diskTimeout);
    const auto advice = tr("Do you want to open what is there now?");
    Alert question(Alert::Warning, messageOf(conflict).arg(nameInText(displayName())),
        isDirty() ? advice + ' ' + tr("Your current changes will be lost.") : advice);
    // With unsaved changes the buttons trade places, so that the default one is Cancel and no
    // changes are lost by a hasty key. The result only says what the user chose; opening is left
    // to the caller.
    const auto open = isDirty() ? Alert::Alternate : Alert::Default;
    question.setButtons(isDirty() ? tr("Cancel") : tr("Open"), isDirty() ? tr("Open") : tr("Cancel"));
    return question.runModalAbove(m_mainWindowController ? m_mainWindowController->window() : nullptr) == open;
}

// Asks the user what to do. Returns whether the concert has been saved.
bool WsDocument::settle(const std::shared_ptr<SaveTarget>& target)
{
    using Conflict = SaveTarget::Conflict;
    auto* window = m_mainWindowController ? m_mainWindowController->window() : nullptr;
    // Returns the text of the chosen button, so that the cases below compare words instead of
    // positions. A missing third button becomes an empty string.
    const auto ask = [&](const QString& explanation, const QStringList& buttons) {
        Alert question(Alert::Warning, messageOf(target->conflict()).arg(nameInText(displayName())), explanation);
        question.setButtons(buttons.value(0), buttons.value(1), buttons.value(2));
        return buttons.value(Alert::Default - question.runModalAbove(window));  // they are numbered backwards
    };
    const auto cancel = tr("Cancel"), save = tr("Save"), saveThere = tr("Save There"), saveAsOther = tr("Save As…"),
               replace = tr("Replace");
    // Stays empty without a conflict, which then leads to the plain save at the end.
    QString answer;
    switch (target->conflict()) {
    case Conflict::None: break;
    case Conflict::Gone:
        answer = ask(
            tr("If you have moved it, cancel, and save over it in its new place. The files that you put into it are "
               "there."),
            {cancel, save});
        break;
    case Conflict::Changed:
        answer = ask(
            tr("Somebody else may have saved it. To keep both versions, save yours under another name. If you replace "
               "the other one, it goes to the trash. If there is none, it gets another name."),
            {saveAsOther, cancel, replace});
        break;
    case Conflict::LeadsElsewhere:
        answer = ask(
            tr("A link was changed, and leads to another folder. Yours still lies in \"%1\". Do you want to save it "
               "there?")
                .arg(QFileInfo(m_place.path).absolutePath()),
            {saveThere, cancel, saveAsOther});
        // Both other answers go on from the real place of the concert. The path must be corrected
        // before saveInPlace() or makeUniquePath() uses it, or they would follow the changed link.
        if (answer != cancel) {
            PnDocumentDidMove(m_pelionDocument, m_place.path.toStdString());
            concertsDidMove();
        }
        break;
    case Conflict::Displaced:
        answer = ask(tr("A link leads there, and yours was moved. Save it under another name."), {saveAsOther, cancel});
        break;
    }
    if (answer == saveAsOther)
        return saveAs(makeUniquePath(filePath()));
    // Saving there does without `target`, which was handed in before the path was corrected.
    if (answer == cancel || answer == saveThere)
        return answer == saveThere && saveInPlace(Pace::MayEndLater);
    // Reached for Save, for Replace and without a conflict. The agreement must be given before the
    // same target is passed on to the save.
    target->agree();
    return saveInPlace(Pace::MayEndLater, target);
}
