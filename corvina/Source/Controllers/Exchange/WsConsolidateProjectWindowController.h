// Copies or moves the files that the concert uses to the project's folder. There is a preference for each kind of file.
#pragma once

#include "corvina/Source/Controllers/Exchange/ProjectWindow.h"
#include "platform/model/observing/Observable.h"

class WsDocument;

class WsConsolidateProjectWindowController : public ProjectWindow, public Observable {
    Q_OBJECT
    Q_PROPERTY(int OVTMode READ OVTMode WRITE setOVTMode)
    Q_PROPERTY(int drumwellMode READ drumwellMode WRITE setDrumwellMode)
    Q_PROPERTY(int halvernMode READ halvernMode WRITE setHalvernMode)
    Q_PROPERTY(int playbackLoopbackMode READ playbackLoopbackMode WRITE setPlaybackLoopbackMode)
    Q_PROPERTY(bool deletesEmptyFolders READ deletesEmptyFolders WRITE setDeletesEmptyFolders)
    Q_PROPERTY(QString projectPath READ projectPath)
public:
    explicit WsConsolidateProjectWindowController(WsDocument& document);
    const QMetaObject& keys() const override { return staticMetaObject; }

    // The values that are stored in preferences.
    enum Mode { Leave = 1, Move = 2, Copy = 3 };

    // The project's folder. A concert that is not a project becomes one in this folder.
    QString projectPath() const;
    int OVTMode() const;
    int drumwellMode() const;
    int halvernMode() const;
    int playbackLoopbackMode() const;
    bool deletesEmptyFolders() const;
    // Moving asks for confirmation, as other projects may use the files.
    void setOVTMode(int mode);
    void setDrumwellMode(int mode);
    void setHalvernMode(int mode);
    void setPlaybackLoopbackMode(int mode);
    void setDeletesEmptyFolders(bool deletes);

public slots:
    void copyAll(QObject* sender = nullptr);
    void moveAll(QObject* sender = nullptr);
    void consolidate(QObject* sender = nullptr);
    void cancel(QObject* sender = nullptr);

private:
    void chooseMode(int mode, const char* preference, const char* key);
    void setAll(int mode);
    static int confirmModeForDefaultsKey(const QString& preference);
    static int pelionModeForDefaultsKey(const QString& preference);
};
