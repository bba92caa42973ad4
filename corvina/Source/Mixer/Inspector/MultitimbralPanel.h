// The window in which the user spreads a multitimbral instrument over keyboards: for each of its sixteen parts the
// keyboard, and the channel on which the instrument hears it. It opens where it was closed last. Main thread only.
#pragma once

#include <QWidget>
#include <vector>

class QComboBox;
class QLabel;
class WsChannelController;

class MultitimbralPanel : public QWidget {
    Q_OBJECT
public:
    MultitimbralPanel(WsChannelController& controller, QWidget* mainWindow);
    ~MultitimbralPanel() override;

    void open();

protected:
    void hideEvent(QHideEvent* event) override;

private:
    struct Row {
        QComboBox* device;
        QComboBox* channel;
    };

    void showSettings();
    void takeRow(int row);

    WsChannelController& m_controller;
    QLabel* m_deviceHeader;
    QLabel* m_channelHeader;
    std::vector<Row> m_rows;
};
