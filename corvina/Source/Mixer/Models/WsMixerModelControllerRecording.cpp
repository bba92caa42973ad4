// Records the output.
#include <QCoreApplication>
#include <QDateTime>
#include <QDir>
#include <QTemporaryFile>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mixer/Models/DeviceRoutes.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Mixer/Models/WsMixerModelController.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Models/DocumentError.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "pelionpro/core/Engine/PnRecord.h"
#include "platform/base/DiskRoom.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/Log.h"
#include "platform/model/files/DiskWork.h"
#include "platform/model/files/FileNameLength.h"
#include "platform/model/files/FileWrapper.h"

namespace {

// Gives the free functions below the translation context of the class, so their texts are looked
// up together with those of its methods.
QString tr(const char* text) { return QCoreApplication::translate("WsMixerModelController", text); }

// The error text if a recording cannot start.
DocumentError describeStart(PnRecordError error, const QString& folder)
{
    switch (error) {
    case PnRecordError::None: return {};
    case PnRecordError::NoOutput:
        return {tr("The output to be recorded does not exist."),
            tr("Choose another one in the audio preferences.")};
    case PnRecordError::NoFolder:
        return {tr("Recordings cannot be written to the folder \"%1\".").arg(folder),
            tr("Choose another folder in the audio preferences.")};
    case PnRecordError::DiskFull:
        return {tr("There is no room for a recording in the folder \"%1\".").arg(folder),
            tr("Make room on that disk, or choose another folder in the audio preferences.")};
    case PnRecordError::TooSlow:
    case PnRecordError::TooLong:
    case PnRecordError::Deleted:
    case PnRecordError::NotWritten:
        return {tr("A recording cannot be written to the folder \"%1\".").arg(folder),
            tr("Choose another folder in the audio preferences.")};
    case PnRecordError::NoEngine: return {tr("There is no audio device to record."), {}};
    }
    return {};
}

// The error text if a recording has ended by itself, or could not be completed.
DocumentError describeEnd(PnRecordError error, const QString& folder)
{
    // Left out for TooLong and Deleted, whose texts say something else. Those two and DiskFull get
    // here only from stopRecordingOutErrorFromMapping(), as recordingHasEnded() deals with them
    // before it asks for a text.
    const QString rest = tr("What was recorded until then is in the folder \"%1\".").arg(folder);
    switch (error) {
    case PnRecordError::None: return {};
    case PnRecordError::DiskFull: return {tr("The recording has ended, because the disk is full."), rest};
    case PnRecordError::TooSlow: return {tr("The recording has ended, because the disk is too slow."), rest};
    case PnRecordError::TooLong:
        return {tr("The recording has become as long as a file can be."), tr("Begin another one.")};
    case PnRecordError::Deleted:
        return {tr("The file of the recording has been deleted."), tr("What was recorded until then is lost.")};
    default: return {tr("The recording has ended, because its file cannot be written any more."), rest};
    }
}

// Whether the recording can go on in another folder. The kernel makes some disks read-only when they come loose, which
// is NoFolder.
bool isOfDisk(PnRecordError reason)
{
    // The other reasons, such as NoOutput or TooLong, do not depend on the folder, so another one
    // would not help.
    return reason == PnRecordError::DiskFull || reason == PnRecordError::NotWritten || reason == PnRecordError::TooSlow
        || reason == PnRecordError::NoFolder;
}

// The key under which m_delayed holds the next attempt, so that stopping can cancel it.
constexpr const char* nextAttempt = "continueRecording";
// 32 << 20 is 33,554,432 bytes, or 32 MiB.
constexpr uintmax_t leastRoom = 32 << 20;  // for a minute or two

QString defaultFolder() { return QDir::homePath() + "/Music/Corvina"; }

// The default folder is created when needed; a folder that the user has chosen must exist.
HeldFolder folderAt(const QString& path)
{
    // The paths are compared as text. mkpath() also creates missing parents and does nothing if
    // the folder exists. Its result is not needed, as openFolder() asks the returned HeldFolder
    // whether it is open.
    if (path == defaultFolder())
        QDir().mkpath(path);
    return HeldFolder(path.toStdString());
}

// "Concert 2024-05-31 20.15.00.aif", with a number if the file exists.
QString newFile(const QString& folder, const QString& concert)
{
    // Limits the concert's part alone. The time, a number and the extension are added after
    // shortening, so a long concert name cannot cut them off.
    constexpr qsizetype longestName = 120;
    const QString name = shortened(FileWrapper::fileName(concert), longestName) + ' '
        + QDateTime::currentDateTime().toString("yyyy-MM-dd hh.mm.ss");
    // exists() follows links and is false for a link whose target is missing, so isSymLink() is
    // needed to count such a name as taken.
    const auto isTaken = [](const QFileInfo& file) { return file.exists() || file.isSymLink(); };
    QString path = folder + '/' + name + ".aif";
    // Numbers begin at 2: if "A.aif" and "A 2.aif" exist, the result is "A 3.aif".
    for (int number = 2; isTaken(QFileInfo(path)); ++number)
        path = folder + '/' + name + ' ' + QString::number(number) + ".aif";
    return path;
}

// Whether channel strips lead to outputs of the device, but none to this pair.
bool playsOnlyBeside(int pair, const WsMixerModel& mixer)
{
    // Stays false if no channel leads to an output, so a concert without such channels gives no
    // warning. With pair 0, channels on outputs 1 and 2 give true; one more on output 0 gives
    // false.
    bool plays = false;
    for (const auto& channel : mixer.channels()) {
        const auto output = channel->getOutputIndex();
        if (!output || output->isBus || output->index < 0)
            continue;
        if (output->index == pair)
            return false;
        plays = true;
    }
    return plays;
}

// Returns false in each case, so that callers can fill the error and return in one statement.
// `error` may be null, and the reason is then dropped.
bool fail(DocumentError* error, const DocumentError& reason)
{
    if (error)
        *error = reason;
    return false;
}

} // namespace

// The callback given to PnRecordStart() uses this object, so a running recording has to end first.
// While this one waits for room it has no file open, and PnRecordStop() could end the recording of
// another concert.
WsMixerModelController::~WsMixerModelController()
{
    if (m_isRecording && !m_waitsForRoom)
        PnRecordStop();
}

// Called when the recording as a whole begins or ends, not when it moves to another folder or
// waits for room. `mapping` is null if no screen control has caused the change.
void WsMixerModelController::setRecording(bool isRecording, const std::shared_ptr<WsParameterMapping>& mapping)
{
    willChange("recording");
    m_isRecording = isRecording;
    didChange("recording");
    if (m_document && m_document->corvinaEngine())
        m_document->corvinaEngine()->corvinaConfiguration().setIsRecordingFromMapping(isRecording, mapping);
}

bool WsMixerModelController::startRecordingOutErrorFromMapping(
    DocumentError* error, const std::shared_ptr<WsParameterMapping>& mapping)
{
    // Leaves `error` untouched, unlike the failures below.
    if (!satisfied(!isRecording(), "!self.isRecording") || !m_document)
        return false;
    // This controller is not recording, so a running recorder belongs to another concert. One that
    // waits for room does not count: this recording can begin, and the other goes on waiting while
    // it runs.
    if (PnRecordIsOn())
        return fail(error, {tr("Another concert is being recorded."), tr("End that recording first.")});
    const auto result = beginFile();
    if (result != PnRecordError::None) {
        m_recordingsFolder = {};
        return fail(error, describeStart(result, WsPreferences::audioRecordingsFolder()));
    }
    // Comes after the file has begun, so a failed start is not announced, and before the warning,
    // which needs isRecording().
    setRecording(true, mapping);
    warnOfSilentRecording();
    return true;
}

void WsMixerModelController::warnOfSilentRecording() const
{
    // The document needs a mixer model here even if nothing is recorded.
    const auto& mixer = *m_document->mixerModel();
    const int pair = deviceRoutes::chosenOutput("recordingOutputIndex");
    if (isRecording() && playsOnlyBeside(pair, mixer))
        showProblem({tr("The recording stays silent, as nothing plays on %1.")
                         .arg(mixer.nameForOutputWithIndexAbbreviate(pair, false)),
            tr("End it, and choose another Recorded Output in the audio preferences.")});
}

// Tries the chosen folder, then the default one if the reason lies with the disk. If the chosen
// disk is full, for example, beginFileInFolder() returns DiskFull, openFolderAtHome() switches
// folders, and a second beginFileInFolder() decides the result. NoOutput or NoEngine are returned
// at once.
PnRecordError WsMixerModelController::beginFile()
{
    const auto chosen = WsPreferences::audioRecordingsFolder();
    const bool isThere = openFolder(chosen);
    // Asks about the folder that is held open, not about its path, which another folder can have
    // taken. An exchanged folder counts as NoFolder, so no recording begins there.
    const bool isExchanged = isThere && !WsPreferences::isChosenForRecordings(m_recordingsFolder);
    const auto result = isThere && !isExchanged ? beginFileInFolder() : PnRecordError::NoFolder;
    // If the default folder is no help, the first reason is returned. continueWhenThereIsRoom()
    // relies on this to go on waiting after DiskFull or NoFolder.
    if (!isOfDisk(result) || !openFolderAtHome())
        return result;
    if (const auto atHome = beginFileInFolder(); atHome != PnRecordError::None)
        return atHome;
    const DocumentError problem {tr("The recording goes to the folder \"%1\".").arg(m_recordingsPath),
        (isExchanged ? tr("Another folder has taken the place of \"%1\", and more people can use what is in it. To "
                          "record there, choose it again in the audio preferences.")
                     : tr("The folder \"%1\" is not there, is full, or cannot be written. You can choose another one "
                          "in the audio preferences."))
            .arg(chosen)};
    // Not now, as the recording would wait for the user's answer.
    m_delayed.perform("otherFolder", 0, [this, problem] { showProblem(problem); });
    // Counts as success, so the caller's error stays empty and the user learns of the other folder
    // from showProblem().
    return PnRecordError::None;
}

bool WsMixerModelController::openFolder(const QString& path)
{
    // Set even if opening fails: openFolderAtHome() compares with it, and messages name it.
    m_recordingsPath = path;
    // A disk that hangs may still answer what only reads.
    const auto takesFiles = [&] {
        // The result of open() is ignored, as what counts is whether the attempt ends in time. A
        // default folder that does not exist yet can therefore pass, and folderAt() creates it.
        // The temporary file is removed when its object is destroyed. The path is captured by
        // value, so the work does not depend on this call's variables.
        return DiskWork([path] { QTemporaryFile(path + "/.corvina").open(); }).hasEnded(diskStart);
    };
    // The file is tried only if the disk answers, and folderAt() runs after both, because it could
    // hang on the same disk.
    const bool answers = doesDiskAnswer(path.toStdString(), diskStart) && takesFiles();
    m_recordingsFolder = answers ? folderAt(path) : HeldFolder();
    return m_recordingsFolder.isOpen();
}

// In place of the one that was opened last.
bool WsMixerModelController::openFolderAtHome()
{
    // The comparison must come first, as openFolder() overwrites the path. It also keeps a failed
    // default folder from being tried again. If only the room is missing, the default folder is
    // already open and named in m_recordingsPath, which callers have to undo.
    return m_recordingsPath != defaultFolder() && openFolder(defaultFolder())
        && leavesRoomToSave(m_recordingsFolder.path(), leastRoom);
}

PnRecordError WsMixerModelController::beginFileInFolder()
{
    const auto folder = QString::fromStdString(m_recordingsFolder.path());
    const auto concert = QFileInfo(m_document->displayName()).completeBaseName();
    // Captures copies of both names, so it needs neither the document nor this object when it is
    // called later. Each call builds a name from the time at that moment.
    const auto newPath = [folder, concert] { return newFile(folder, concert).toStdString(); };
    return PnRecordStart(
        newPath(), deviceRoutes::chosenOutput("recordingOutputIndex"),
        [this](PnRecordError reason) { recordingHasEnded(reason); }, newPath);
}

// A disk that is full, has come loose or does not answer ends no recording.
bool WsMixerModelController::continuesOnOtherDisk()
{
    // openFolderAtHome() overwrites the path. The old one is needed for the message, and is put
    // back on failure so that recordingHasEnded() names the folder that has the recording.
    const QString lost = m_recordingsPath;
    if (!openFolderAtHome() || beginFileInFolder() != PnRecordError::None) {
        m_recordingsPath = lost;
        m_recordingsFolder = {};
        return false;
    }
    showProblem({tr("The recording goes on in the folder \"%1\".").arg(m_recordingsPath),
        tr("The folder \"%1\" cannot be written any more. It has what was recorded until then.").arg(lost)});
    return true;
}

void WsMixerModelController::recordingHasEnded(PnRecordError reason)
{
    // Another disk comes first, for all reasons of the disk. If that fails, DiskFull waits, while
    // TooSlow, NotWritten and NoFolder end the recording below.
    if (isOfDisk(reason) && continuesOnOtherDisk())
        return;
    if (reason == PnRecordError::DiskFull) {
        // Scheduled before the message, which may wait for the user. "recording" stays true
        // meanwhile.
        continueWhenThereIsRoom();
        showProblem({tr("The recording waits, because the disk is full."),
            tr("It goes on in a new file when there is room again, or you have chosen another folder in the audio "
               "preferences. What was recorded until then is in the folder \"%1\".")
                .arg(m_recordingsPath)});
        return;
    }
    // Has to come before the new start, which refuses while isRecording() is true. Observers
    // therefore see the recording go off and on again.
    setRecording(false, nullptr);
    m_recordingsFolder = {};  // its disk can be removed, unless it goes on there
    // The engine was restarted, for example because a sound server has returned with another sample rate, or the file
    // is full and the next one could not be created in time, or it has been deleted. Continue with a new file.
    const bool isDeleted = reason == PnRecordError::Deleted;
    const bool continues = reason == PnRecordError::TooLong || reason == PnRecordError::None || isDeleted;
    DocumentError error = continues ? DocumentError() : describeEnd(reason, m_recordingsPath);
    // Reads the preferences again, and replaces the empty error if the start fails. After success
    // it stays empty, so a full file is followed by the next one without a message.
    const bool hasNewFile = continues && startRecordingOutErrorFromMapping(&error, nullptr);
    if (hasNewFile && isDeleted)
        error = {tr("The file of the recording has been deleted."), tr("The recording goes on in a new one.")};
    if (error)
        showProblem(error);
}

// Each attempt that fails for lack of room or folder schedules the next one, until a file begins,
// another reason ends the recording, or the user stops it.
void WsMixerModelController::continueWhenThereIsRoom()
{
    constexpr double interval = 1;  // in seconds
    m_waitsForRoom = true;
    m_recordingsFolder = {};  // the user may want to remove its disk, and choose another folder
    m_delayed.perform(nextAttempt, interval, [this] {
        // Read at each attempt, so a newly chosen folder is used within about a second.
        const std::filesystem::path folder = WsPreferences::audioRecordingsFolder().toStdString();
        // Another concert may have begun recording meanwhile. The disk must answer before its room
        // is asked for, as that could hang.
        const bool mustWait = PnRecordIsOn() || !doesDiskAnswer(folder) || !leavesRoomToSave(folder, leastRoom);
        const auto result = mustWait ? PnRecordError::DiskFull : beginFile();
        if (result == PnRecordError::DiskFull || result == PnRecordError::NoFolder)  // its disk has been removed
            return continueWhenThereIsRoom();
        m_waitsForRoom = false;
        // Nothing to announce, as "recording" has stayed true during the wait.
        if (result == PnRecordError::None)
            return;
        setRecording(false, nullptr);
        m_recordingsFolder = {};
        showProblem(describeStart(result, WsPreferences::audioRecordingsFolder()));
    });
}

bool WsMixerModelController::stopRecordingOutErrorFromMapping(
    DocumentError* error, const std::shared_ptr<WsParameterMapping>& mapping)
{
    if (!satisfied(isRecording(), "self.isRecording"))
        return false;
    setRecording(false, mapping);
    // Otherwise the next attempt would begin a new file after the user has stopped.
    m_delayed.cancel(nextAttempt);
    // While this one waits, another concert may be recorded.
    const auto result = std::exchange(m_waitsForRoom, false) ? PnRecordError::None : PnRecordStop();
    m_recordingsFolder = {};
    // False means that the file is incomplete, not that the recording goes on. A recording that
    // was waiting ends without an error, as it had no file open.
    return result == PnRecordError::None || fail(error, describeEnd(result, m_recordingsPath));
}
