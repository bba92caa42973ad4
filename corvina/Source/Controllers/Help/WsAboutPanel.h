// Shows the name and version of the program. Closed by a click or a key. Main thread only.
#pragma once

#include <QDialog>

class QLabel;

class WsAboutPanel : public QDialog {
    Q_OBJECT
public:
    // Returns when the user has closed the panel.
    static void showAboutPanel();

    WsAboutPanel();

private:
    // Shows the version of the widget library instead of the program's.
    void toggleAlternateVersion(bool isOn);

    QLabel* m_buildVersionText;
};
