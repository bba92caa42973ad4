// The menu of the user's scripts: all files in two folders, by name. The folders are read each time the menu opens, so
// new scripts appear at once. Main thread only.
#pragma once

#include <QMenu>

class ScriptsMenu : public QMenu {
    Q_OBJECT
public:
    explicit ScriptsMenu(QWidget* parent = nullptr);

    // The folder for all users of the machine, and the user's own. They need not exist.
    static QString localFolder();
    static QString userFolder();
    // The paths of all scripts in both folders and their subfolders.
    static QStringList scripts();

private:
    void fill();
    void launchKorvanScript(const QString& path);
    void openKorvanScriptEditor();
    void openKorvanScriptFolder();
};
