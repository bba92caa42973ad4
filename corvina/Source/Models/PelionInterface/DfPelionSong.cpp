// The concert's project as a document: its bytes, its files and flags.
#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "frameworks/PelionPro/core/PnDocument.h"
#include "frameworks/PelionPro/core/PnSong.h"
#include "kxfiles/Source/CFileUtilNames.h"

bool WsDocument::openPelionDocument(const QByteArray& data, const QString& path)
{
    // A view of the bytes, not a copy: it is valid only while `data` is left unchanged.
    const std::span bytes(reinterpret_cast<const uint8_t*>(data.data()), size_t(data.size()));
    // Zero means success. After any other result the steps below are skipped, so the document
    // isn't marked as valid and the configuration isn't given the project.
    if (PnDocumentOpen(bytes, path.toStdString(), m_pelionDocument) != 0)
        return false;
    // The engine's document gets a pointer back to this object, and the configuration gets the
    // engine's document. Both need the handle that the call above has filled in.
    PnDocumentSetNSDocument(m_pelionDocument, this);
    m_isPelionDocumentValid = true;
    m_corvinaEngine->corvinaConfiguration().setPelionDocument(m_pelionDocument);
    return true;
}

std::optional<QByteArray> WsDocument::pelionSongData(QString* error) const
{
    const auto data = PnDocumentGetData(pelionDocument());
    // An empty result counts as a failure, so callers never receive an empty array as a concert's
    // data. The message is written only if the caller has passed a place for it.
    if (!data.empty())
        return QByteArray(reinterpret_cast<const char*>(data.data()), qsizetype(data.size()));
    if (error)
        *error = tr("The channel strips of the concert could not be saved.");
    return std::nullopt;
}

void WsDocument::setPanLaw(int panLaw) { PnSong_SetPanLaw(pelionDocument(), panLaw); }

void WsDocument::resetFileReference()
{
    // Both sides forget the file: the engine's document its reference, and this document its path.
    PnDocumentResetFileReference(pelionDocument());
    setFilePath({});
}

QString WsDocument::makeUniquePath(const QString& path)
{
    return QString::fromStdString(CFileUtilCreateUniqueFileName(path.toStdString()));
}

// ---- Which files a project copies ----

bool WsDocument::isProject() const { return PnDocumentGetFlag(pelionDocument(), kPnIsProject); }

void WsDocument::setProject(bool isProject)
{
    // The files to copy are announced as changed along with the project flag. These texts must
    // match the names of the getters below. All five are announced before the flag is set, and
    // again afterwards.
    constexpr const char* keys[] = {"shouldCopyOVTFiles", "shouldCopyOVTSamples", "shouldCopyHalvernFiles",
        "shouldCopyDrumwellFiles", "shouldCopyLoopPlaybackFiles"};
    for (const char* key : keys)
        willChange(key);
    PnDocumentSetFlag(pelionDocument(), kPnIsProject, isProject);
    for (const char* key : keys)
        didChange(key);
}

// The getters ask the engine's document each time, and no copy is kept here. The names differ on
// the two sides: OVT files are the engine's instruments, Halvern files its impulse responses, and
// Drumwell files its drum samples.
bool WsDocument::shouldCopyOVTFiles() const { return PnDocumentGetFlag(pelionDocument(), kPnCopiesInstruments); }
bool WsDocument::shouldCopyOVTSamples() const { return PnDocumentGetFlag(pelionDocument(), kPnCopiesSamples); }
bool WsDocument::shouldCopyHalvernFiles() const { return PnDocumentGetFlag(pelionDocument(), kPnCopiesImpulseResponses); }
bool WsDocument::shouldCopyDrumwellFiles() const { return PnDocumentGetFlag(pelionDocument(), kPnCopiesDrumSamples); }
bool WsDocument::shouldCopyLoopPlaybackFiles() const { return PnDocumentGetFlag(pelionDocument(), kPnCopiesLoops); }

void WsDocument::setShouldCopyOVTFiles(bool copies)
{
    PnDocumentSetFlag(pelionDocument(), kPnCopiesInstruments, copies);
}

void WsDocument::setShouldCopyOVTSamples(bool copies)
{
    PnDocumentSetFlag(pelionDocument(), kPnCopiesSamples, copies);
}

void WsDocument::setShouldCopyHalvernFiles(bool copies)
{
    PnDocumentSetFlag(pelionDocument(), kPnCopiesImpulseResponses, copies);
}

void WsDocument::setShouldCopyDrumwellFiles(bool copies)
{
    PnDocumentSetFlag(pelionDocument(), kPnCopiesDrumSamples, copies);
}

void WsDocument::setShouldCopyLoopPlaybackFiles(bool copies)
{
    PnDocumentSetFlag(pelionDocument(), kPnCopiesLoops, copies);
}
