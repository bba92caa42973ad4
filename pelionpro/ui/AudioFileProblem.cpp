/*
 * Turns what the file readers report about audio files into sentences for the user. One path
 * explains a refusal: the reason from XStreamGetRefusal selects the text, and for unrecognized
 * content the first bytes are compared with the name. The other path warns of files that do play,
 * but lose channels or may disappear with a disk or a temporary folder. Each of those checks
 * returns an empty string if it has nothing to say, and warnOfPlayback opens an alert for each
 * text that is not empty.
 */
#include "pelionpro/ui/AudioFileProblem.h"

#include <fcntl.h>

#include <QCoreApplication>
#include <QFileInfo>
#include <array>

#include "kxfiles/Source/CAudioFileIO.h"
#include "kxfiles/Source/CFileRef.h"
#include "kxfiles/Source/XStream/XStreamRefusal.h"
#include "pelionpro/core/PlugIns/PlaybackFiles.h"
#include "platform/base/Folders.h"
#include "platform/base/OpenFile.h"
#include "platform/model/values/InOneLine.h"
#include "platform/ui/Alert.h"

namespace {

// Only lends its name as the translation context, so that the free functions here can call tr().
struct AudioFileProblem {
    Q_DECLARE_TR_FUNCTIONS(AudioFileProblem)
};

constexpr qsizetype mostNames = 3;

// Files are read as what their names say, but many converters confuse ".mp3" and ".m4a". Returns the other end that
// the name should have, or nothing.
QString missingExtension(const QString& path)
{
    struct stat status {};
    const Descriptor file(openFile(path.toStdString(), O_RDONLY, status));
    std::array<char, 8> start {};
    // An empty file or a failed read gives no suggestion. After a short read the rest of the array
    // stays zero, so the comparisons below remain within its 8 bytes.
    if (::read(file.get(), start.data(), start.size()) <= 0)
        return {};
    const QByteArrayView begin(start);
    const auto hasOther = [name = QFileInfo(path).suffix().toLower()](
                              const QStringList& own) { return !own.contains(name); };
    // MP4 files usually begin with a box of type "ftyp". Its size takes the first four bytes, so
    // the type fills bytes 4 to 7, the end of this view.
    if (begin.endsWith("ftyp") && hasOther({"m4a", "mp4"}))
        return "m4a";
    // An MPEG audio frame starts with 11 set bits; the mask keeps the last three of them and the
    // two layer bits. For example, 0xFB & 0xE6 = 0xE2 is layer 3, while 0xF1, as in AAC streams,
    // gives 0xE0 and does not match.
    constexpr int headerBits = 0xE6, layer3 = 0xE2;
    const bool isLayer3 = begin.startsWith('\xFF') && (begin[1] & headerBits) == layer3;
    // A name ending in ".aac" is left alone, as an ID3 tag can stand before AAC data too.
    return (begin.startsWith("ID3") || isLayer3) && hasOther({"mp3", "aac"}) ? "mp3" : QString();
}

}  // namespace

QString audioFileFilter()
{
    const QStringList extensions(playbackFileExtensions.begin(), playbackFileExtensions.end());
    // The separator carries the "*." of every extension but the first, which gets its own: "wav"
    // and "mp3" become "*.wav *.mp3".
    return AudioFileProblem::tr("Audio Files (%1)").arg("*." + extensions.join(" *."));
}

QString audioFileProblem(const QString& path, AudioFilePlayer player)
{
    if (!QFileInfo(path).isReadable())
        return AudioFileProblem::tr("The file cannot be read.");
    const bool isForPlayback = player == AudioFilePlayer::Playback;
    // The Playback plug-in accepts estimated lengths and any movie. A sampler passes no flags, so
    // it can be refused for reasons that do not apply to playback.
    switch (
        XStreamGetRefusal(path.toStdString(), isForPlayback ? kXStreamAcceptsEstimates | kXStreamAcceptsAnyMovie : 0)) {
    // The file can be opened, but not played.
    case XStreamRefusal::None:
        // The information is only looked at if reading it succeeded; otherwise the general advice
        // below is given.
        if (AudioFileInfo info; GetAudioFileInfo(CFileRef(path.toUtf8()), &info) == 0 && info.numFrames == 0)
            return AudioFileProblem::tr("It has no sound.");
        return AudioFileProblem::tr(
            "Its sound is stored in a form that is not supported. Convert it to a WAVE file of 16 or 24 bits.");
    case XStreamRefusal::NoSound: return AudioFileProblem::tr("It has no sound.");
    case XStreamRefusal::Codec: return AudioFileProblem::tr("Its sound is compressed in a way that is not supported.");
    case XStreamRefusal::OtherContent:
        return AudioFileProblem::tr("It has chapters or pictures, which only the Playback plug-in passes over.");
    case XStreamRefusal::SampleRate:
        return AudioFileProblem::tr("Its sample rate is not 44.1 kHz, which M4A and MP4 files must have here.");
    case XStreamRefusal::BitRate: return AudioFileProblem::tr("It is compressed too much: its bit rate is too low.");
    case XStreamRefusal::UnknownLength:
        return AudioFileProblem::tr("It does not say exactly how long it is. Convert it to a WAVE file.");
    default:
        // A wrong name is checked before the file is called damaged: "song.mp3" with MP4 content
        // gets the advice to end its name in ".m4a".
        if (const auto extension = missingExtension(path); !extension.isEmpty())
            return AudioFileProblem::tr("It is an %1 file. Change the end of its name to \".%2\".")
                .arg(extension.toUpper(), extension);
        return AudioFileProblem::tr("It is damaged, or not a WAV, AIFF, CAF, MP3, AAC, M4A or MP4 file.");
    }
}

QString unheardChannels(const QStringList& paths)
{
    constexpr int channelsPlayed = 2;
    QStringList names;
    for (const auto& path : paths) {
        AudioFileInfo info;
        const auto flags = kAcceptsEstimatedLength | kAcceptsAnyMovie | kKeepsSampleRate;
        // Files whose information cannot be read are passed over without a warning.
        if (GetAudioFileInfo(CFileRef(path.toUtf8()), flags, &info) == 0 && info.numChannels > channelsPlayed)
            names.append('"' + fileNameInText(path) + '"');
    }
    if (names.isEmpty())
        return {};
    return AudioFileProblem::tr("Only the first two channels of %1 play. To hear all of them, mix them down to stereo.")
        .arg(names.join(", "));
}

QString neededDisks(const QStringList& paths, const std::vector<kxfiles::Volume>& disks)
{
    QStringList files, names;
    for (const auto& disk : disks) {
        const auto root = QString::fromStdString(disk.root);
        for (const auto& path : paths) {
            // The slash after the root keeps "/media/usb" from matching "/media/usb2/a.wav". The
            // root file system is skipped, as every absolute path would lie on it.
            if (root == "/" || !path.startsWith(root + '/'))
                continue;
            files.append('"' + fileNameInText(path) + '"');
            names.append('"' + nameInText(QString::fromStdString(disk.name)) + '"');
        }
    }
    if (files.isEmpty())
        return {};
    // Several files on one disk have added its name several times.
    names.removeDuplicates();
    return AudioFileProblem::tr("Corvina plays %1 from the disk %2. Before you unplug it, save the concert as a "
                                "project and open it again, or copy the music to this computer and use the copy.")
        .arg(shortList(files, mostNames).join(", "), names.join(", "));
}

QString filesInTemporaryFolders(QStringList paths)
{
    // Desktops show the files of phones and servers in the folder of the login, until its end.
    paths.removeIf([](const QString& path) {
        // Keeps a path if either condition holds: it is in a folder that is emptied later, or
        // below /run/user/.
        return !isEmptiedLater(path.toStdString()) && !path.startsWith(QStringLiteral("/run/user/"));
    });
    if (paths.isEmpty())
        return {};
    for (auto& path : paths)
        path = '"' + fileNameInText(path) + '"';
    return AudioFileProblem::tr("Corvina plays %1 from a folder that is emptied later. Save the concert as a project, "
                                "or copy the music to a folder of your own and use the copy.")
        .arg(shortList(paths, mostNames).join(", "));
}

// The checks are independent, so one call can open up to three alerts, for instance two for a file
// of six channels on a USB stick.
void warnOfPlayback(const QStringList& paths, QWidget* window)
{
    if (const auto text = filesInTemporaryFolders(paths); !text.isEmpty())
        Alert(Alert::Warning, AudioFileProblem::tr("The music is in a temporary folder."), text)
            .openFor(window, [](auto) {});
    if (const auto text = unheardChannels(paths); !text.isEmpty())
        Alert(Alert::Warning, AudioFileProblem::tr("Some channels do not play."), text).openFor(window, [](auto) {});
    if (const auto text = neededDisks(paths); !text.isEmpty()) {
        Alert alert(Alert::Warning, AudioFileProblem::tr("The music is on a disk that can be unplugged."), text);
        // Only this alert gets a key for not being shown again; the other two appear each time.
        alert.setDontWarnDefaultsKey("dontWarnAgain_musicOnDisk", Alert::Default);
        alert.openFor(window, [](auto) {});
    }
}
