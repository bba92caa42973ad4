// Creates the parts of a channel strip, and handles user actions on them.
#include <QPainter>

#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsPanFormatter.h"
#include "corvina/Source/Mixer/Models/WsVolumeFormatter.h"
#include "corvina/Source/Mixer/Views/Strip/DrawnCell.h"
#include "corvina/Source/Mixer/Views/Strip/NameCell.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripEditor.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripSliderCell.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripView.h"
#include "corvina/Source/Mixer/Views/Strip/WsClipIndicatorCell.h"
#include "corvina/Source/Mixer/Views/Strip/WsEQThumbnailCell.h"
#include "corvina/Source/Mixer/Views/Strip/WsLevelIndicatorCell.h"
#include "corvina/Source/Mixer/Views/Strip/WsMixerPopUpButtonCell.h"
#include "corvina/Source/UI/Drawing/WsImageDrawing.h"
#include "corvina/Source/UI/Menus/WsRadioMenu.h"
#include "frameworks/Tessel/theme.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "platform/ui/TextField.h"

namespace {

using Slider = WsChannelStripSliderCell;

// How long a slot has to be held until its menu opens, in seconds. A second click within this time opens the plug-in's
// window.
constexpr double menuDelay = 0.25;

// The fader has one step for each pixel of its height.
double volumeAfterSteps(double volume, int steps)
{
    constexpr int lastPlace = 233;
    // Steps are counted in places of the fader, not in volume, so a step changes the volume by
    // different amounts along the scale. Ten steps up from place 230 would be 240 and stop at 233.
    const int place = PnEvent_AutomationToVolume233(qint32(volume)) + steps;
    return PnEvent_Volume233ToAutomation(std::clamp(place, 0, lastPlace));
}

class ExpressionFormatter : public Formatter {
public:
    QString stringForObjectValue(const QVariant& value) const override { return QString::number(value.toInt()); }
    QVariant getObjectValueForString(const QString& string) const override
    {
        // Larger numbers are limited rather than refused, so 200 becomes 127. Text that does not
        // start with a number gives an invalid value.
        return hasLeadingNumber(string) ? QVariant(std::clamp(leadingInteger(string), 0, 127)) : QVariant();
    }
};

// Volumes of sends, from 0 to 1, in dB.
class SendFormatter : public Formatter {
public:
    QString stringForObjectValue(const QVariant& value) const override
    {
        // The volume formatter works with whole numbers up to kPnVolumeMax, so 0.5 is shown as the
        // text for half of that.
        return m_volumes.stringForObjectValue(qint32(value.toDouble() * kPnVolumeMax));
    }
    QVariant getObjectValueForString(const QString& string) const override
    {
        const auto volume = m_volumes.getObjectValueForString(string);
        // An invalid result is passed on as it is. Dividing it would turn it into a valid 0 and
        // silence the send.
        return volume.isValid() ? QVariant(volume.toDouble() / kPnVolumeMax) : volume;
    }

private:
    const WsVolumeFormatter& m_volumes = WsVolumeFormatter::sharedFormatter();
};

void drawBadges(QPainter& painter, const DrawnCell& cell, const WsChannelStripDataSource& source)
{
    constexpr QSizeF size(18, 16);
    const auto& frame = cell.frame();
    // There is room for three badges, so further ones are left out.
    const int count = std::min(source.countOfBadges(), 3);
    for (int i = 0; i < count; ++i) {
        // In a cell 54 wide, one badge stands at 18, two at 0 and 36, and three at 0, 18 and 36.
        const double x = count == 1 ? std::round((frame.width() - size.width()) / 2)
            : count == 2            ? i * (frame.width() - size.width())
                                    : i * size.width();
        WsMixerResourceProvider::sharedInstance()
            .imageWithID(source.imageIDForBadgeAtIndex(i), cell.isHighlighted())
            .draw(painter, {frame.topLeft() + QPointF(x, 0), size});
    }
}

void drawIcon(QPainter& painter, const DrawnCell& cell, const WsChannelStripDataSource& source)
{
    const auto icon = Picture::file(source.iconImagePath());
    // The icon fills the cell as far as its proportions allow. A picture of 128 by 64 in a cell of
    // 32 by 32 becomes 32 by 16 and, once centered, starts 8 pixels down.
    QRectF target(QPointF(), QSizeF(icon.size()).scaled(cell.frame().size(), Qt::KeepAspectRatio));
    target.moveCenter(cell.frame().center());
    icon.draw(painter, target);
}

void drawFrame(QPainter& painter, const QRectF& frame, double width)
{
    painter.setPen(QPen(WsMixerResourceProvider::sharedInstance().colorWithID(MixerColor::DropGuide), width,
        Qt::SolidLine, Qt::SquareCap, Qt::MiterJoin));
    painter.setBrush(Qt::NoBrush);
    // A pen paints half of its width on each side of the line, so the rectangle shrinks by that
    // half to keep the whole line inside the frame.
    painter.drawRect(frame.adjusted(width / 2, width / 2, -width / 2, -width / 2));
}

}  // namespace

WsChannelStripView::WsChannelStripView(const std::shared_ptr<WsChannelStripDataSource>& dataSource, QWidget* parent)
    : CellView(parent), m_dataSource(dataSource)
{
    // The parts have to exist before reloadData, because the update functions use them without
    // checking. The inserts and sends of the slots are not created here but by updateInserts and
    // updateSends, which reloadData calls.
    addLabels();
    addSliders();
    addSlots();
    addSwitches();
    m_name = add(std::make_shared<NameCell>());
    m_name->action = [this](Click) { editName(); };

    m_libraryIndicator = addOverlay(std::make_shared<DrawnCell>([](QPainter& painter, const DrawnCell& cell) {
        constexpr WsImageSegments caps {6, 6};
        drawThreeSegmentsInRect(painter,
            WsMixerResourceProvider::sharedInstance().imageWithID(MixerImage::LibraryIndicator), cell.frame(), caps);
    }));
    // One cell serves all kinds of drop guides. It looks up the kind while drawing, with a thicker
    // line for settings and instruments than for plug-ins.
    m_dropGuide = addOverlay(std::make_shared<DrawnCell>([this](QPainter& painter, const DrawnCell& cell) {
        const bool isForFiles = m_shownDropGuide == DropGuide::Setting || m_shownDropGuide == DropGuide::Instrument;
        drawFrame(painter, cell.frame(), isForFiles ? 2 : 1);
    }));
    m_keyRing = addOverlay(std::make_shared<DrawnCell>([](QPainter& painter, const DrawnCell& cell) {
        painter.setPen(QPen(theme::color("paneFocusColor"), 2));
        // Moves the line back in by the pixel that layOutKeyRing added around the cell.
        painter.drawRoundedRect(cell.frame().adjusted(1, 1, -1, -1), 2, 2);
    }));
    reloadData();
    // Hides missing parts from screen readers, too, which also read strips that were never drawn.
    QCoreApplication::postEvent(this, new QEvent(QEvent::LayoutRequest));
}

template <typename T>
std::shared_ptr<T> WsChannelStripView::addPart(const QString& name, std::shared_ptr<T> part)
{
    // The name also decides whether the keys can reach the part, since cellsForKeys leaves out
    // cells without one.
    part->accessibleName = name;
    return add(std::move(part));
}

std::shared_ptr<DrawnCell> WsChannelStripView::addText(std::function<QString()> text)
{
    // The text is asked for at each drawing, not stored, so a changed label only has to be
    // redrawn. These cells get no accessible name, which keeps them out of the order of the keys.
    return add(std::make_shared<DrawnCell>([text = std::move(text)](QPainter& painter, const DrawnCell& cell) {
        painter.setFont(theme::font(9, true));
        painter.setPen(WsMixerResourceProvider::sharedInstance().colorWithID(MixerColor::StripTitle));
        painter.drawText(cell.frame(), Qt::AlignCenter,
            painter.fontMetrics().elidedText(text(), Qt::ElideRight, int(cell.frame().width())));
    }));
}

void WsChannelStripView::addLabels()
{
    // The badges and the icon also read the data source while drawing, which is why their update
    // functions just ask for a redraw.
    m_badges = add(std::make_shared<DrawnCell>(
        [this](QPainter& painter, const DrawnCell& cell) { drawBadges(painter, cell, *m_dataSource); }));
    m_icon = add(std::make_shared<DrawnCell>(
        [this](QPainter& painter, const DrawnCell& cell) { drawIcon(painter, cell, *m_dataSource); }));
    m_MIDIOutputLabel = addText([] { return tr("MIDI Out."); });
    m_expressionLabel = addText([] { return tr("Expression"); });
    m_insertsLabel = addText([] { return tr("Inserts"); });
    m_sendsLabel = addText([] { return tr("Sends"); });
    m_ioLabel = addText([] { return tr("I/O"); });
    m_label = addText([this] { return m_dataSource->labelAbbreviated(true); });
    // Blank until updateLatency has fetched a first value. After that, 5.84 shows as 5.8 ms.
    m_latency = addText([this] { return m_msecLatency ? tr("%1 ms").arg(*m_msecLatency, 0, 'f', 1) : QString(); });
}

// ---- Settings, plug-ins, sends, input and output ----

void WsChannelStripView::addSlots()
{
    m_setting = addPart(tr("Channel Strip Setting"), std::make_shared<WsMixerButtonCell>());
    // The delay leaves time to tell a short click, which selects for the library, from holding the
    // button, which opens the menu. updateInsert passes the same delay on to slots with a loaded
    // plug-in.
    m_setting->leftClickDelay = menuDelay;
    m_setting->alternateAction = [this] {
        // A strip that is not selected keeps its selection state here: its menu opens without
        // moving the library's indicator.
        if (m_isSelected)
            selectForLibrary({LibraryIndicator::Setting});
        editor().showChannelStripMenuForViewAtPoint(this, m_setting->frame().bottomLeft().toPoint() + QPoint(0, 4));
    };
    // Holding the button and the alternate click do the same, so the action gets a copy of that
    // function.
    m_setting->action = [open = m_setting->alternateAction](Click) { open(); };
    m_setting->shortClickAction = [this] { selectForLibrary({LibraryIndicator::Setting}); };

    m_eq = addPart(tr("Equalizer"), std::make_shared<WsEQThumbnailCell>());
    m_eq->toolTip = tr("Equalizer");
    m_eq->doubleAction = [this] {
        // May add an equalizer to the channel. If that fails, the result is noSlot and no window
        // opens.
        const int slot = editor().slotForEQCreateIfMissing();
        if (slot != WsAbstractChannel::noSlot)
            editor().openPlugIn(slot);
    };

    // The slot is looked up when the drag starts, because the equalizer can move to another slot
    // after this part was created.
    m_eq->dragAction = [this] { startDraggingInsertForSlot(m_dataSource->slotForEQ()); };

    // The instrument is always slot 0. It is made like an insert and so has the same menu, bypass,
    // drag and library actions.
    m_instrument = add(newInsert(0, tr("Instrument")));
    m_input = addPart(tr("Input"), std::make_shared<WsMixerPopUpButtonCell>());
    // Menus are built when they are opened, so they show the choices of that moment.
    m_input->menu = [this] { return editor().inputMenu(); };
    m_output = addPart(tr("Output"), std::make_shared<WsMixerPopUpButtonCell>());
    m_output->menu = [this] { return editor().outputMenu(); };
    m_output->doubleAction = [this] {
        // A missing output or a negative index means that there is nothing to jump to.
        if (const auto output = m_dataSource->getOutputIndex(); output && output->index >= 0)
            emit jumpWanted(output->index, output->isBus);
    };
    m_MIDIOutputPort = addPart(tr("MIDI Output Port"), std::make_shared<WsMixerPopUpButtonCell>());
    m_MIDIOutputPort->menu = [this] { return editor().MIDIOutputPortMenu(); };
    m_MIDIOutputChannel = addPart(tr("MIDI Output Channel"), std::make_shared<WsMixerPopUpButtonCell>());
    m_MIDIOutputChannel->menu = [this] { return editor().MIDIOutputChannelMenu(); };
}

std::shared_ptr<WsMixerButtonCell> WsChannelStripView::newInsert(int slot, const QString& name)
{
    const auto insert = std::make_shared<WsMixerButtonCell>();
    insert->accessibleName = name;
    // The slot number stays right for the life of the cell, since updateInserts adds and removes
    // cells only at the end. The cell is captured as a plain pointer, because a shared one inside
    // its own action would keep it alive forever.
    insert->action = [this, slot, insert = insert.get()](Click) {
        WsMixerPopUpButtonCell::popUp(editor().plugInMenuForSlot(slot), *insert);
    };
    insert->alternateAction = [this, slot] {
        // Does nothing for an empty slot, which has no plug-in to bypass.
        if (const auto plugIn = m_dataSource->currentPlugInForSlot(slot))
            editor().setBypassedForPlugInInSlot(!plugIn->isBypass(), slot);
    };
    // updateInsert turns the double click on only while a plug-in is loaded.
    insert->doubleAction = [this, slot] { editor().togglePlugIn(slot); };
    insert->dragAction = [this, slot] { startDraggingInsertForSlot(slot); };
    insert->shortClickAction = [this, slot] { selectForLibrary({LibraryIndicator::PlugIn, slot}); };
    return insert;
}

WsChannelStripView::Send WsChannelStripView::newSend(int slot)
{
    // The cells are only made here. updateSends adds them to the view, and like the inserts they
    // keep their slot number for life.
    const auto output = std::make_shared<WsMixerPopUpButtonCell>();
    output->accessibleName = tr("Send %1").arg(slot + 1);
    output->menu = [this, slot] { return editor().sendMenuForSlot(slot); };
    output->alternateAction = [this, slot] {
        // A send without a bus has nothing to mute, so the alternate click is ignored.
        if (m_dataSource->sendOutputIndexForSlot(slot) >= 0)
            editor().setSendMuted(!m_dataSource->sendIsMutedForSlot(slot), slot);
    };
    output->doubleAction = [this, slot] {
        if (const auto bus = m_dataSource->sendOutputIndexForSlot(slot); bus >= 0)
            emit jumpWanted(bus, true);
    };

    // Static, so that one formatter serves the knobs of all strips and outlives them.
    static const SendFormatter sendFormatter;
    const auto volume = std::make_shared<Slider>(Slider::SmallKnob, 0, 1, sendFormatter);
    volume->accessibleName = tr("Send %1 Amount").arg(slot + 1);
    volume->toolTip = tr("Send Amount");
    volume->valueIncrement = 0.01;
    volume->valueChanged = [this, slot](double value) {
        // If the editor does not take the value, the send keeps showing its name and the timer is
        // left alone.
        if (!editor().setSendVolumeForSlot(float(value), slot))
            return;
        // All sends show their names again shortly after the last change.
        m_sendShowsVolumeMask |= 1U << slot;
        updateSendForSlot(slot);
        // Cancelling first starts the 1.5 seconds again with each change. While a knob is being
        // turned, the names therefore stay away.
        m_delayed.cancel("hideSendVolume");
        m_delayed.perform("hideSendVolume", 1.5, [this] {
            m_sendShowsVolumeMask = 0;
            updateSends();
        });
    };
    volume->trackingChanged = [this, slot](bool isTracking) {
        if (isTracking)
            return editor().startTrackingSendVolumeForSlot(slot);
        editor().stopTracking();
        // Shows the value from the data source once the drag is over, in case it was changed
        // elsewhere meanwhile.
        updateSendForSlot(slot);
    };
    return {output, volume};
}

// ---- Fader, knobs and switches ----

void WsChannelStripView::addSliders()
{
    // After a drag, show changes that were made elsewhere in the meantime.
    const auto tracking = [this](void (WsChannelStripEditor::*start)(), void (WsChannelStripView::*refresh)()) {
        // The returned function holds two member pointers: the one that starts tracking in the
        // editor, and the one that refreshes the slider afterwards. The editor is asked for at
        // each call, not kept.
        return [this, start, refresh](bool isTracking) {
            if (isTracking)
                return (editor().*start)();
            editor().stopTracking();
            (this->*refresh)();
        };
    };
    static const ExpressionFormatter expressionFormatter;
    m_expression = addPart(tr("Expression"), std::make_shared<Slider>(Slider::Knob, 0, 127, expressionFormatter));
    m_expression->toolTip = tr("Current MIDI Expression value received by the channel strip.");
    m_expression->alternateValue = 127;
    m_expression->showsMuteAtMinValue = true;
    // The slider works with doubles and the channel with whole numbers, so fractions are cut off
    // here, as they are for pan and volume.
    m_expression->valueChanged = [this](double value) { editor().setExpression(int(value)); };
    m_expression->trackingChanged =
        tracking(&WsChannelStripEditor::startTrackingExpressionValue, &WsChannelStripView::updateExpression);

    m_levels = addPart(tr("Level"), std::make_shared<WsLevelIndicatorCell>());
    // The clip indicator is filled together with the levels, by updateLevels.
    m_clip = addPart(tr("Clipping"), std::make_shared<WsClipIndicatorCell>());
    m_clip->toolTip = tr("Clipping");

    m_pan = addPart(tr("Pan"), std::make_shared<Slider>(Slider::Knob, -64, 63, WsPanFormatter::sharedFormatter()));
    m_pan->toolTip = tr("Pan");
    m_pan->trackingDivisor = 2;
    m_pan->showsSign = true;
    // Read once, when the strip is created, and so is the alternate volume below. The alternate
    // values of the sends are read again at each update.
    m_pan->alternateValue = m_dataSource->alternatePan();
    m_pan->valueChanged = [this](double value) { editor().setPan(int(value)); };
    m_pan->trackingChanged = tracking(&WsChannelStripEditor::startTrackingPan, &WsChannelStripView::updatePan);

    m_volume = addPart(tr("Volume"),
        std::make_shared<Slider>(Slider::Fader, 0, kPnVolumeMax, WsChannelStripVolumeFormatter::sharedFormatter()));
    m_volume->toolTip = tr("Volume");
    m_volume->alternateValue = m_dataSource->alternateVolume();
    // Replaces steps of equal size, because the fader's places are not evenly spread over the
    // volume.
    m_volume->valueAfterSteps = volumeAfterSteps;
    m_volume->valueChanged = [this](double value) { editor().setVolume(qint32(value)); };
    m_volume->trackingChanged = tracking(&WsChannelStripEditor::startTrackingVolume, &WsChannelStripView::updateVolume);
}

void WsChannelStripView::addSwitches()
{
    const auto add = [this](const QString& name, MixerImage image, std::vector<int> states) {
        // The same text serves as the tool tip and as the name for screen readers and keys.
        auto button = addPart(name, std::make_shared<WsMixerButtonCell>(image, std::move(states)));
        button->toolTip = name;
        return button;
    };
    m_mute = add(tr("Mute"), MixerImage::MuteButton, {1, 0, 2});
    m_mute->stateNames = {tr("Off"), tr("On")};
    // The new state is derived from the channel, not from the button. The button itself changes
    // when updateMute is called.
    m_mute->action = [this](Click) { editor().setMuted(!m_dataSource->isMuted()); };
    m_solo = add(tr("Solo"), MixerImage::SoloButton, {1, 0, 2, 3});
    m_solo->stateNames = m_mute->stateNames;
    // A click passes false and the alternate click true as the exclusive flag. Both turn solo off
    // if it is on.
    m_solo->action = [this](Click) { editor().setSoloedExclusively(!m_dataSource->isSoloed(), false); };
    m_solo->alternateAction = [this] { editor().setSoloedExclusively(!m_dataSource->isSoloed(), true); };
    m_format = add(tr("Channels"), MixerImage::FormatButton, {1, 0, 2, 3, 4});
    // The order follows the state that updateChannels sets: 0 for mono and 1 for stereo.
    m_format->stateNames = {tr("Mono"), tr("Stereo")};
    // Two channels become one, and any other number becomes two.
    m_format->action = [this](Click) { editor().setNumChannels(m_dataSource->numChannels() == 2 ? 1 : 2); };
    m_removeAux = add(tr("Remove multi-output Aux"), MixerImage::MinusButton, {0, 1});
    // The buttons for adding and removing an Aux are momentary, as they start an action and have
    // no lasting state to show.
    m_removeAux->isMomentary = true;
    m_removeAux->action = [this](Click) { editor().deleteMultiOutputAux(); };
    m_addAux = add(tr("Add multi-output Aux"), MixerImage::PlusButton, {0, 1});
    m_addAux->isMomentary = true;
    m_addAux->action = [this](Click) { editor().createMultiOutputAux(); };
}

void WsChannelStripView::editName()
{
    // The line of the name is given relative to its cell, so it is moved to the cell's place in
    // the view. The 2 pixels on each side make room for the frame of the field.
    auto* field = editText(m_name->nameLine().translated(m_name->frame().topLeft()).adjusted(-2, -2, 2, 2),
        m_dataSource->name(), [this](const QString& name) { editor().setName(name); });
    field->setAccessibleName(tr("Name"));
    field->setFont(theme::font(10, true));
}
