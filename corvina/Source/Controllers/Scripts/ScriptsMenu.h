// The menu of the user's scripts: all files in two folders, by name. It reads the folders whenever it opens, so a script
// that was just added is there. Main thread only.
#pragma once

#include <QMenu>

class ScriptsMenu : public QMenu {
    Q_OBJECT
public:
    explicit ScriptsMenu(QWidget* parent = nullptr);

    // That of all users of the machine, and the user's own. They need not exist.
    static QString localFolder();
    static QString userFolder();
    // The paths of all scripts in them, also of those in subfolders.
    static QStringList scripts();

private:
    void fill();
    void launchKorvanScript(const QString& path);
    void openKorvanScriptEditor();
    void openKorvanScriptFolder();
};
