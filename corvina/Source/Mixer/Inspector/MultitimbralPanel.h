// The window in which the user assigns the parts of a multitimbral instrument: for each of the sixteen parts, the
// keyboard that plays it and the MIDI channel of the instrument. It opens where it was last closed. Main thread only.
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
