// Renames a project: its concert, its folder, or both.
#pragma once

#include "corvina/Source/Controllers/Exchange/ProjectWindow.h"
#include "platform/model/observing/Observable.h"

class WsDocument;

class WsRenameProjectWindowController : public ProjectWindow, public Observable {
    Q_OBJECT
    Q_PROPERTY(QString newName READ newName WRITE setNewName)
    Q_PROPERTY(int mode READ mode WRITE setMode)
public:
    explicit WsRenameProjectWindowController(WsDocument& document);
    const QMetaObject& keys() const override { return staticMetaObject; }

    QString newName() const { return m_newName; }
    void setNewName(const QString& name);
    // The values of the choices in the window.
    enum Mode { Concert = 0, FolderAndConcert = 1, Folder = 2 };
    int mode() const { return m_mode; }
    void setMode(int mode);

public slots:
    // The window stays open if renaming fails.
    void rename(QObject* sender = nullptr);
    void cancel(QObject* sender = nullptr);

private:
    QString m_newName;
    int m_mode = Concert;
};
