#include "pelionpro/ui/AudioFileProblem.h"

#include <QCoreApplication>
#include <QFileInfo>

#include "kxfiles/Source/AudioFileInfo.h"
#include "kxfiles/Source/CFileRef.h"
#include "kxfiles/Source/XStream/XStreamRefusal.h"

namespace {

struct AudioFileProblem {
    Q_DECLARE_TR_FUNCTIONS(AudioFileProblem)
};

}  // namespace

QString audioFileProblem(const QString& path, AudioFilePlayer player)
{
    if (!QFileInfo(path).isReadable())
        return AudioFileProblem::tr("The file cannot be read.");
    const bool isForPlayback = player == AudioFilePlayer::Playback;
    switch (
        XStreamGetRefusal(path.toStdString(), isForPlayback ? kXStreamAcceptsEstimates | kXStreamAcceptsAnyMovie : 0)) {
    // Streams read more than players do.
    case XStreamRefusal::None:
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
    case XStreamRefusal::UnknownLength: return AudioFileProblem::tr("It does not say exactly how long it is.");
    default: return AudioFileProblem::tr("It is damaged, or of a kind that cannot be played.");
    }
}
