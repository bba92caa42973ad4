/*
 * Computes where the parts of a strip go, draws its background, and handles mouse presses, drop
 * guides and the library indicator. One pass from top to bottom, layOut, does the arithmetic and
 * hands each frame to a callback: sizeHint passes an empty one to get the height, layoutCells
 * passes one that moves and hides the cells. Both therefore agree on the geometry as long as they
 * share that pass. The height is cached in m_height until partsDidChange clears it. A mouse press
 * also records whether the strip was selected, which selectForLibrary reads when the click reaches
 * a part.
 */
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripView.h"

#include <QFontMetrics>
#include <QMouseEvent>
#include <QPainter>
#include <algorithm>
#include <cmath>
#include <utility>

#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Views/Strip/DrawnCell.h"
#include "corvina/Source/Mixer/Views/Strip/NameCell.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripEditor.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripSliderCell.h"
#include "corvina/Source/Mixer/Views/Strip/WsClipIndicatorCell.h"
#include "corvina/Source/Mixer/Views/Strip/WsEQThumbnailCell.h"
#include "corvina/Source/Mixer/Views/Strip/WsLevelIndicatorCell.h"
#include "corvina/Source/Mixer/Views/Strip/WsMixerPopUpButtonCell.h"
#include "frameworks/Tessel/theme.h"

using namespace ChannelStripVisible;

namespace {

constexpr double stripWidth = 68;
constexpr double edge = 3;  // space above and below the parts
constexpr double rowWidth = 60;
constexpr double rowHeight = 17;
// (68 - 60) / 2 = 4, which leaves equal margins on both sides of a row.
constexpr double left = (stripWidth - rowWidth) / 2;

}  // namespace

WsChannelStripView::~WsChannelStripView() = default;

// ---- Set by the mixer ----

void WsChannelStripView::setVisibleMask(quint32 mask)
{
    if (std::exchange(m_visibleMask, mask) == mask)
        return;
    partsDidChange();
    updateEQ();
    updateLatency();
}

void WsChannelStripView::setNumShownPlugInSlots(int count)
{
    // Raised to the minimum before the comparison, so that going from 2 to 0 or 1 counts as no
    // change and updates nothing.
    count = std::max(count, 2);
    if (std::exchange(m_numShownPlugInSlots, count) != count)
        updateInserts();
}

void WsChannelStripView::setNumShownSendSlots(int count)
{
    count = std::max(count, 2);
    if (std::exchange(m_numShownSendSlots, count) != count)
        updateSends();
}

// Zero marks the cached height as unknown. It has to be cleared before Qt is told of the new
// geometry, as Qt then asks sizeHint again and would otherwise get the old height.
void WsChannelStripView::partsDidChange()
{
    m_height = 0;
    updateGeometry();
    setNeedsLayout();
}

// ---- Layout of the parts ----

QSize WsChannelStripView::sizeHint() const
{
    // A dry run: the callback ignores the frames, and just the lower end is used. It starts at the
    // upper edge and adds the lower one, and a fraction is rounded up so that the last part is not
    // cut off.
    if (m_height == 0)
        m_height = int(std::ceil(layOut(edge, [](Cell&, const QRectF&, bool) {}) + edge));
    return {int(stripWidth), m_height};
}

// Lays out first, so that the frame reflects the present mask, slots and height even if a
// requested layout has not run yet. A master strip hides its meter, but the meter still gets a
// frame.
QRectF WsChannelStripView::levelMeterFrame()
{
    layoutCells();
    return m_levels->frame();
}

// Extra space is at the top, so that the parts of all strips are aligned.
void WsChannelStripView::layoutCells()
{
    // With a height of 500 and a size hint of 460, the parts start at 43 instead of 3, so all of
    // them move down by 40 and the lower edge stays the same.
    layOut(height() - sizeHint().height() + edge, [](Cell& cell, const QRectF& frame, bool isShown) {
        cell.setFrame(frame);
        cell.setHidden(!isShown);
    });
    // These come after the parts because they are built from the frames, and for the library
    // indicator also the hidden state, that the pass above has just set.
    layOutLibraryIndicator();
    layOutDropGuide();
    layOutKeyRing();
}

// Reserved sections determine the positions; visible sections determine which parts exist.
double WsChannelStripView::layOut(double y, const Place& place) const
{
    const quint32 reserved = m_visibleMask;
    const quint32 shown = effectiveVisibleMask();
    const auto type = m_dataSource->type();
    const double textHeight = QFontMetrics(theme::font(9, true)).height();
    // The callback also gets hidden parts, so that it can hide them. The position advances if the
    // mixer's mask has the section, even if this type of channel lacks it. One common bit is
    // enough: a label for Input | Output takes space if either is in the mask.
    const auto text = [&](Cell& cell, quint32 sections, bool isShown = true) {
        place(cell, {left, y + 1, rowWidth, textHeight}, isShown && shown & sections);
        y += reserved & sections ? textHeight + 2 : 0;
    };
    const auto row = [&](Cell& cell, quint32 sections, bool isShown = true) {
        place(cell, {left, y, rowWidth, rowHeight}, isShown && shown & sections);
        y += reserved & sections ? rowHeight : 0;
    };
    // The left side is rounded to a whole number: a width of 54 gives 7, and a width of 53 gives 8
    // rather than 7.5.
    const auto centred = [](double top, QSizeF size) {
        return QRectF(QPointF(std::round((stripWidth - size.width()) / 2), top), size);
    };

    place(*m_badges, {8, y + 7, stripWidth - 16, 16}, shown & Badges);
    y += reserved & Badges ? 30 : 0;
    place(*m_icon, centred(y, {54, 54}), shown & Icon);
    y += reserved & Icon ? 57 : 0;

    // Other types of channel hide these three parts but still advance past them, which keeps the
    // sections below at the same height as on an external instrument.
    const bool hasMIDIOutput = type == WsChannelType::ExternalInstrument;
    text(*m_MIDIOutputLabel, MIDIOutput, hasMIDIOutput);
    row(*m_MIDIOutputPort, MIDIOutput, hasMIDIOutput);
    row(*m_MIDIOutputChannel, MIDIOutput, hasMIDIOutput);

    text(*m_expressionLabel, Expression);
    place(*m_expression, centred(y, m_expression->size()), shown & Expression);
    y += reserved & Expression ? m_expression->size().height() + 3 : 0;

    // The setting button depends on no section of the mask. A master strip hides it but keeps its
    // 21 pixels.
    place(*m_setting, {left, y + 2, rowWidth, rowHeight}, !isMaster());
    y += rowHeight + 4;
    place(*m_eq, centred(y + 2, m_eq->size()), shown & EQ);
    y += reserved & EQ ? m_eq->size().height() + 2 : 0;

    // The rows cover the slots that this strip has, and the rest is added as blank space. With 5
    // slots shown in the mixer and 3 here, that is 2 * 17 = 34 pixels.
    text(*m_insertsLabel, Inserts);
    for (const auto& insert : m_inserts)
        row(*insert, Inserts);
    // Other strips may have more slots.
    y += reserved & Inserts ? (m_numShownPlugInSlots - int(m_inserts.size())) * rowHeight : 0;

    text(*m_sendsLabel, Sends);
    for (int slot = 0; slot < int(m_sends.size()); ++slot) {
        const auto& send = m_sends[size_t(slot)];
        // A negative index means that the slot has no destination. Its button stays, but there is
        // no volume to show beside it.
        const bool isUsed = m_dataSource->sendOutputIndexForSlot(slot) >= 0;
        place(*send.volume, {QPointF(left + 44, y + 1), send.volume->size()}, shown & Sends && isUsed);
        place(*send.output, {left, y, 43, rowHeight}, shown & Sends);
        y += reserved & Sends ? rowHeight : 0;
    }

    text(*m_ioLabel, Input | Output);
    // Placed without advancing, because the input in the next line goes to the same spot and
    // reserves the row for both.
    place(*m_instrument, {left, y, rowWidth, rowHeight}, shown & Input && hasInstrumentSlot());
    row(*m_input, Input, hasInputStream(type));
    row(*m_output, Output);
    y += reserved & (Input | Output) ? 1 : 0;
    text(*m_label, Label);

    y = layOutFader(y + 1, place);
    text(*m_latency, Latency);
    return layOutName(y, place);
}

// No section of the mask applies here, so these parts take up space on all strips. Parts that a
// type lacks are hidden but still count towards the height, which keeps faders and switches level
// across the mixer.
double WsChannelStripView::layOutFader(double y, const Place& place) const
{
    const auto type = m_dataSource->type();
    const auto placeAt = [&](Cell& cell, double x, double top, QSizeF size, bool isShown = true) {
        place(cell, {{x, top}, size}, isShown);
    };
    const bool hasLevels = !isMaster();
    const bool canSolo = !isMaster() && type != WsChannelType::Bus;
    const double switchWidth = m_mute->size().width();

    placeAt(*m_clip, left + 1, y + 2, m_clip->size(), hasLevels);
    placeAt(*m_levels, left, y + m_clip->size().height() + 4, m_levels->size(), hasLevels);
    // The meter stands to the left of the pan knob and the fader and does not advance y. Without a
    // meter, 8 pixels take the place of its width, so the fader of a master starts at 4 + 8 + 7 =
    // 19.
    const double x = left + (hasLevels ? m_levels->size().width() : 8);
    placeAt(*m_pan, x + 5, y + 2, m_pan->size(), hasLevels);
    y += m_pan->size().height() + 3;
    placeAt(*m_volume, x + 7, y, m_volume->size());
    y += m_volume->size().height() + 3;
    // Without a solo switch, mute moves right by half its width, to the middle of the space for
    // two. With a width of 20 that is 10 pixels.
    placeAt(*m_mute, canSolo ? x + 7 : x + 7 + std::round(switchWidth / 2), y, m_mute->size());
    placeAt(*m_solo, x + 7 + switchWidth, y, m_solo->size(), canSolo);
    y += m_mute->size().height() + 1;

    const bool isInstrument = type == WsChannelType::Instrument;
    const bool hasFormat = hasInputStream(type) || type == WsChannelType::Bus;
    placeAt(*m_format, left, y, m_format->size(), hasFormat);
    const double auxX = left + m_format->size().width() + 3;
    placeAt(*m_removeAux, auxX, y, m_removeAux->size(), isInstrument && m_dataSource->canDeleteMultiOutputAux());
    // Keeps its place to the right of the remove button even if that one is hidden, so it does not
    // jump when the first aux is added.
    placeAt(*m_addAux, auxX + m_removeAux->size().width(), y, m_addAux->size(),
        isInstrument && m_dataSource->canCreateMultiOutputAux());
    return y + m_format->size().height() + 2;
}

double WsChannelStripView::layOutName(double y, const Place& place) const
{
    const quint32 shown = effectiveVisibleMask();
    // Taken from the reserved mask, so the number stays on the second line if this type of channel
    // shows no name.
    const bool hasBoth = m_visibleMask & Name && m_visibleMask & Number;
    if (!(m_visibleMask & (Name | Number))) {
        place(*m_name, {}, false);
        return y;
    }
    const double textHeight = QFontMetrics(theme::font(9, true)).height();
    const QRectF line(5, 0, stripWidth - 10, textHeight);
    const double numberTop = hasBoth ? textHeight + 2 : 0;
    // The lines are relative to the cell, and an empty rectangle stands for a line that is not
    // shown. This also runs in the dry run of sizeHint, which does no harm because the lines do
    // not depend on y.
    m_name->setLines(shown & Name ? line : QRectF(), shown & Number ? line.translated(0, numberTop) : QRectF());
    place(*m_name, {0, y + 2, stripWidth, numberTop + textHeight}, true);
    return y + numberTop + textHeight + (hasBoth ? 3 : 4);
}

// ---- Drop guide ----

void WsChannelStripView::setDropGuide(DropGuide guide)
{
    if (std::exchange(m_shownDropGuide, guide) != guide)
        setNeedsLayout();
}

// Before and After are lines one pixel wide at the sides of the strip; the other guides surround
// the part that would take the drop.
void WsChannelStripView::layOutDropGuide()
{
    QRectF frame = rect();
    switch (m_shownDropGuide) {
    case DropGuide::None:
        break;
    case DropGuide::Before:
        frame.setWidth(1);
        break;
    case DropGuide::After:
        frame.setLeft(frame.right() - 1);
        break;
    // One frame from the setting button down to the last plug-in slot, or around the button alone
    // if no slots are visible.
    case DropGuide::Setting:
        frame = m_setting->frame();
        if (effectiveVisibleMask() & Inserts && !m_inserts.empty())
            frame |= m_inserts.back()->frame();
        frame.adjust(-2, -2, 2, 2);
        break;
    case DropGuide::Instrument:
        frame = insertForSlot(0)->frame().adjusted(-2, -2, 2, 2);
        break;
    case DropGuide::PlugIn:
        frame = plugInDropFrame();
        break;
    }
    m_dropGuide->setFrame(frame);
    m_dropGuide->setHidden(m_shownDropGuide == DropGuide::None);
}

// ---- Appearance ----

void WsChannelStripView::setSelected(bool isSelected)
{
    if (std::exchange(m_isSelected, isSelected) == isSelected)
        return;
    // The cast is unchecked, so each cell added to this view must be a MixerCell.
    for (const auto& cell : cells())
        static_cast<MixerCell&>(*cell).setHighlighted(isSelected);
    update();
}

void WsChannelStripView::drawBackground(QPainter& painter)
{
    const auto& resources = WsMixerResourceProvider::sharedInstance();
    // A strip in the middle of a group draws neither edge, the first one just the left and the
    // last one just the right.
    const auto part = m_dataSource->groupingPart();
    painter.fillRect(rect(), resources.colorWithID(MixerColor::StripBackground, m_isSelected));
    // Grouped strips have no border between them.
    if (part == WsGroupingPart::None || part == WsGroupingPart::First)
        painter.fillRect(0, 0, 1, height(), resources.colorWithID(MixerColor::LeftEdge, m_isSelected));
    if (part == WsGroupingPart::None || part == WsGroupingPart::Last)
        painter.fillRect(width() - 1, 0, 1, height(), resources.colorWithID(MixerColor::RightEdge));
}

// Qt moves the pixels without drawing, but the number of the strip may have changed.
void WsChannelStripView::moveEvent(QMoveEvent* /*event*/) { update(); }

// ---- Mouse ----

void WsChannelStripView::mousePressEvent(QMouseEvent* event)
{
    // A new press drops a selection that still waits from the previous click.
    m_delayed.cancel("selectForLibrary");
    // On macOS, Qt reports the Control key as MetaModifier, so a Control-click counts as a right
    // click there.
    const bool isRight = event->button() == Qt::RightButton
        || (event->button() == Qt::LeftButton && event->modifiers() & Qt::MetaModifier);
    // Must be stored before the signal and the handling of the click, since either can lead to the
    // strip being selected.
    m_wasSelectedBefore = m_isSelected;
    emit wasUsed();
    if (!isRight)
        return CellView::mousePressEvent(event);
    const auto cell = cellAt(event->position());
    // A right click on a button or the clip indicator acts like a click, or does nothing if it is
    // disabled. Elsewhere, also where there is no cell, it asks for the visibility menu.
    const bool isButton = std::dynamic_pointer_cast<WsMixerButtonCell>(cell) || cell == m_clip;
    if (!isButton)
        emit visibilityMenuWanted(event->globalPosition().toPoint());
    else if (cell->isEnabled())
        cell->click();
}

void WsChannelStripView::mouseDoubleClickEvent(QMouseEvent* event)
{
    // Qt reports the second press of a double click as this event instead of a press, so the
    // waiting selection has to be cancelled here too.
    m_delayed.cancel("selectForLibrary");
    CellView::mouseDoubleClickEvent(event);
}

// ---- Library indicator ----

void WsChannelStripView::setShowsLibraryIndicator(bool shows)
{
    if (std::exchange(m_showsLibraryIndicator, shows) != shows)
        setNeedsLayout();
}

void WsChannelStripView::layOutLibraryIndicator()
{
    const auto indicator = m_showsLibraryIndicator ? m_dataSource->getLibraryIndicator() : std::nullopt;
    // Null if the slot is not shown. Together with the check for a hidden part, this keeps the
    // frame from surrounding something invisible.
    const auto marked = !indicator                           ? nullptr
        : indicator->type == LibraryIndicator::Setting ? m_setting
                                                       : insertForSlot(indicator->slot);
    const bool isShown = marked && !marked->isHidden();
    if (isShown)
        m_libraryIndicator->setFrame(marked->frame().adjusted(-2, -2, 2, 1));
    m_libraryIndicator->setHidden(!isShown);
}

// Clicking an item that the library can show marks it. On a strip that was not selected, this waits for a possible
// second click, which opens a window and marks nothing.
void WsChannelStripView::selectForLibrary(LibraryIndicator indicator)
{
    // m_isSelected alone is not enough, as the press that led here may have selected the strip in
    // the meantime.
    if (m_isSelected && m_wasSelectedBefore)
        return editor().setLibraryIndicator(indicator);
    // The name must match the one that the mouse handlers cancel. The strip asks to be selected
    // before the indicator is set.
    m_delayed.perform("selectForLibrary", 0.25, [this, indicator] {
        emit selectionWanted();
        editor().setLibraryIndicator(indicator);
    });
}

bool WsChannelStripView::canShowInLibrary(LibraryIndicator indicator) const
{
    if (indicator.type == LibraryIndicator::Setting)
        return !isMaster();
    // An empty slot, or a plug-in that is not loaded, cannot be marked, so moving the indicator
    // skips it.
    const auto plugIn = m_dataSource->currentPlugInForSlot(indicator.slot);
    return plugIn && plugIn->isLoaded();
}

// The order from the top: the instrument, the setting, and the plug-in slots.
bool WsChannelStripView::moveLibraryIndicator(int direction)
{
    const auto present = m_dataSource->getLibraryIndicator();
    if (!present)
        return false;
    const int base = m_dataSource->plugInSlotBase();
    std::vector<LibraryIndicator> all;
    if (hasInstrumentSlot())
        all.push_back({LibraryIndicator::PlugIn, 0});
    all.push_back({LibraryIndicator::Setting});
    for (int slot = 0; slot < int(m_inserts.size()); ++slot)
        all.push_back({LibraryIndicator::PlugIn, base + slot});

    const int count = int(all.size());
    // If the present item is not in the list, the search returns the end, and the remainder turns
    // that into 0, the first item. The list is never empty, as it has at least the setting.
    const int start = int(std::ranges::find(all, *present) - all.begin()) % count;
    for (int step = 1; step < count; ++step) {
        // Adding step * count keeps the sum from going negative, and the remainder wraps around at
        // the ends. With 4 items, going up from the first gives (0 - 1 + 4) % 4 = 3, the last. The
        // loop ends before it returns to the start, so the result is false if no other item can be
        // shown.
        const auto next = all[size_t((start + direction * step + step * count) % count)];
        if (!canShowInLibrary(next))
            continue;
        editor().setLibraryIndicator(next);
        return true;
    }
    return false;
}
