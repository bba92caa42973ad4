/*
 * Turns the commands of the client into calls on the group of bars, and derives the window's
 * visibility from the result. m_connection calls execute(), which changes m_progressGroup and, for
 * each bar created, an entry in m_entries; updateWindowVisibility() then compares the number of
 * visible bars with the holds on the window. Bars with a time filter stay hidden until
 * askFilter(), repeated through m_delayed, decides to show them. Window changes and aborts go back
 * to the client as events.
 */
#include "progress/Tallyman/ConcreteTallyman.h"

#include <unistd.h>

#include <QGuiApplication>
#include <QStringDecoder>

#include "platform/base/Log.h"
#include "platform/model/observing/NotificationCenter.h"
#include "progress/Tallyman/FrontmostProcess.h"

using namespace tallyman;

namespace {

// Returns a null string if the text is not valid UTF-8.
QString decode(const std::string& text)
{
    // Stateless, because each text is complete: a sequence that is cut off at its end must not
    // wait for a next call.
    QStringDecoder decoder(QStringDecoder::Utf8, QStringDecoder::Flag::Stateless);
    const QString decoded = decoder.decode(QByteArrayView(text.data(), qsizetype(text.size())));
    // Empty text must not become a null string, because setLabelForProgressBar() hides the bar for
    // null. So "" shows a bar without text, while the invalid byte 0xff hides it.
    return decoder.hasError() ? QString() : decoded.isNull() ? QStringLiteral("") : decoded;
}

}  // namespace

// The connection starts with a timer, so no command can arrive before the event loop runs, when
// everything below has been set up.
ConcreteTallyman::ConcreteTallyman(key_t key, std::function<void()> end)
    : m_connection(key, [this](const auto& command) { return execute(command); }, std::move(end))
{
    KxTkProgressGroup::showAbortButtons(true);
    m_progressGroup.setClient(this);
    m_progressWindow.setContentView(m_progressGroup.progressGroupView());
    m_progressWindow.didMove = [this](QPointF place) {
        m_connection.write({.code = Event::WindowMovedX, .number = place.x()});
        m_connection.write({.code = Event::WindowMovedY, .number = place.y()});
    };
    // Receives the aborts of the bars' buttons as well as those that the window posts for its
    // keys.
    m_abortObservation = NotificationCenter::defaultCenter().addObserver(
        KxTkProgressAbortNotification, [this](const KxTkProgressAbort& abort) { handleAbortEvent(abort); });
    // Keeps the progress window visible when the user clicks on the client's window.
    QObject::connect(qGuiApp, &QGuiApplication::applicationStateChanged, &m_progressWindow, [this](auto state) {
        if (state != Qt::ApplicationActive && m_progressWindow.isVisible()
            && frontmostProcess() == m_connection.clientProcess())
            m_progressWindow.raise();
    });
}

std::optional<Reply> ConcreteTallyman::execute(const CommandRecord& command)
{
    const auto bar = command.object;
    const bool isOn = command.integer != 0;
    switch (command.code) {
    case Command::CreateProgressBar:
        // Here the integer holds flags, not a truth value, and the object is the parent, which
        // counts only if HasParent is set.
        return Reply {.object = createChildProgressBarOfParentTimeFiltered(
            command.integer & HasParent ? bar : KxTkPBarInvalidID, command.integer & IsTimeFiltered)};
    case Command::DoesBarExist: return Reply {.object = bar, .integer = m_progressGroup.progressBarExists(bar)};
    case Command::RemoveProgressBar: removeProgressBar(bar); break;
    case Command::SetProgress: setProgressForProgressBar(command.number, bar); break;
    case Command::SetIndeterminate: m_progressGroup.setIndeterminateForProgressBar(isOn, bar); break;
    case Command::SetMaxValue: setMaxValueForProgressBar(command.number, bar); break;
    case Command::SetMinValue: m_progressGroup.setMinValueForProgressBar(command.number, bar); break;
    case Command::SetLabel: setLabelForProgressBar(decode(command.text), bar); break;
    case Command::SetProgressInfo: m_progressGroup.setProgressInfoForProgressBar(decode(command.text), bar); break;
    // A client that checks for aborts can handle them, so its button becomes usable now. There is
    // no reply; an abort is reported as an event.
    case Command::CheckAbort: m_progressGroup.setAbortButtonEnabledForProgressBar(true, bar); break;
    case Command::ActivateWindow: activateWindow(); break;
    case Command::SuppressWindow: suppressWindow(isOn); break;
    case Command::HoldWindow: holdWindow(isOn); break;
    case Command::SetWindowX: m_progressWindow.moveLeftEdgeTo(command.number); break;
    case Command::SetWindowY: m_progressWindow.moveLowerEdgeTo(command.number); break;
    // Unknown codes are ignored. ShutDown and StartWatchdog do not get here, as ClientConnection
    // handles them itself.
    default: break;
    }
    return std::nullopt;
}

// ---- Bars ----------------------------------------------------------------------------------------------------------

KxTkPBarID ConcreteTallyman::createChildProgressBarOfParentTimeFiltered(KxTkPBarID parent, bool isTimeFiltered)
{
    const auto bar = m_progressGroup.createProgressBar();
    m_entries[bar] = {.isShownImmediately = !isTimeFiltered, .parent = parent};
    return bar;
}

void ConcreteTallyman::removeProgressBar(KxTkPBarID bar)
{
    m_progressGroup.removeProgressBar(bar);
    // This also discards a running filter; a delayed askFilter() that still arrives finds no entry
    // and stops.
    m_entries.erase(bar);
}

void ConcreteTallyman::setMaxValueForProgressBar(double value, KxTkPBarID bar)
{
    m_progressGroup.setMaxValueForProgressBar(value, bar);
    // A maximum of 0 stands for an unknown amount of work; any other value makes the bar
    // determinate again.
    m_progressGroup.setIndeterminateForProgressBar(value == 0, bar);
}

void ConcreteTallyman::setProgressForProgressBar(double value, KxTkPBarID bar)
{
    // Leaving here for unknown bars also keeps m_entries[bar] below from creating an entry for
    // them.
    if (!m_progressGroup.setProgressForProgressBar(value, bar))
        return;
    m_progressGroup.setIndeterminateForProgressBar(false, bar);
    if (!m_entries[bar].isShownImmediately)
        startFilter(bar);
    updateWindowVisibility();
}

void ConcreteTallyman::setLabelForProgressBar(const QString& label, KxTkPBarID bar)
{
    if (!m_progressGroup.setLabelForProgressBar(label, bar))
        return;
    // The client holds the window open and nothing is in it, so the next label is shown at once,
    // even if its bar has a time filter.
    const bool isAwaited = m_windowHolder > 0 && m_progressGroup.countVisibleProgressBars() == 0;
    if (label.isNull())
        m_progressGroup.setVisibilityForProgressBar(false, bar);
    else if (isAwaited || m_entries[bar].isShownImmediately)
        show(bar);
    else
        startFilter(bar);
    updateWindowVisibility();
}

void ConcreteTallyman::show(KxTkPBarID bar)
{
    // Goes up one level only: the parent of the parent stays as it is.
    for (const auto shown : {bar, m_entries[bar].parent})
        if (m_progressGroup.getVisibilityForProgressBar(shown) == false)
            m_progressGroup.setVisibilityForProgressBar(true, shown);
}

void ConcreteTallyman::startFilter(KxTkPBarID bar)
{
    auto& filter = m_entries[bar].filter;
    // A bar has at most one filter at a time. Further labels or progress values do not restart its
    // measurement.
    if (filter || m_progressGroup.getVisibilityForProgressBar(bar) != false)
        return;
    filter.emplace();
    askFilter(bar);
}

void ConcreteTallyman::askFilter(KxTkPBarID bar)
{
    // The bar may have been removed during the delay.
    const auto entry = m_entries.find(bar);
    if (entry == m_entries.end())
        return;
    auto& filter = entry->second.filter;
    const bool isIndeterminate = m_progressGroup.getIsIndeterminateForProgressBar(bar).value_or(false);
    const auto fraction = m_progressGroup.getFractionalProgressForProgressBar(bar);
    if (const auto pause = filter->wait(isIndeterminate ? std::nullopt : fraction)) {
        m_delayed.perform("askFilter", std::chrono::duration<double>(*pause).count(), [=, this] { askFilter(bar); });
        return;
    }
    // Without this, startFilter() would refuse to measure the bar again after it has been hidden.
    filter.reset();
    if (isIndeterminate)
        show(bar);
    else
        m_progressGroup.setVisibilityForProgressBar(true, bar);
    updateWindowVisibility();  // a long operation may not send any further updates
}

// ---- The window ----------------------------------------------------------------------------------------------------

void ConcreteTallyman::updateWindowVisibility()
{
    // Without visible bars, a held window stays as it is, whether shown or hidden.
    if (m_progressGroup.countVisibleProgressBars() > 0)
        showWindow();
    else if (m_windowHolder == 0)
        hideWindow();
}

void ConcreteTallyman::showWindow()
{
    // The early return for a visible window also keeps WindowShown from being sent twice.
    if (m_suppressWindow || m_progressWindow.isVisible())
        return;
    m_progressWindow.show();
    m_progressWindow.raise();
    m_connection.write({.code = Event::WindowShown});
}

void ConcreteTallyman::hideWindow()
{
    if (!m_progressWindow.isVisible())
        return;
    // Has to be asked before hiding, which can make another window the active one. If this program
    // is in front itself, the client is named instead. Without any known process, front is -1,
    // which the unsigned object carries as 4294967295.
    auto front = frontmostProcess();
    if (front == getpid())
        front = m_connection.clientProcess();
    m_progressWindow.hide();
    m_connection.write({.code = Event::WindowHidden, .object = uint32_t(front), .integer = front});
}

void ConcreteTallyman::suppressWindow(bool isSuppressed)
{
    m_suppressWindow = isSuppressed;
    // Hides the window directly, so that suppressing wins over any hold and any visible bars.
    if (isSuppressed)
        hideWindow();
    else
        updateWindowVisibility();
}

void ConcreteTallyman::holdWindow(bool isHeld)
{
    // Holds are counted: after two of them, only the second release updates the window. Surplus
    // releases are ignored, so the count cannot go below 0.
    if (isHeld)
        ++m_windowHolder;
    else if (m_windowHolder > 0 && --m_windowHolder == 0)
        updateWindowVisibility();
}

void ConcreteTallyman::activateWindow()
{
    logText("received TallymanCommandActivateWindow");
    if (m_progressWindow.isVisible())
        m_progressWindow.activate();
}

// If the window does not specify a bar, its only visible bar is meant.
void ConcreteTallyman::handleAbortEvent(const KxTkProgressAbort& abort)
{
    const auto visible = m_progressGroup.getVisibleProgressBars();
    const auto bar = abort.progressID ? abort.progressID
        : visible.size() == 1         ? std::optional(visible.front())
                                      : std::nullopt;
    // With no bar or several bars visible and none specified, the request is dropped, as it would
    // be unclear which operation is meant.
    if (bar)
        m_connection.write({.code = Event::AbortRequested, .object = *bar, .integer = int32_t(*bar)});
}

void ConcreteTallyman::didChangeGroupViewSizeFromTo(QSize, QSize to) { m_progressWindow.setContentHeight(to.height()); }
// A removed bar can stay on the screen for its minimum display time. The window is therefore
// updated here, when the bar is really gone, and not in removeProgressBar().
void ConcreteTallyman::didRemoveProgressBar(KxTkPBarID) { updateWindowVisibility(); }
