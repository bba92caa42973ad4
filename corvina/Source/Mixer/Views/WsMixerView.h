// The channel strips of a node, side by side. The user selects them by click, with Shift or Ctrl several of them, and
// with the arrow keys. Main thread only.
#pragma once

#include <QTimer>
#include <QWidget>
#include <vector>

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"

class WsChannelStripView;

class WsMixerView : public QWidget {
    Q_OBJECT
public:
    explicit WsMixerView(QWidget* parent = nullptr);

    // Strips of channels that are shown already stay as they are, selected or not.
    void setChannels(const WsChannels& channels);
    const std::vector<WsChannelStripView*>& channelStripViews() const { return m_strips; }
    // Null for a channel that is not shown.
    WsChannelStripView* channelStripViewForChannel(const std::shared_ptr<WsAbstractChannel>& channel) const;

    WsChannels selectedChannels() const;
    // Channels that are not shown are left out.
    void setSelectedChannels(const WsChannels& channels);

    QSize sizeHint() const override;

signals:
    void selectionDidChange();
    void deleteWanted();

protected:
    void resizeEvent(QResizeEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    void layoutStrips();
    void updateLevels();
    void moveSelection(int direction, bool extends);

    std::vector<WsChannelStripView*> m_strips;
    // The idle notification is silent while the mouse is down, and meters are needed most while a fader moves.
    QTimer m_levelTimer;
};
