#include "corvina/Source/Controllers/Exchange/WsSaveAsOptionsController.h"

#include <QDir>
#include <algorithm>

#include "corvina/Source/Controllers/ConcertPackage.h"
#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Controllers/WsPreferences.h"
#include "platform/model/UserSettings.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Form.h"

namespace {

constexpr const char* showsOptionsKey = "project_showAdvancedOptions";

}  // namespace

struct WsSaveAsOptionsController::Choices {
    bool isProject;
    bool copiesOVTFiles;
    bool copiesOVTSamples;
    bool copiesHalvernFiles;
    bool copiesDrumwellFiles;
    bool copiesLoopPlaybackFiles;
};

WsSaveAsOptionsController::WsSaveAsOptionsController(WsDocument& document) : m_document(document)
{
    const auto choices = documentChoices();
    m_isProject = choices.isProject;
    m_shouldCopyOVTFiles = choices.copiesOVTFiles;
    m_shouldCopyOVTSamples = choices.copiesOVTSamples;
    m_shouldCopyHalvernFiles = choices.copiesHalvernFiles;
    m_shouldCopyDrumwellFiles = choices.copiesDrumwellFiles;
    m_shouldCopyLoopPlaybackFiles = choices.copiesLoopPlaybackFiles;

    m_form = std::make_unique<Form>();
    m_form->checkBox(tr("Save as project, with the files that it uses"), "project");
    m_form->checkBox(tr("Choose files"), "shouldShowAdvancedOptions").enabled("project");
    const std::pair<QString, const char*> kinds[] {
        {tr("Copy sampler instruments"), "shouldCopyOVTFiles"},
        {tr("Copy samples"), "shouldCopyOVTSamples"},
        {tr("Copy impulse responses"), "shouldCopyHalvernFiles"},
        {tr("Copy Drumwell samples"), "shouldCopyDrumwellFiles"},
        {tr("Copy Playback and Loopback files"), "shouldCopyLoopPlaybackFiles"},
    };
    for (const auto& [title, key] : kinds)
        m_form->checkBox(title, key).shown("shouldShowAdvancedOptions");
    m_form->setObject(this);
}

WsSaveAsOptionsController::~WsSaveAsOptionsController() = default;

// A concert that becomes a project takes everything along, unless the user has chosen otherwise.
void WsSaveAsOptionsController::setProject(bool isProject)
{
    constexpr const char* keys[] {"project", "shouldShowAdvancedOptions", "shouldCopyOVTFiles", "shouldCopyOVTSamples",
        "shouldCopyHalvernFiles", "shouldCopyDrumwellFiles", "shouldCopyLoopPlaybackFiles"};
    for (const char* key : keys)
        willChange(key);
    m_isProject = isProject;
    bool* const choices[] {&m_shouldCopyOVTFiles, &m_shouldCopyOVTSamples, &m_shouldCopyHalvernFiles,
        &m_shouldCopyDrumwellFiles, &m_shouldCopyLoopPlaybackFiles};
    if (isProject && !m_document.isProject() && std::ranges::none_of(choices, [](const bool* choice) { return *choice; }))
        for (bool* choice : choices)
            *choice = true;
    for (const char* key : keys)
        didChange(key);
}

bool WsSaveAsOptionsController::shouldShowAdvancedOptions() const
{
    return m_isProject && UserSettings::standard().boolForKey(showsOptionsKey);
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
    return {m_form.get(), [this](const QString& path) { return panelUserEnteredFilename(path); }};
}

std::optional<QString> WsSaveAsOptionsController::panelUserEnteredFilename(const QString& path)
{
    const QFileInfo chosen(path);
    WsPreferences::setCurrentOpenPanelDirectoryForType(chosen.absolutePath(), "concert");
    const auto folder = m_isProject ? folderFor(path) : chosen.absolutePath();
    return folder ? std::optional(*folder + '/' + chosen.fileName()) : std::nullopt;
}

// The folder that the concert is to lie in.
std::optional<QString> WsSaveAsOptionsController::folderFor(const QString& path)
{
    const QFileInfo chosen(path);
    const auto here = chosen.absolutePath();
    if (m_document.isProject() && !m_document.filePath().isEmpty() && here == m_document.projectFolder())
        return here;
    if (const auto project = concertPackage::findProjectConcertInFolder(here); !project.isEmpty()) {
        Alert question(Alert::Warning, tr("Existing project folder found."),
            tr("You navigated to a location which appears to be a project folder (it contains the file '%1').  Click "
               "'Use' to use this project folder, 'Create' to create a new project folder in the same location, or "
               "'Cancel' to return to the Save As... dialog.")
                .arg(project));
        question.setButtons(tr("Cancel"), tr("Create"), tr("Use"));
        const auto answer = question.runModal();
        if (answer == Alert::Default)
            return std::nullopt;
        if (answer == Alert::Other)
            return here;
    }
    // The name may be that of the concert itself, which lies there without a folder.
    const auto folder = here + '/' + chosen.completeBaseName();
    if (QFileInfo::exists(folder + '/' + chosen.fileName())) {
        Alert question(Alert::Warning,
            tr("“%1” already exists. Do you want to replace it?").arg(chosen.fileName()),
            tr("A file or folder with the same name already exists in %1. Replacing it will overwrite its current "
               "contents")
                .arg(QFileInfo(folder).fileName()));
        question.setButtons(tr("Cancel"), tr("Replace"));
        if (question.runModal() == Alert::Default)
            return std::nullopt;
    }
    const bool isNew = !QFileInfo::exists(folder);
    if (!QDir().mkpath(folder)) {
        Alert(Alert::Critical, tr("The folder \"%1\" could not be made.").arg(QFileInfo(folder).fileName())).runModal();
        return std::nullopt;
    }
    if (isNew)
        m_madeFolder = folder;
    return folder;
}

// ---- The document --------------------------------------------------------------------------------------------------

WsSaveAsOptionsController::Choices WsSaveAsOptionsController::documentChoices() const
{
    return {m_document.isProject(), m_document.shouldCopyOVTFiles(), m_document.shouldCopyOVTSamples(),
        m_document.shouldCopyHalvernFiles(), m_document.shouldCopyDrumwellFiles(),
        m_document.shouldCopyLoopPlaybackFiles()};
}

void WsSaveAsOptionsController::write(const Choices& choices) const
{
    m_document.setProject(choices.isProject);
    m_document.setShouldCopyOVTFiles(choices.copiesOVTFiles);
    m_document.setShouldCopyOVTSamples(choices.copiesOVTSamples);
    m_document.setShouldCopyHalvernFiles(choices.copiesHalvernFiles);
    m_document.setShouldCopyDrumwellFiles(choices.copiesDrumwellFiles);
    m_document.setShouldCopyLoopPlaybackFiles(choices.copiesLoopPlaybackFiles);
}

void WsSaveAsOptionsController::apply()
{
    m_before = std::make_unique<Choices>(documentChoices());
    if (m_isProject)
        write({true, m_shouldCopyOVTFiles, m_shouldCopyOVTSamples, m_shouldCopyHalvernFiles, m_shouldCopyDrumwellFiles,
            m_shouldCopyLoopPlaybackFiles});
    else
        m_document.setProject(false);
}

void WsSaveAsOptionsController::takeBack()
{
    if (m_before)
        write(*m_before);
    if (!m_madeFolder.isEmpty())
        QDir().rmdir(m_madeFolder);  // only when it is empty
}
