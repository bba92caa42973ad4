// Where the concert lies on the disk, also after it was moved there, and what a save would replace.
#include <sys/stat.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <algorithm>
#include <optional>
#include <utility>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Scripts/KorvanScript.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "pelionpro/core/Files/PnProjectFiles.h"
#include "platform/base/HeldFolder.h"
#include "platform/model/files/DiskWork.h"
#include "platform/ui/Alert.h"

namespace {

// The volume that contains the concert's folder; empty if the folder does not exist.
std::optional<quint64> diskOf(const QString& path)
{
    struct stat folder {};
    const auto parent = QFile::encodeName(QFileInfo(path).absolutePath());
    return ::stat(parent.constData(), &folder) == 0 ? std::optional(quint64(folder.st_dev)) : std::nullopt;
}

}  // namespace

void WsDocument::moveTo(const QString& path)
{
    korvanScript::concertDidMove(filePath(), path);
    setFilePath(path);
    m_place = QFileInfo(path).canonicalFilePath();
}

void WsDocument::rememberPlace()
{
    const bool isKnown = doesDiskAnswer(filePath());
    m_disk = isKnown ? diskOf(filePath()) : std::nullopt;
    m_identity = isKnown ? ConcertIdentity::of(filePath()) : std::nullopt;
    const auto place = isKnown ? QFileInfo(filePath()).canonicalFilePath() : QString();
    m_place = place.isEmpty() ? filePath() : place;
}

bool WsDocument::isAt(const QString& path) const
{
    if (filePath().isEmpty())
        return false;
    if (!foldersThatHang({filePath(), path}).isEmpty())
        return path == filePath();
    const auto canonical = QFileInfo(path).canonicalFilePath();
    return !canonical.isEmpty()
        && (QFileInfo(filePath()).canonicalFilePath() == canonical
            || (m_identity && ConcertIdentity::of(path) == m_identity && diskOf(path) == m_disk));
}

void WsDocument::followMove(const QString& path)
{
    if (filePath().isEmpty() || !doesDiskAnswer(filePath()) || QFileInfo::exists(filePath()))
        return;
    const auto concerts = QFileInfo(path).dir().entryInfoList({"*.concert"}, QDir::Dirs);
    const auto found = std::ranges::find_if(concerts, [this](const auto& item) { return isAt(item.filePath()); });
    // On another disk the concert's folder has another number.
    const bool isCopiedThere = m_identity && m_identity->isSameVersionAs(ConcertIdentity::of(path));
    const auto place = found != concerts.end() ? found->filePath()
        : isCopiedThere                        ? path
        : isAt(m_place)                        ? m_place  // only a link to it has gone
                                               : QString();
    if (place.isEmpty())
        return;
    PnDocumentDidMove(m_pelionDocument, place.toStdString());
    concertsDidMove();
}

// If a disk is not mounted, its mount point may be an empty folder. Saving there would succeed, but lose the user's own
// files in the concert.
bool WsDocument::isDiskMissing() const { return !QFileInfo::exists(filePath()) && diskOf(filePath()) != m_disk; }

// ---- What somebody else has saved ----

// A save only replaces the version that was opened or last saved, and only where that was. All else is a conflict,
// except a place that the user has just chosen. Without m_place, he has agreed to it.
WsDocument::Conflict WsDocument::conflictAt(const QString& path, const HeldFolder& original) const
{
    const bool isInPlace = path == filePath();
    if (m_place.isEmpty())
        return Conflict::None;
    if (isInPlace && !original.isOpen())
        return Conflict::Gone;
    const auto place = isInPlace ? QString::fromStdString(original.place()) : QFileInfo(path).canonicalFilePath();
    const auto former = doesDiskAnswer(m_place) ? QFileInfo(m_place).canonicalFilePath() : QString();
    if (place.isEmpty() || (!isInPlace && place != former) || m_version.isIn(place.toStdString()))
        return Conflict::None;
    return former.isEmpty() || place == former ? Conflict::Changed : Conflict::LeadsElsewhere;
}

// Asks the user what to do. Returns whether the concert has been saved.
bool WsDocument::settle(Conflict conflict)
{
    auto* window = m_mainWindowController ? m_mainWindowController->window() : nullptr;
    const auto ask = [&](const QString& message, const QString& explanation, const QStringList& buttons) {
        Alert question(Alert::Warning, message.arg(displayName()), explanation);
        question.setButtons(buttons.value(0), buttons.value(1), buttons.value(2));
        return buttons.value(Alert::Default - question.runModalAbove(window));  // they are numbered backwards
    };
    const auto cancel = tr("Cancel"), save = tr("Save"), saveThere = tr("Save There"), saveAsOther = tr("Save As…"),
               replace = tr("Replace");
    QString answer;
    switch (conflict) {
    case Conflict::None: break;
    case Conflict::Gone:
        answer = ask(tr("\"%1\" is no longer where you opened or saved it."),
            tr("If you have moved it, cancel, and save over it in its new place. The files that you put into it are "
               "there."),
            {cancel, save});
        break;
    case Conflict::Changed:
        answer = ask(tr("\"%1\" has changed since you opened or saved it."),
            tr("Somebody else may have saved it. To keep both versions, save yours under another name. If you replace "
               "the other one, its changes are lost."),
            {saveAsOther, cancel, replace});
        break;
    case Conflict::LeadsElsewhere:
        answer = ask(tr("Another concert is now in the place of \"%1\"."),
            tr("A link was changed, and leads to another folder. Yours still lies in \"%1\". Do you want to save it "
               "there?")
                .arg(QFileInfo(m_place).absolutePath()),
            {saveThere, cancel, saveAsOther});
        if (answer != cancel) {
            PnDocumentDidMove(m_pelionDocument, m_place.toStdString());
            concertsDidMove();
        }
        break;
    }
    if (answer == saveAsOther)
        return saveAs(makeUniquePath(filePath()));
    if (answer == cancel || answer == saveThere)
        return answer == saveThere && saveInPlace(Pace::MayEndLater);
    const auto place = std::exchange(m_place, {});
    const bool isSaved = saveInPlace(Pace::MayEndLater);
    if (m_place.isEmpty())
        m_place = place;
    return isSaved;
}
