/*
 * Builds the cells of one channel strip, connects them to the channel and lays them out. What the
 * user does runs from a cell through the editor to the channel; changes of the channel come back
 * through the observations to reloadData(), which sets every cell but the meter and the clipping
 * display. Those two are fed by updateLevels(), which has to be called from outside. The
 * constructor makes the cells before it observes the channel and loads for the first time, because
 * reloadData() uses them unchecked.
 */
#include "corvina/Source/Mixer/Views/WsChannelStripView.h"

#include <QMenu>
#include <QPainter>
#include <utility>

#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Mixer/Views/WsChannelStripSliderCell.h"
#include "corvina/Source/Mixer/Views/WsClipIndicatorCell.h"
#include "corvina/Source/Mixer/Views/WsLevelIndicatorCell.h"
#include "corvina/Source/Mixer/Views/WsMixerButtonCell.h"
#include "corvina/Source/Mixer/Views/WsPanFormatter.h"
#include "corvina/Source/Mixer/Views/WsVolumeFormatter.h"
#include "frameworks/Tessel/theme.h"
#include "pelionpro/core/PnEvent.h"
#include "platform/model/NotificationCenter.h"
#include "platform/ui/TextField.h"

namespace {

constexpr double stripWidth = 68;
constexpr double partWidth = 60;
constexpr double partX = (stripWidth - partWidth) / 2;
constexpr double nameHeight = 43;
constexpr double numberHeight = 13;  // its part of that

// What lies in a slot, as the states of its picture.
enum SlotState { Empty = 0, Active = 1, Set = 4 };

// A fader goes through as many places as it is high.
double volumeAfterSteps(double volume, int steps)
{
    // Places run from 0 to 233 and are clamped before they become a volume again: ten steps up
    // from place 230 end at 233, ten down from place 5 at 0.
    constexpr int lastPlace = 233;
    const int place = PnEvent_AutomationToVolume233(qint32(volume)) + steps;
    return PnEvent_Volume233ToAutomation(std::clamp(place, 0, lastPlace));
}

}  // namespace

// The name on the channel's colour, and the number below it.
class WsChannelStripView::NameCell : public Cell {
public:
    void show(const QString& name, const QString& number, const QColor& color)
    {
        // reloadData() comes here after any change of the channel, so nothing is redrawn unless
        // one of the three is new.
        if (name == m_name && number == m_number && color == m_color)
            return;
        m_name = toolTip = name;
        m_number = number;
        m_color = color;
        setNeedsDisplay();
    }

protected:
    void draw(QPainter& painter) override
    {
        painter.setPen(Qt::NoPen);
        painter.setBrush(m_color);
        painter.drawRoundedRect(frame(), 3, 3);

        // Text is white on dark colours and black on light ones: pure red gives 0.3 and white,
        // pure green 0.59 and black.
        const double luminance = 0.3 * m_color.redF() + 0.59 * m_color.greenF() + 0.11 * m_color.blueF();
        painter.setPen(luminance < 0.53 ? Qt::white : Qt::black);
        // A long name takes two lines.
        const auto lines = frame().adjusted(2, 1, -2, m_number.isEmpty() ? -1 : -numberHeight);
        painter.setFont(theme::font(11, true));
        const bool isLong = painter.fontMetrics().horizontalAdvance(m_name) > lines.width();
        // A name that fits is centred in its room. One that has to wrap starts at the top, so that
        // its second line stays clear of the number.
        const auto place = isLong ? Qt::AlignHCenter | Qt::AlignTop : Qt::AlignCenter;
        painter.drawText(lines, int(place) | Qt::TextWordWrap, m_name);
        painter.setFont(theme::font(9, true));
        painter.drawText(frame().adjusted(0, 0, 0, -2), Qt::AlignHCenter | Qt::AlignBottom, m_number);
    }

    // A single click selects the strip.
    bool startTracking(QPointF /*point*/, Click click) override
    {
        if (click == Click::Double)
            this->click(click);
        return click == Click::Double;
    }

private:
    QString m_name;
    QString m_number;
    QColor m_color;
};

WsChannelStripView::WsChannelStripView(const std::shared_ptr<WsAbstractChannel>& channel, QWidget* parent)
    : CellView(parent), m_dataSource(channel)
{
    m_setting = addSlot(tr("Sound of the instrument"), [this] { return editor().settingMenuForSlot(0); });
    m_instrument = addSlot(tr("Instrument"), [this] {
        // TODO(insertDoubleAction): a double click on any slot opens its window, in place of this item
        auto menu = editor().plugInMenuForSlot(0);
        menu->addSeparator();
        menu->addAction(tr("Open Plug-in Window"), this, [this] { this->channel()->openPlugIn(0); })
            ->setEnabled(this->channel()->currentPlugInForSlot(0) != nullptr);
        return menu;
    });
    m_levels = add(std::make_shared<WsLevelIndicatorCell>());
    m_levels->accessibleName = tr("Level");
    m_clip = add(std::make_shared<WsClipIndicatorCell>());
    m_clip->toolTip = tr("Clipping");
    addSliders();
    addSwitches();
    m_name = add(std::make_shared<NameCell>());
    m_name->action = [this](Click) { editName(); };

    m_observations.push_back(channel->observeKeys([this](const QString&) { reloadData(); }));
    m_observations.push_back(NotificationCenter::defaultCenter().addObserver(
        WsAbstractChannel::insertChangedNotification, channel, [this] { reloadData(); }));
    reloadData();
}

WsChannelStripView::~WsChannelStripView() = default;

std::shared_ptr<WsMixerButtonCell> WsChannelStripView::addSlot(
    const QString& toolTip, std::function<std::unique_ptr<QMenu>()> menu)
{
    const auto slot = add(std::make_shared<WsMixerButtonCell>());
    slot->accessibleName = slot->toolTip = toolTip;
    // The action keeps a bare pointer to its cell. With a shared one the cell would own itself
    // through its action and never be freed.
    slot->action = [this, menu = std::move(menu), slot = slot.get()](Click) {
        // popup() returns at once, so the menu has to outlive this call: the view becomes its
        // parent, and it is deleted on closing. Its window flags are passed along because
        // setParent() without them would reset them and make the menu a plain child widget.
        auto* shown = menu().release();
        shown->setParent(this, shown->windowFlags());
        shown->setAttribute(Qt::WA_DeleteOnClose);
        shown->popup(mapToGlobal(slot->frame().bottomLeft().toPoint()));
    };
    return slot;
}

void WsChannelStripView::addSliders()
{
    using Slider = WsChannelStripSliderCell;
    // What was changed from elsewhere meanwhile shows after a drag.
    const auto trackingChanged = [this](bool isTracking) {
        // Only the end of a drag matters: until then the slider would ignore what reloadData()
        // gives it.
        if (!isTracking)
            reloadData();
    };
    m_pan = add(std::make_shared<Slider>(Slider::Knob, -64, 63, WsPanFormatter::sharedFormatter()));
    m_pan->toolTip = tr("Pan");
    // Two pixels make one step, so the whole way from -64 to 63 takes 254 pixels.
    m_pan->trackingDivisor = 2;
    m_pan->valueChanged = [this](double value) { editor().setPan(int(value)); };
    m_pan->trackingChanged = trackingChanged;

    m_volume = add(
        std::make_shared<Slider>(Slider::Fader, 0, kPnVolumeMax, WsChannelStripVolumeFormatter::sharedFormatter()));
    m_volume->toolTip = tr("Volume");
    m_volume->alternateValue = kPnVolumeUnity;
    // Without this a step would add just 1 to the volume itself. With it, a step is one place of
    // the fader.
    m_volume->valueAfterSteps = volumeAfterSteps;
    m_volume->valueChanged = [this](double value) { editor().setVolume(qint32(value)); };
    m_volume->trackingChanged = trackingChanged;
}

void WsChannelStripView::addSwitches()
{
    m_mute = add(std::make_shared<WsMixerButtonCell>("MixerSwitchMuteTransp", std::vector {1, 0, 2}));
    m_mute->toolTip = tr("Mute");
    // Goes by the channel's state and leaves the cell alone; the switch changes when reloadData()
    // reads the new state.
    m_mute->action = [this](Click) { editor().setMuted(!channel()->isMuted()); };
    m_solo = add(std::make_shared<WsMixerButtonCell>("MixerSwitchSoloTransp", std::vector {1, 0, 2, 3}));
    m_solo->toolTip = tr("Solo");
    // An alternate click on a channel that is soloed already turns it off along with the others,
    // so no channel of the current node stays soloed.
    m_solo->action = [this](Click click) {
        editor().setSoloedExclusively(!channel()->isSoloed(), click == Click::Alternate);
    };
}

void WsChannelStripView::editName()
{
    // Leaves the number uncovered: of the 43 in height, 4 are taken off above and 17 below, which
    // makes a field 22 high.
    auto* field = editText(m_name->frame().adjusted(0, 4, 0, -numberHeight - 4), channel()->name(),
        [this](const QString& name) { editor().setName(name); });
    field->setFont(theme::font(11, true));
}

void WsChannelStripView::setSelected(bool isSelected)
{
    if (std::exchange(m_isSelected, isSelected) != isSelected)
        update();
}

// ---- What it shows ----

void WsChannelStripView::reloadData()
{
    const auto title = m_dataSource.channelStripTitle();
    m_setting->setTitle(title.isEmpty() ? tr("Setting") : title);
    m_setting->setState(title.isEmpty() ? Empty : Set);

    const auto instrument = channel()->currentPlugInForSlot(0);
    m_instrument->setTitle(instrument ? instrument->shortName() : QString());
    m_instrument->setState(!instrument ? Empty : instrument->isBypass() ? Set : Active);
    // An empty slot counts as loaded, so that only an instrument that is there can show as not
    // loaded.
    m_instrument->setPluginLoaded(!instrument || instrument->isLoaded());

    m_pan->setValue(channel()->intPan());
    m_volume->setValue(channel()->longVolume());
    m_mute->setState(channel()->isMuted());
    m_solo->setState(channel()->isSoloed());
    m_levels->setNumLevels(channel()->numLevels());
    m_name->show(channel()->name(), m_dataSource.numberString(), channel()->color());
    setAccessibleName(channel()->name());
}

// Goes by the number of bars that reloadData() has set. The clipping display gets the channel's
// own level, not the bar's, which ends at 1; otherwise it could never see one above full scale.
void WsChannelStripView::updateLevels()
{
    for (int i = 0; i < m_levels->numLevels(); ++i)
        if (const float level = channel()->levelAtIndex(i);
            m_levels->setLevelAndPeak(i, level, channel()->peakLevelAtIndex(i)))
            m_clip->setPeakValue(level);
}

// ---- Where it shows it ----

QSize WsChannelStripView::sizeHint() const { return {int(stripWidth), 260}; }

// Room that is left over stays above, so that the parts of all strips stand side by side.
void WsChannelStripView::layoutCells()
{
    // Hidden cells get a frame as well, and their heights still count below, so that faders and
    // switches line up across strips whichever parts are shown.
    const auto place = [](Cell& cell, double x, double y, QSizeF size, bool isShown = true) {
        cell.setFrame({QPointF(x, y), size});
        cell.setHidden(!isShown);
    };
    const bool isMaster = channel()->isMaster();
    const bool canSolo = !isMaster && !channel()->isBus();

    // At the preferred height of 260 the first part starts at y = 4; at 300 it starts at 44.
    double y = height() - sizeHint().height() + 4;
    place(*m_setting, partX, y, m_setting->size(), channel()->isSoftware());
    y += m_setting->size().height() + 1;
    place(*m_instrument, partX, y, m_instrument->size(), channel()->isSoftware());
    y += m_instrument->size().height() + 4;

    const double faderX = partX + m_levels->size().width() + 7;
    place(*m_clip, partX + 1, y, m_clip->size(), !isMaster);
    place(*m_levels, partX, y + m_clip->size().height() + 2, m_levels->size(), !isMaster);
    place(*m_pan, faderX - 2, y, m_pan->size(), !isMaster);
    y += m_pan->size().height() + 1;
    place(*m_volume, faderX, y, m_volume->size());
    y += m_volume->size().height() + 3;
    const double switchWidth = m_mute->size().width();
    // Where solo is hidden, mute moves right by half a switch, to the middle of the room for both.
    place(*m_mute, canSolo ? faderX : faderX + switchWidth / 2, y, m_mute->size());
    place(*m_solo, faderX + switchWidth, y, m_solo->size(), canSolo);
    // Placed from the bottom edge and not from y: at a height of 260 it starts at 213.
    place(*m_name, partX, height() - 4 - nameHeight, {partWidth, nameHeight});
}

void WsChannelStripView::drawBackground(QPainter& painter)
{
    painter.fillRect(rect(), theme::color(m_isSelected ? "selectedChannelStripColor" : "channelStripColor"));
    // Comes after the fill, which would cover it: a line one pixel wide that parts this strip from
    // the next.
    painter.fillRect(width() - 1, 0, 1, height(), theme::color("paneHeaderLineColor"));
}
