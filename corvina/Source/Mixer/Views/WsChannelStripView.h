// A channel strip: instrument, meter, pan, fader, mute, solo and name of a channel. It shows every change at once,
// whoever made it. A click that none of its parts takes is left to the mixer. Main thread only.
#pragma once

#include <memory>

#include "corvina/Source/Mixer/Views/WsChannelStripController.h"
#include "platform/model/Observation.h"
#include "platform/ui/CellView.h"

class QMenu;
class WsChannelStripSliderCell;
class WsClipIndicatorCell;
class WsLevelIndicatorCell;
class WsMixerButtonCell;

class WsChannelStripView : public CellView {
    Q_OBJECT
public:
    explicit WsChannelStripView(const std::shared_ptr<WsAbstractChannel>& channel, QWidget* parent = nullptr);
    ~WsChannelStripView() override;

    const std::shared_ptr<WsAbstractChannel>& channel() const { return m_dataSource.channel(); }

    bool isSelected() const { return m_isSelected; }
    void setSelected(bool isSelected);

    // Brings everything up to date but the meter, or only that.
    void reloadData();
    void updateLevels();

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return sizeHint(); }

protected:
    void layoutCells() override;
    void drawBackground(QPainter& painter) override;

private:
    class NameCell;

    WsChannelStripEditor& editor() { return m_dataSource.currentEditor(); }
    std::shared_ptr<WsMixerButtonCell> addSlot(const QString& toolTip, std::function<std::unique_ptr<QMenu>()> menu);
    void addSliders();
    void addSwitches();
    void editName();

    WsChannelStripController m_dataSource;
    bool m_isSelected = false;
    std::shared_ptr<WsMixerButtonCell> m_setting;
    std::shared_ptr<WsMixerButtonCell> m_instrument;
    std::shared_ptr<WsClipIndicatorCell> m_clip;
    std::shared_ptr<WsLevelIndicatorCell> m_levels;
    std::shared_ptr<WsChannelStripSliderCell> m_pan;
    std::shared_ptr<WsChannelStripSliderCell> m_volume;
    std::shared_ptr<WsMixerButtonCell> m_mute;
    std::shared_ptr<WsMixerButtonCell> m_solo;
    std::shared_ptr<NameCell> m_name;
    std::vector<Observation> m_observations;
};
