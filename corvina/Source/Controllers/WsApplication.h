// The application object: it decides whether the program may quit, and knows the concert in front. Main thread only.
#pragma once

#include <QApplication>

class WsDocument;
class WsMainWindowController;

class WsApplication : public QApplication {
    Q_OBJECT
public:
    using QApplication::QApplication;

    // Those of the concert that is played; null when none is open.
    static WsDocument* currentDocument();
    static WsMainWindowController* mainWindowController();

public slots:
    // Quits, as QCoreApplication::quit() and the end of the session do. Nothing happens while another program's audio
    // runs through this one.
    void terminate(QObject* sender);

protected:
    bool event(QEvent* event) override;
};

// Whether all these keys are held just now.
bool WsModifierKeysAreDown(Qt::KeyboardModifiers keys);
