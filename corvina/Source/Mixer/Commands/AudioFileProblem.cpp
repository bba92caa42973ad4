/*
 * Finds one translated sentence for a file that cannot be played, by asking XStream for its reason
 * to refuse it. The struct only gives tr() its translation context.
 */
#include "corvina/Source/Mixer/Commands/AudioFileProblem.h"

#include <QCoreApplication>
#include <QFileInfo>

#include "kxfiles/Source/XStream/XStreamRefusal.h"

namespace {

struct AudioFileProblem {
    Q_DECLARE_TR_FUNCTIONS(AudioFileProblem)
};

}  // namespace

QString audioFileProblem(const QString& path)
{
    // Comes first, so that a missing file is not described as damaged.
    if (!QFileInfo(path).isReadable())
        return AudioFileProblem::tr("The file cannot be read.");
    switch (XStreamGetRefusal(path.toStdString(), kXStreamAcceptsEstimates)) {
    case XStreamRefusal::SampleRate:
        return AudioFileProblem::tr("Its sample rate is not 44.1 kHz, which M4A and MP4 files must have.");
    case XStreamRefusal::BitRate: return AudioFileProblem::tr("It is compressed too much: its bit rate is too low.");
    case XStreamRefusal::UnknownLength: return AudioFileProblem::tr("It does not say exactly how long it is.");
    // Catches all other results, so the caller gets a sentence in any case.
    default: return AudioFileProblem::tr("It is damaged, or of a kind that cannot be played.");
    }
}
