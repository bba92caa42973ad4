// Says which program and version this is. A click or a key closes it. Main thread only.
#pragma once

#include <QDialog>

class QLabel;

class WsAboutPanel : public QDialog {
    Q_OBJECT
public:
    // Returns when the user has closed it.
    static void showAboutPanel();

    WsAboutPanel();

private:
    // The version of the widgets in place of the program's.
    void toggleAlternateVersion(bool isOn);

    QLabel* m_buildVersionText;
};
