/*
 * Draws processor load on the left, memory load on the right and the last MIDI message or the word
 * "Panic" between them. Notifications drive it: each handler turns what it is told into ready
 * texts or tick counts, stores them and asks for a repaint, and paintEvent() draws from this
 * stored state. Two single-shot timers end the display of a message and of a panic. A click in the
 * middle sends a command; the word appears when the panic notification arrives, not through the
 * click itself.
 */
#include "corvina/Source/Controllers/Window/WsMeterView.h"

#include <QAction>
#include <QMouseEvent>
#include <QPainter>
#include <cmath>
#include <utility>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/MainMenu.h"
#include "corvina/Source/Controllers/WsLoadInfo.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "frameworks/Tessel/theme.h"
#include "platform/midi/Midi.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/model/values/NoteFormatter.h"
#include "platform/ui/Commands.h"

namespace {

constexpr int ticksAtFullLoad = 22;
constexpr int firstRedTick = 18;
constexpr double overload = 0.8;
constexpr int sideWidth = 50;  // width of the bars on each side; the area between them can be clicked
constexpr QSize glyphSize(8, 8);
constexpr int topOfParts = 13;
constexpr QColor lightTick(170, 170, 170);
constexpr QColor darkTick(85, 85, 85);

void drawTick(QPainter& painter, double x, const QColor& color)
{
    painter.fillRect(QRectF(x, topOfParts, 1, 8), color);
}

void drawShadowedText(QPainter& painter, const QPointF& baseline, const QString& text, const QColor& color)
{
    // The dark copy lies one pixel higher and is drawn first, so the text covers most of it.
    painter.setPen(QColor(13, 12, 12));
    painter.drawText(baseline - QPointF(0, 1), text);
    painter.setPen(color);
    painter.drawText(baseline, text);
}

// Index in the picture of symbols; -1 for none.
int glyphOf(uint8_t status)
{
    // The results are distances in pixels from the top of the picture, where each symbol is 8
    // pixels high; drawMessage() uses them as they are.
    switch (midi::kindOf(status)) {
    case midi::NoteOff:
    case midi::NoteOn:
    case midi::KeyPressure: return 0;
    case midi::ProgramChange: return 8;
    case midi::ControlChange: return 16;
    case midi::ChannelPressure: return 32;
    case midi::PitchBend: return 40;
    default: return status >= midi::SysEx ? 48 : -1;
    }
}

bool isHeldNote(const MIDIActivity& activity)
{
    // In MIDI, a note-on with velocity 0 means that the key was released.
    return midi::kindOf(activity.mb0) == midi::NoteOn && activity.mb2 != 0;
}

}  // namespace

WsMeterView::WsMeterView(const WsMainWindowController& controller, QWidget* parent)
    : QWidget(parent), m_controller(controller)
{
    setFixedSize(sizeHint());
    setAccessibleName(tr("Activity"));
    m_midiTimer.setSingleShot(true);
    m_midiTimer.setInterval(std::chrono::seconds(1));
    m_midiTimer.callOnTimeout(this, [this] {
        m_message = {};
        update();
    });
    m_panicTimer.setSingleShot(true);
    m_panicTimer.setInterval(std::chrono::seconds(2));
    m_panicTimer.callOnTimeout(this, qOverload<>(&QWidget::update));
    auto& center = NotificationCenter::defaultCenter();
    m_observations.push_back(center.addObserver(
        WsCorvinaEngine::MIDIActivityNotification, [this](const MIDIActivity& activity) { turnOn(activity); }));
    m_observations.push_back(
        center.addObserver(WsLoadInfo::measuredNotification, [this](const auto&) { updateLoads(); }));
    m_observations.push_back(center.addObserver(
        WsMainWindowController::userTriggeredPanicNotification, [this](const auto&) { didPanic(); }));
    // Fills the ticks and the tooltip now, as the next measurement may take a while.
    updateLoads();
}

QSize WsMeterView::sizeHint() const { return m_background.size(); }

// ---- Display -------------------------------------------------------------------------------------------------------

WsMeterView::MessageTexts WsMeterView::textsOf(const MIDIActivity& activity)
{
    const int glyph = glyphOf(activity.mb0);
    if (glyph < 0)
        return {};
    const auto kind = midi::kindOf(activity.mb0);
    const bool isNote = kind == midi::NoteOff || kind == midi::NoteOn;
    const bool hasOneValue = kind == midi::ProgramChange || kind == midi::ChannelPressure;
    return {glyph, QString::number(midi::channelIndexOf(activity.mb0) + 1),
        isNote ? NoteFormatter::noteName(activity.mb1) : QString::number(activity.mb1),
        hasOneValue                 ? QString()
            : kind == midi::NoteOff ? tr("OFF")
                                    : QString::number(activity.mb2)};
}

// Rounded up, so that even a small load shows a tick: 0.01 * 22 = 0.22 gives 1, and 0.5 gives 11.
// Loads above 1 stay at 22.
int WsMeterView::tickCount(double load) { return std::clamp(int(std::ceil(load * ticksAtFullLoad)), 0, ticksAtFullLoad); }

// A held note is displayed until the next message.
void WsMeterView::turnOn(const MIDIActivity& activity)
{
    const auto* documents = WsDocumentController::sharedDocumentController();
    // Only the window of the current document shows incoming messages.
    if (documents && m_controller.document() != documents->currentDocument())
        return;
    // Sent continuously: these would hide all other messages.
    if (activity.mb0 == midi::Clock || activity.mb0 == midi::ActiveSensing)
        return;
    m_message = textsOf(activity);
    isHeldNote(activity) ? m_midiTimer.stop() : m_midiTimer.start();
    update();
}

void WsMeterView::didPanic()
{
    // Further panics do not prolong the display: it ends two seconds after the first one.
    if (m_panicTimer.isActive())
        return;
    m_panicTimer.start();
    update();
}

void WsMeterView::updateLoads()
{
    const auto& loads = WsLoadInfo::sharedInstance();
    const int machine = int(loads.memoryLoad() * 100), program = int(loads.memoryLoadCorvina() * 100);
    // Equal values would only say the same thing twice, so the shorter text is used.
    const auto text = loads.memoryLoad() != loads.memoryLoadCorvina()
        ? tr("CPU: %1%\nMemory used by all applications: %2%\nMemory used by Corvina: %3%")
              .arg(loads.cpuLoad()).arg(machine).arg(program)
        : tr("CPU: %1%\nMemory used: %2%").arg(loads.cpuLoad()).arg(program);
    if (text != toolTip()) {
        setToolTip(text);
        setAccessibleDescription(tr("Activity: %1").arg(text));
    }
    const double processor = loads.cpuLoad() * 0.01;
    // The program gets at least one tick, so its light colour is seen as soon as the memory
    // display has any tick. The processor load comes in percent: 85 becomes 0.85 * 22 = 18.7, so
    // 19 ticks, the last of them red, and is above the limit for the overload picture.
    const Ticks ticks {.processor = tickCount(processor),
        .program = std::max(tickCount(loads.memoryLoadCorvina()), 1),
        .machine = tickCount(loads.memoryLoad()),
        .isOverloaded = processor > overload};
    // Measurements that leave all ticks as they were cause no repaint.
    if (std::exchange(m_ticks, ticks) != ticks)
        update();
}

// ---- The click -----------------------------------------------------------------------------------------------------

void WsMeterView::mousePressEvent(QMouseEvent* event) { panic(*event, false); }
// Qt delivers the first click of a double click as a normal press, so a simple panic has already
// been sent before the full one.
void WsMeterView::mouseDoubleClickEvent(QMouseEvent* event) { panic(*event, true); }

void WsMeterView::panic(const QMouseEvent& click, bool isFull)
{
    // Only the area between the bars counts: 50 pixels on either side are left out.
    if (click.button() != Qt::LeftButton || !rect().adjusted(sideWidth, 0, -sideWidth, 0).contains(click.pos()))
        return;
    QAction command;
    if (isFull)
        command.setData(fullPanicTag);
    Commands::send("resetMIDI", &command);
}

// ---- Drawing -------------------------------------------------------------------------------------------------------

void WsMeterView::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    m_background.draw(painter, rect());
    drawProcessorLoad(painter);
    drawMemoryLoad(painter);
    if (!m_panicTimer.isActive())
        return drawMessage(painter);
    painter.setFont(theme::font(14));
    const auto text = tr("Panic");
    const auto metrics = painter.fontMetrics();
    // Half of the height of a capital letter below the middle puts the word in the vertical
    // centre, as text is placed by its baseline.
    const QPointF baseline((width() - metrics.horizontalAdvance(text)) / 2, (height() + metrics.capHeight()) / 2);
    drawShadowedText(painter, baseline, text, Qt::red);
}

void WsMeterView::drawProcessorLoad(QPainter& painter) const
{
    if (m_ticks.isOverloaded)
        m_overload.draw(painter, rect());
    // Ticks are one pixel wide with a gap of one. The index 18 is the first red one, so red needs
    // at least 19 ticks.
    for (int i = 0; i < m_ticks.processor; ++i)
        drawTick(painter, 10 + 2 * i, i < firstRedTick ? lightTick : QColor(Qt::red));
}

// The program's own share is drawn in a lighter colour.
void WsMeterView::drawMemoryLoad(QPainter& painter) const
{
    // The last of 22 ticks starts at width() - 11 and ends 10 pixels from the right edge, which
    // mirrors the left margin of the processor load.
    for (int i = 0; i < m_ticks.machine; ++i)
        drawTick(painter, width() - 53 + 2 * i, i < m_ticks.program ? lightTick : darkTick);
}

void WsMeterView::drawMessage(QPainter& painter) const
{
    if (m_message.glyph < 0)
        return;
    painter.setFont(theme::font(10));
    const struct {
        int right;
        const QString& text;
    } parts[] {{98, m_message.channel}, {124, m_message.value}, {155, m_message.velocity}};
    for (const auto& part : parts) {
        // Each text ends at a fixed place and grows to the left, so the columns stay in line
        // whatever the number of digits.
        const QPointF baseline(part.right - painter.fontMetrics().horizontalAdvance(part.text), 24);
        drawShadowedText(painter, baseline, part.text, QColor(189, 207, 212));
    }
    m_glyphs.draw(painter, QRect({70, topOfParts}, glyphSize), QRect({0, m_message.glyph}, glyphSize));
}
