// The part of the Save As panel in which the user makes the concert a project, and chooses which files come along. It
// settles the project's folder with the user before the panel accepts a name. Main thread only.
#pragma once

#include <QString>
#include <memory>
#include <optional>

#include "platform/model/observing/Observable.h"
#include "platform/ui/FilePanels.h"

class Form;
class WsDocument;

// What the user chooses there. The document has the same.
struct SaveAsChoices {
    bool project = false;
    bool shouldCopyOVTFiles = false;
    bool shouldCopyOVTSamples = false;
    bool shouldCopyHalvernFiles = false;
    bool shouldCopyDrumwellFiles = false;
    bool shouldCopyLoopPlaybackFiles = false;
};

class WsSaveAsOptionsController : public Observable, private SaveAsChoices {
    Q_GADGET
    Q_PROPERTY(bool project READ isProject WRITE setProject)
    Q_PROPERTY(bool shouldShowAdvancedOptions READ shouldShowAdvancedOptions WRITE setShouldShowAdvancedOptions)
    Q_PROPERTY(bool shouldCopyOVTFiles MEMBER shouldCopyOVTFiles)
    Q_PROPERTY(bool shouldCopyOVTSamples MEMBER shouldCopyOVTSamples)
    Q_PROPERTY(bool shouldCopyHalvernFiles MEMBER shouldCopyHalvernFiles)
    Q_PROPERTY(bool shouldCopyDrumwellFiles MEMBER shouldCopyDrumwellFiles)
    Q_PROPERTY(bool shouldCopyLoopPlaybackFiles MEMBER shouldCopyLoopPlaybackFiles)
    Q_DECLARE_TR_FUNCTIONS(WsSaveAsOptionsController)

public:
    // Begins with the document's choices.
    explicit WsSaveAsOptionsController(WsDocument& document);
    ~WsSaveAsOptionsController() override;
    const QMetaObject& keys() const override { return staticMetaObject; }
    // A check box for each kind of files that can come along, for a form that edits these options or a document.
    static void addKindsOfFiles(Form& form, const QString& shownWith = {});

    bool isProject() const { return project; }
    void setProject(bool isProject);
    // The choice of files; hidden while the concert is no project.
    bool shouldShowAdvancedOptions() const;
    void setShouldShowAdvancedOptions(bool shows);

    SavePanelOptions panelOptions();
    // Where the concert goes for the path that the user has confirmed; nothing when he thinks better of it. Makes the
    // project's folder. The first remembers where the user was.
    std::optional<QString> panelUserEnteredFilename(const QString& path);
    std::optional<QString> settledPath(const QString& path);

    // Hands the choices to the document, for a save that follows, or takes them back when that has failed.
    void apply();
    void takeBack();

private:
    std::optional<QString> folderFor(const QString& path);

    WsDocument& m_document;
    std::unique_ptr<Form> m_form;
    std::optional<SaveAsChoices> m_before;
    QString m_madeFolder;
};
