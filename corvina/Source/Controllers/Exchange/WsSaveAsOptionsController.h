// The part of the Save As dialog in which the user makes the concert a project, and chooses the files to copy. It
// agrees on the project's folder with the user before the dialog accepts a name. Main thread only.
#pragma once

#include <QString>
#include <memory>
#include <optional>

#include "platform/model/observing/Observable.h"
#include "platform/ui/FilePanels.h"

class Form;
class WsDocument;

// The user's choices. The document has equal settings.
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
    // Starts with the document's settings.
    explicit WsSaveAsOptionsController(WsDocument& document);
    ~WsSaveAsOptionsController() override;
    const QMetaObject& keys() const override { return staticMetaObject; }
    // Adds a check box for each kind of file that can be copied, to a form that edits these options or a document.
    static void addKindsOfFiles(Form& form, const QString& shownWith = {});

    bool isProject() const { return project; }
    void setProject(bool isProject);
    // Whether the choice of files is visible. It is hidden unless the concert is a project.
    bool shouldShowAdvancedOptions() const;
    void setShouldShowAdvancedOptions(bool shows);

    SavePanelOptions panelOptions();
    // Return the final path for the one that the user has confirmed, or nullopt after Cancel. Create the project's
    // folder. panelUserEnteredFilename() also remembers the current folder.
    std::optional<QString> panelUserEnteredFilename(const QString& path);
    std::optional<QString> settledPath(const QString& path);

    // Copy the choices to the document before it is saved, and restore the former ones if saving fails.
    void apply();
    void takeBack();

private:
    std::optional<QString> folderFor(const QString& path);

    WsDocument& m_document;
    std::unique_ptr<Form> m_form;
    std::optional<SaveAsChoices> m_before;
    QString m_madeFolder;
};
