/*
 * Keeps a working copy of the document's project settings while the user fills in the Save As
 * panel, and turns the path that the user confirms into the final one. One table drives the form's
 * rows, the change notices and the copying to and from the document. Settling the path comes first
 * and may ask questions and make a folder; apply() then writes the choices to the document, and
 * takeBack() undoes both after a failed save. Until apply() the document is only read.
 */
#include "corvina/Source/Controllers/Exchange/WsSaveAsOptionsController.h"

#include <QDir>
#include <algorithm>

#include "corvina/Source/Controllers/Document/ConcertPackage.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Models/DocumentError.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "platform/base/Descriptor.h"
#include "platform/base/HeldFolder.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/files/DiskWork.h"
#include "platform/model/values/InOneLine.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Form.h"

namespace {

constexpr const char* showsOptionsKey = "project_showAdvancedOptions";

struct KindOfFiles {
    const char* key;
    const char* title;
    bool SaveAsChoices::* choice;
    bool (WsDocument::*isCopied)() const;
    void (WsDocument::*setCopied)(bool);
};

// Each row ties a property name to its title, its field in SaveAsChoices and the document's
// accessors. The key must match the Q_PROPERTY name exactly: it is looked up as text, so the
// compiler can't catch a mismatch.
constexpr KindOfFiles kindsOfFiles[] {
    {"shouldCopyOVTFiles", QT_TRANSLATE_NOOP("WsSaveAsOptionsController", "Copy sampler instruments"),
        &SaveAsChoices::shouldCopyOVTFiles, &WsDocument::shouldCopyOVTFiles, &WsDocument::setShouldCopyOVTFiles},
    {"shouldCopyOVTSamples", QT_TRANSLATE_NOOP("WsSaveAsOptionsController", "Copy samples"),
        &SaveAsChoices::shouldCopyOVTSamples, &WsDocument::shouldCopyOVTSamples, &WsDocument::setShouldCopyOVTSamples},
    {"shouldCopyHalvernFiles", QT_TRANSLATE_NOOP("WsSaveAsOptionsController", "Copy impulse responses"),
        &SaveAsChoices::shouldCopyHalvernFiles, &WsDocument::shouldCopyHalvernFiles,
        &WsDocument::setShouldCopyHalvernFiles},
    {"shouldCopyDrumwellFiles", QT_TRANSLATE_NOOP("WsSaveAsOptionsController", "Copy Drumwell samples"),
        &SaveAsChoices::shouldCopyDrumwellFiles, &WsDocument::shouldCopyDrumwellFiles,
        &WsDocument::setShouldCopyDrumwellFiles},
    {"shouldCopyLoopPlaybackFiles", QT_TRANSLATE_NOOP("WsSaveAsOptionsController", "Copy Playback and Loopback files"),
        &SaveAsChoices::shouldCopyLoopPlaybackFiles, &WsDocument::shouldCopyLoopPlaybackFiles,
        &WsDocument::setShouldCopyLoopPlaybackFiles},
};

SaveAsChoices choicesOf(const WsDocument& document)
{
    SaveAsChoices choices {.project = document.isProject()};
    for (const auto& kind : kindsOfFiles)
        choices.*kind.choice = (document.*kind.isCopied)();
    return choices;
}

void setChoicesOf(WsDocument& document, const SaveAsChoices& choices)
{
    document.setProject(choices.project);
    for (const auto& kind : kindsOfFiles)
        (document.*kind.setCopied)(choices.*kind.choice);
}

}  // namespace

// The base is filled from the parameter, because bases are constructed before m_document is bound.
WsSaveAsOptionsController::WsSaveAsOptionsController(WsDocument& document)
    : SaveAsChoices(choicesOf(document)), m_document(document)
{
    m_form = std::make_unique<Form>();
    m_form->checkBox(tr("Save as project, with the files that it uses"), "project");
    m_form->checkBox(tr("Choose files"), "shouldShowAdvancedOptions").enabled("project");
    addKindsOfFiles(*m_form, "shouldShowAdvancedOptions");
    m_form->setObject(this);
}

// Defined here, where Form is a complete type: the header only declares it, and unique_ptr needs
// the full type to delete it.
WsSaveAsOptionsController::~WsSaveAsOptionsController() = default;

void WsSaveAsOptionsController::addKindsOfFiles(Form& form, const QString& shownWith)
{
    for (const auto& kind : kindsOfFiles) {
        // The table only marks the titles for translation, so the lookup happens here, when the
        // form is built.
        auto& row = form.checkBox(tr(kind.title), kind.key);
        if (!shownWith.isEmpty())
            row.shown(shownWith);
    }
}

// A concert that becomes a project copies all kinds of files, unless the user has chosen otherwise.
void WsSaveAsOptionsController::setProject(bool isProject)
{
    // Switching the project on or off also changes what shouldShowAdvancedOptions() returns and
    // may set every kind, so all these keys are announced around the change.
    QStringList keys {"project", "shouldShowAdvancedOptions"};
    for (const auto& kind : kindsOfFiles)
        keys.append(kind.key);
    for (const auto& key : keys)
        willChange(key);
    project = isProject;
    const auto isChosen = [this](const KindOfFiles& kind) { return this->*kind.choice; };
    // With a plain concert and all five kinds off, ticking the box turns all five on. If just the
    // samples were on, they stay the only ones. A document that is already a project keeps its
    // settings, even with none chosen.
    if (isProject && !m_document.isProject() && std::ranges::none_of(kindsOfFiles, isChosen))
        for (const auto& kind : kindsOfFiles)
            this->*kind.choice = true;
    for (const auto& key : keys)
        didChange(key);
}

bool WsSaveAsOptionsController::shouldShowAdvancedOptions() const
{
    // The stored preference counts only for a project, so unticking the project hides the kinds
    // without forgetting the preference.
    return project && UserSettings::standard().boolForKey(showsOptionsKey);
}

void WsSaveAsOptionsController::setShouldShowAdvancedOptions(bool shows)
{
    willChange("shouldShowAdvancedOptions");
    UserSettings::standard().setValue(shows, showsOptionsKey);
    didChange("shouldShowAdvancedOptions");
}

// ---- The panel -----------------------------------------------------------------------------------------------------

SavePanelOptions WsSaveAsOptionsController::panelOptions()
{
    // The form stays owned by this object and the callback captures it, so the controller must
    // outlive the panel.
    return {m_form.get(), [this](const QString& path) { return panelUserEnteredFilename(path); }};
}

std::optional<QString> WsSaveAsOptionsController::panelUserEnteredFilename(const QString& path)
{
    // Remembers the folder that the user navigated to, not the project folder that may be added
    // below it, and does so even if a later question is cancelled.
    WsPreferences::setCurrentOpenPanelDirectoryForType(QFileInfo(path).absolutePath(), "concert");
    return settledPath(path);
}

std::optional<QString> WsSaveAsOptionsController::settledPath(const QString& path)
{
    const QFileInfo chosen(path);
    const auto folder = project ? folderFor(path) : chosen.absolutePath();
    // For a project, "/Music/Gig.concert" normally becomes "/Music/Gig/Gig.concert"; without a
    // project the path keeps its folder. No folder means that the user cancelled or that it could
    // not be made.
    return folder ? std::optional(*folder + '/' + chosen.fileName()) : std::nullopt;
}

// The folder for the concert.
std::optional<QString> WsSaveAsOptionsController::folderFor(const QString& path)
{
    const QFileInfo chosen(path);
    const auto here = chosen.absolutePath();
    // Saving a project again in its own folder needs no question, so this test must precede the
    // search below, which could find the project's own concert there.
    if (m_document.isProject() && !m_document.filePath().isEmpty() && here == m_document.projectFolder())
        return here;
    if (const auto concert = concertPackage::findProjectConcertInFolder(here); !concert.isEmpty()) {
        Alert question(Alert::Warning, tr("Existing project folder found."),
            tr("You navigated to a location which appears to be a project folder (it contains the file '%1').  Click "
               "'Use' to use this project folder, 'Create' to create a new project folder in the same location, or "
               "'Cancel' to return to the Save As... dialog.")
                .arg(nameInText(concert)));
        question.setButtons(tr("Cancel"), tr("Create"), tr("Use"));
        const auto answer = question.runModal();
        if (answer == Alert::Default)
            return std::nullopt;
        // "Create" matches neither test and falls through, so the new project folder is made
        // inside the one found.
        if (answer == Alert::Other)
            return here;
    }
    // The user may have entered the name of the concert itself, which has no project folder yet.
    const auto folder = here + '/' + chosen.completeBaseName();
    // The final path differs from the one entered, so an existing concert inside the project
    // folder needs its own question. An existing folder without that file is used without asking.
    if (QFileInfo::exists(folder + '/' + chosen.fileName())) {
        Alert question(Alert::Warning, tr("“%1” already exists. Do you want to replace it?").arg(fileNameInText(path)),
            tr("A file or folder with the same name already exists in %1. Replacing it will overwrite its current "
               "contents")
                .arg(fileNameInText(folder)));
        question.setButtons(tr("Cancel"), tr("Replace"));
        if (question.runModal() == Alert::Default)
            return std::nullopt;
    }
    // Not a link: in a stranger's archive, it could lead to where the user's programs lie.
    const HeldFolder around(here.toStdString());
    const auto name = chosen.completeBaseName().toStdString();
    // An existing folder is reused. Only one that had to be made is recorded below.
    const bool isNew = !around.folder(name).isOpen();
    if (isNew && !around.make(name).isOpen()) {
        const auto reason = textForFailedWrite(lastError(), {});
        Alert(Alert::Critical, tr("The folder \"%1\" could not be made.").arg(fileNameInText(folder)), reason)
            .runModal();
        return std::nullopt;
    }
    // Lets takeBack() remove the folder if saving fails; a folder that was there before is not
    // recorded here.
    if (isNew)
        m_madeFolder = folder;
    return folder;
}

// ---- The document --------------------------------------------------------------------------------------------------

void WsSaveAsOptionsController::apply()
{
    // Must come before the changes below, or takeBack() would restore the new choices instead of
    // the former ones.
    m_before = choicesOf(m_document);
    // Without a project only that flag is cleared, and the document keeps its settings for the
    // kinds of files.
    if (project)
        setChoicesOf(m_document, *this);
    else
        m_document.setProject(false);
}

void WsSaveAsOptionsController::takeBack()
{
    // Empty if apply() has not run; a folder made while settling the path is still removed below.
    if (m_before)
        setChoicesOf(m_document, *m_before);
    if (!m_madeFolder.isEmpty() && doesDiskAnswer(m_madeFolder))
        QDir().rmdir(m_madeFolder);  // has an effect only if the folder is empty
}
