// Commands to import and export patches, sets, layouts and templates, and those for projects. They work regardless of
// the focus in the main window, and show errors to the user. Main thread only.
#pragma once

#include <QObject>
#include <QPointer>

#include "corvina/Source/Models/DocumentError.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "platform/ui/Commands.h"

class ProjectWindow;
class WsDocument;
class WsMainWindowController;

class ExchangeCommands : public QObject, public CommandValidator {
    Q_OBJECT
public:
    // Inserts itself into the chain of command targets: receives the commands that `previous` and its owners do not
    // handle.
    ExchangeCommands(WsMainWindowController& controller, QObject& previous);
    // Null if no concert is current.
    static ExchangeCommands* current();

    // Items for the main menu.
    static std::vector<MenuItem> menuItems();
    static std::vector<MenuItem> projectItems();
    bool validate(const QString& command, QAction& item) override;

    // "Save as Patch..." if a patch is selected, else "Save as Set...".
    QString exportPatchSetString() const;
    bool saveNodesToURL(const WsNodes& nodes, const QString& path, DocumentError* error = nullptr);
    // Adds the nodes after the current node, or at the end of the current folder if that can contain them. While the
    // layout is edited there is no current node, and they are added after the concert's first one.
    void addPatchSetWithURL(const QString& path);
    // Asks for confirmation, as this cannot be undone.
    void openLayoutWithURL(const QString& path);
    bool saveLayoutToURL(const QString& path, DocumentError* error = nullptr);
    bool saveTemplateToURL(const QString& path, DocumentError* error = nullptr);

public slots:
    // The mixer's command, for when another pane has the focus.
    void importAudioFiles(QObject* sender = nullptr);
    void savePatchSet(QObject* sender = nullptr);
    void addPatchSet(QObject* sender = nullptr);
    // For layout mode.
    void openLayout(QObject* sender = nullptr);
    void saveAsLayout(QObject* sender = nullptr);
    void saveAsTemplate(QObject* sender = nullptr);

    // Only one of these three windows is open at a time.
    void showProjectSettings(QObject* sender = nullptr);
    void renameProject(QObject* sender = nullptr);
    void consolidateProject(QObject* sender = nullptr);
    void cleanUpProject(QObject* sender = nullptr);

private:
    // The selected nodes. The patch list does not follow a performance, so then it is the node that is played.
    WsNodes chosenNodes() const;
    void importNextTo(const QString& path, const std::shared_ptr<WsAbstractNode>& node);
    WsDocument& document() const;
    template <typename Window>
    void showProjectWindow(QPointer<ProjectWindow>& window);
    bool isProjectWindowOpen() const;

    WsMainWindowController& m_controller;
    QPointer<ProjectWindow> m_projectSettingsController;
    QPointer<ProjectWindow> m_renameProjectController;
    QPointer<ProjectWindow> m_consolidateProjectController;
};
