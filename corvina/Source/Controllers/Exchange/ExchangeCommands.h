// The commands that bring patches, sets, layouts and templates out of a concert and into it, and those of its project.
// They work wherever in the main window the focus is. What fails is told to the user. Main thread only.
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
    // Receives the commands that `previous` and its owners do not have.
    ExchangeCommands(WsMainWindowController& controller, QObject& previous);
    // Null without a concert that is played.
    static ExchangeCommands* current();

    // The items of the main menu.
    static std::vector<MenuItem> menuItems();
    static std::vector<MenuItem> projectItems();
    bool validate(const QString& command, QAction& item) override;

    // "Save as Patch..." when that is what is selected, else "Save as Set...".
    QString exportPatchSetString() const;
    bool saveNodesToURL(const WsNodes& nodes, const QString& path, DocumentError* error = nullptr);
    // Next to the current node, or at the end of the one that can hold it. While the layout is edited there is none, and
    // they come after the concert's first.
    void addPatchSetWithURL(const QString& path);
    // Asks first, as there is no way back.
    void openLayoutWithURL(const QString& path);
    bool saveLayoutToURL(const QString& path, DocumentError* error = nullptr);
    bool saveTemplateToURL(const QString& path, DocumentError* error = nullptr);

public slots:
    void savePatchSet(QObject* sender = nullptr);
    void addPatchSet(QObject* sender = nullptr);
    // In layout mode.
    void openLayout(QObject* sender = nullptr);
    void saveAsLayout(QObject* sender = nullptr);
    void saveAsTemplate(QObject* sender = nullptr);

    // One window for all three at a time.
    void showProjectSettings(QObject* sender = nullptr);
    void renameProject(QObject* sender = nullptr);
    void consolidateProject(QObject* sender = nullptr);
    void cleanUpProject(QObject* sender = nullptr);

private:
    WsDocument& document() const;
    template <typename Window>
    void showProjectWindow(QPointer<ProjectWindow>& window);
    bool isProjectWindowOpen() const;

    WsMainWindowController& m_controller;
    QPointer<ProjectWindow> m_projectSettingsController;
    QPointer<ProjectWindow> m_renameProjectController;
    QPointer<ProjectWindow> m_consolidateProjectController;
};
