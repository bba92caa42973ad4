/*
 * Manages a set of progress bars, held in a map from identifier to record, and stacks them in one
 * view. Setters go through change() and getters through find(), which both treat a bar that is
 * being removed as absent. Removal has two steps: the record is marked as leaving, and
 * finishRemoving() deletes the bar, at once or after the rest of its display time. Showing, hiding
 * and removing bars end in updateGroupViewContent(), which fits the height of the view and informs
 * the client.
 */
#include "progress/KxToolKit/KxTkProgressGroup.h"

#include <QVBoxLayout>
#include <chrono>
#include <utility>

#include "progress/KxToolKit/ProgressBar.h"

using Clock = std::chrono::steady_clock;

struct KxTkProgressGroup::Record {
    ProgressBar* bar = nullptr;  // a part of the view
    // Set on each change of visibility, but only used while the bar is visible.
    Clock::time_point shownSince;
    bool isShownOnNextProgress = false;
    bool isLeaving = false;  // removed, but still visible for the minimum display time

    // Asks for the bar's own state. QWidget::isVisible() would be false for every bar while the
    // window is not shown.
    bool isVisible() const { return !bar->isHidden(); }
};

KxTkProgressGroup::KxTkProgressGroup(KxTkToolkit toolkit) : m_toolkit(toolkit), m_view(new QWidget)
{
    auto* layout = new QVBoxLayout(m_view);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    // Without this, the records would keep pointers to deleted bars. With an empty map, find()
    // returns null and every later call does nothing.
    QObject::connect(m_view, &QObject::destroyed, [this] { m_bars.clear(); });  // the bars are its children
}

// The members still exist here, so the handler for destroyed can clear m_bars. If the window has
// already deleted the view, the pointer is null and nothing happens.
KxTkProgressGroup::~KxTkProgressGroup() { delete m_view; }

QWidget* KxTkProgressGroup::progressGroupView() const { return m_view; }
void KxTkProgressGroup::showAbortButtons(bool areShown) { ProgressBar::showAbortButtons(areShown); }

// ---- Which bars there are ------------------------------------------------------------------------------------------

KxTkPBarID KxTkProgressGroup::createProgressBar()
{
    // The view was deleted from outside, so there is no layout for a bar.
    if (!m_view)
        return KxTkPBarInvalidID;
    auto* bar = new ProgressBar(m_toolkit);
    // An explicit hide() is needed before adding the bar, or Qt would show it together with a
    // visible view.
    bar->hide();
    m_view->layout()->addWidget(bar);
    m_bars[bar->pbID()].bar = bar;
    return bar->pbID();
}

// A hidden bar goes at once. With a minimum display time of 2 seconds, a bar shown for 0.5 seconds
// stays for another 1.5.
bool KxTkProgressGroup::removeProgressBar(KxTkPBarID bar)
{
    return change(bar, [&](Record& record) {
        const std::chrono::duration<double> shownFor = Clock::now() - record.shownSince;
        const double rest = record.isVisible() ? m_minimumDisplayTime - shownFor.count() : 0;
        // From here on, find() ignores the bar, so changes to it and a second removal return
        // false. It still counts among the visible bars until it is deleted, because it still
        // takes up space.
        record.isLeaving = true;
        if (rest > 0)
            m_delayed.perform("finishRemoving", rest, [=, this] { finishRemoving(bar); });
        else
            finishRemoving(bar);
    });
}

void KxTkProgressGroup::finishRemoving(KxTkPBarID bar)
{
    // Taking the record out first keeps the deleted bar away from the layout update and the
    // client. The record can be missing after a delay, if all bars were removed or the view was
    // deleted in the meantime.
    const auto record = m_bars.extract(bar);
    if (!record)
        return;
    delete record.mapped().bar;
    updateGroupViewContent();
    if (m_client)
        m_client->didRemoveProgressBar(bar);
}

// Does not wait for the minimum display time and does not call didRemoveProgressBar(). The map is
// emptied before the bars are deleted, so removals still pending find nothing.
void KxTkProgressGroup::removeAllProgressBars()
{
    if (m_bars.empty())
        return;
    for (const auto& [id, record] : std::exchange(m_bars, {}))
        delete record.bar;
    updateGroupViewContent();
}

// The last bar has no line below it.
void KxTkProgressGroup::updateGroupViewContent()
{
    // The callers have found a record before, and records do not outlive the view, so m_view is
    // not null here.
    const bool isAnyVisible = countVisibleProgressBars() > 0;
    if (m_client && isAnyVisible)
        m_client->willChangeGroupViewSize();
    const auto size = m_view->size();
    for (const auto& [id, record] : m_bars)
        record.bar->showSeparatorLine(id != m_bars.rbegin()->first);
    // Qt would otherwise update the layout later, and sizeHint() could still give the old height.
    // The width stays as it is.
    m_view->layout()->activate();
    m_view->resize(size.width(), m_view->sizeHint().height());
    if (m_client && isAnyVisible)
        m_client->didChangeGroupViewSizeFromTo(size, m_view->size());
}

std::vector<KxTkPBarID> KxTkProgressGroup::getVisibleProgressBars() const
{
    std::vector<KxTkPBarID> visible;
    for (const auto& [id, record] : m_bars)
        if (record.isVisible())
            visible.push_back(id);
    return visible;
}

// ---- One bar -------------------------------------------------------------------------------------------------------

ProgressBar* KxTkProgressGroup::find(KxTkPBarID bar) const
{
    const auto found = m_bars.find(bar);
    return found != m_bars.end() && !found->second.isLeaving ? found->second.bar : nullptr;
}

// The result is fixed before the call, since the change may remove the record, as
// removeProgressBar() does.
bool KxTkProgressGroup::change(KxTkPBarID bar, const std::function<void(Record&)>& change)
{
    const bool isThere = find(bar);
    if (isThere)
        change(m_bars.at(bar));
    return isThere;
}

bool KxTkProgressGroup::setProgressForProgressBar(double value, KxTkPBarID bar)
{
    return change(bar, [&](Record& record) {
        record.bar->setProgress(value);
        // The value is set first, so the bar appears with it. Clearing the flag makes this happen
        // once: a bar hidden afterwards stays hidden on further progress.
        if (std::exchange(record.isShownOnNextProgress, false))
            setVisibilityForProgressBar(true, bar);
    });
}

bool KxTkProgressGroup::setMinValueForProgressBar(double value, KxTkPBarID bar)
{
    return change(bar, [&](Record& record) { record.bar->setMinValue(value); });
}

bool KxTkProgressGroup::setMaxValueForProgressBar(double value, KxTkPBarID bar)
{
    return change(bar, [&](Record& record) { record.bar->setMaxValue(value); });
}

bool KxTkProgressGroup::setIndeterminateForProgressBar(bool isIndeterminate, KxTkPBarID bar)
{
    return change(bar, [&](Record& record) { record.bar->setIndeterminate(isIndeterminate); });
}

bool KxTkProgressGroup::setLabelForProgressBar(const QString& label, KxTkPBarID bar)
{
    return change(bar, [&](Record& record) { record.bar->setLabel(label); });
}

bool KxTkProgressGroup::setProgressInfoForProgressBar(const QString& info, KxTkPBarID bar)
{
    return change(bar, [&](Record& record) { record.bar->setProgressInfo(info); });
}

bool KxTkProgressGroup::setAbortButtonEnabledForProgressBar(bool isEnabled, KxTkPBarID bar)
{
    return change(bar, [&](Record& record) { record.bar->setAbortEnabled(isEnabled); });
}

bool KxTkProgressGroup::cancelAbortForProgressBar(KxTkPBarID bar)
{
    return change(bar, [&](Record& record) { record.bar->setAborted(false); });
}

bool KxTkProgressGroup::setVisibilityForProgressBar(bool isVisible, KxTkPBarID bar)
{
    return change(bar, [&](Record& record) {
        // Showing a visible bar again does not restart its minimum display time.
        if (record.isVisible() != isVisible) {
            record.bar->setVisible(isVisible);
            record.shownSince = Clock::now();
            updateGroupViewContent();
        }
        // Called even if nothing changed, and last, when the view has its new size and the record
        // is no longer needed.
        if (m_client)
            m_client->didChangeProgressBarVisibility(bar);
    });
}

bool KxTkProgressGroup::setProgressBarVisibleOnNextUpdate(KxTkPBarID bar)
{
    return change(bar, [&](Record& record) { record.isShownOnNextProgress = true; });
}

namespace {

// Calls the given getter on the bar, or returns nullopt for the null that find() gives for absent
// and leaving bars.
template <typename Value>
std::optional<Value> ask(const ProgressBar* bar, Value (ProgressBar::*question)() const)
{
    return bar ? std::optional((bar->*question)()) : std::nullopt;
}

}  // namespace

std::optional<double> KxTkProgressGroup::getProgressForProgressBar(KxTkPBarID bar) const
{
    return ask(find(bar), &ProgressBar::progress);
}

std::optional<double> KxTkProgressGroup::getMinValueForProgressBar(KxTkPBarID bar) const
{
    return ask(find(bar), &ProgressBar::minValue);
}

std::optional<double> KxTkProgressGroup::getMaxValueForProgressBar(KxTkPBarID bar) const
{
    return ask(find(bar), &ProgressBar::maxValue);
}

std::optional<double> KxTkProgressGroup::getFractionalProgressForProgressBar(KxTkPBarID bar) const
{
    return ask(find(bar), &ProgressBar::fractionalProgress);
}

std::optional<bool> KxTkProgressGroup::getIsIndeterminateForProgressBar(KxTkPBarID bar) const
{
    return ask(find(bar), &ProgressBar::indeterminate);
}

std::optional<bool> KxTkProgressGroup::getVisibilityForProgressBar(KxTkPBarID bar) const
{
    const auto* found = find(bar);
    // Tells whether the bar is set to be shown, even if its window is not.
    return found ? std::optional(!found->isHidden()) : std::nullopt;
}

std::optional<bool> KxTkProgressGroup::getAbortedForProgressBar(KxTkPBarID bar) const
{
    return ask(find(bar), &ProgressBar::aborted);
}

std::optional<bool> KxTkProgressGroup::getAbortButtonEnabledForProgressBar(KxTkPBarID bar) const
{
    return ask(find(bar), &ProgressBar::abortEnabled);
}
