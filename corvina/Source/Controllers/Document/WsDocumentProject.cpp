// The data, files and settings of the concert's project.
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaController.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "kxfiles/Source/CFileUtilNames.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "pelionpro/core/Time/PnSong.h"

bool WsDocument::openPelionDocument(const QByteArray& data, const QString& path)
{
    const std::span bytes(reinterpret_cast<const uint8_t*>(data.data()), size_t(data.size()));
    // Any result but 0 is a failure, and returns before the document is marked valid or given to
    // the engine. The callback lets a cancelled load end early.
    if (PnDocumentOpen(bytes, path.toStdString(), m_pelionDocument, [this] { return isLoadingCancelled(); }) != 0)
        return false;
    PnDocumentSetNSDocument(m_pelionDocument, this);
    m_isPelionDocumentValid = true;
    m_corvinaEngine->corvinaConfiguration().setPelionDocument(m_pelionDocument);
    // The engine must have its document before it becomes the active one. An inactive document
    // leaves the controller alone.
    if (m_isActive)
        m_corvinaController->setActiveEngine(m_corvinaEngine);
    return true;
}

void WsDocument::openEmptyPelionDocument()
{
    // Takes the data that the framework's present document gives and opens it again without a
    // path. The mixer model is told afterwards, when the new strips are there.
    const auto data = PnDocumentGetData(m_pelionDocument);
    openPelionDocument({reinterpret_cast<const char*>(data.data()), qsizetype(data.size())}, {});
    m_mixerModel->concertDidChange();
}

// Empty data means failure, because even a concert without changes has some. The caller then gets
// nullopt, and a text if it passed `error`.
std::optional<QByteArray> WsDocument::pelionSongData(QString* error) const
{
    const auto data = PnDocumentGetData(pelionDocument(), m_isAutosaving);
    if (!data.empty())
        return QByteArray(reinterpret_cast<const char*>(data.data()), qsizetype(data.size()));
    if (error)
        *error = tr("The channel strips of the concert could not be saved.");
    return std::nullopt;
}

void WsDocument::setPanLaw(int panLaw) { PnSong_SetPanLaw(pelionDocument(), panLaw); }

void WsDocument::resetFileReference()
{
    // Both paths are cleared together. While they are empty, concertsDidMove() passes over this
    // document.
    PnDocumentResetFileReference(pelionDocument());
    setFilePath({});
}

QString WsDocument::makeUniquePath(const QString& path)
{
    return QString::fromStdString(CFileUtilCreateUniqueFileName(path.toStdString()));
}

// ---- Which files a project copies ----

void WsDocument::setFlag(int flag, bool value, std::initializer_list<const char*> keys)
{
    // One flag can affect several observed properties. All of them are announced before the flag
    // changes and confirmed after it, so no observer sees a half-changed state.
    for (const char* key : keys)
        willChange(key);
    PnDocumentSetFlag(pelionDocument(), PnDocumentFlag(flag), value);
    for (const char* key : keys)
        didChange(key);
}

// These options are read from the framework's document each time. This class keeps no copy that
// would have to follow when another project is opened.
bool WsDocument::isProject() const { return PnDocumentGetFlag(pelionDocument(), kPnIsProject); }
bool WsDocument::shouldCopyOVTFiles() const { return PnDocumentGetFlag(pelionDocument(), kPnCopiesInstruments); }
bool WsDocument::shouldCopyOVTSamples() const { return PnDocumentGetFlag(pelionDocument(), kPnCopiesSamples); }
bool WsDocument::shouldCopyDrumwellFiles() const { return PnDocumentGetFlag(pelionDocument(), kPnCopiesDrumSamples); }
bool WsDocument::shouldCopyLoopPlaybackFiles() const { return PnDocumentGetFlag(pelionDocument(), kPnCopiesLoops); }

bool WsDocument::shouldCopyHalvernFiles() const
{
    return PnDocumentGetFlag(pelionDocument(), kPnCopiesImpulseResponses);
}

// The other options have an effect only if this one is set.
void WsDocument::setProject(bool isProject)
{
    // Only kPnIsProject changes here. The five options keep their values but are reported as
    // changed, since whether they have an effect depends on this flag.
    setFlag(kPnIsProject, isProject,
        {"shouldCopyOVTFiles", "shouldCopyOVTSamples", "shouldCopyHalvernFiles", "shouldCopyDrumwellFiles",
            "shouldCopyLoopPlaybackFiles"});
}

void WsDocument::setShouldCopyOVTFiles(bool copies) { setFlag(kPnCopiesInstruments, copies, {"shouldCopyOVTFiles"}); }
void WsDocument::setShouldCopyOVTSamples(bool copies) { setFlag(kPnCopiesSamples, copies, {"shouldCopyOVTSamples"}); }

void WsDocument::setShouldCopyHalvernFiles(bool copies)
{
    setFlag(kPnCopiesImpulseResponses, copies, {"shouldCopyHalvernFiles"});
}

void WsDocument::setShouldCopyDrumwellFiles(bool copies)
{
    setFlag(kPnCopiesDrumSamples, copies, {"shouldCopyDrumwellFiles"});
}

void WsDocument::setShouldCopyLoopPlaybackFiles(bool copies)
{
    setFlag(kPnCopiesLoops, copies, {"shouldCopyLoopPlaybackFiles"});
}
