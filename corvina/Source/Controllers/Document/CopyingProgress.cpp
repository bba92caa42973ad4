/*
 * Polls a running piece of disk work and passes its progress to a bar that exists only while the
 * wait lasts. Each sign of progress restarts the time after which the disk is suspected to hang.
 * On giving up, the function returns while the work may still be running.
 */
#include "corvina/Source/Controllers/Document/CopyingProgress.h"

#include "frameworks/KxCore/ui/ProgressBarManager.h"
#include "platform/base/HangingDisks.h"
#include "platform/model/files/DiskWork.h"

namespace {

class Bar {
public:
    explicit Bar(const QString& label) : m_label(label) {}
    ~Bar() { ProgressBarManager::sharedManager().removeProgressBar(m_bar); }
    Bar(const Bar&) = delete;
    Bar& operator=(const Bar&) = delete;

    void show(const CopyingProgress& progress)
    {
        auto& bars = ProgressBarManager::sharedManager();
        // 0 means that there is no bar yet. It is made with the first progress that differs from
        // an empty one.
        if (m_bar == 0) {
            m_bar = bars.createProgressBar(ProgressBarManager::Shown::WhenItTakesLong);
            bars.setMaxValueForProgressBar(100, m_bar);
            bars.setLabelForProgressBarUpdateWindow(m_label, m_bar, false);
        }
        bars.setProgressInfoForProgressBarUpdateWindow(progress.file, m_bar, false);
        bars.setProgressForProgressBarUpdateWindow(progress.percent, m_bar, true);
    }

private:
    const QString m_label;
    uint32_t m_bar = 0;
};

}  // namespace

bool waitWithProgress(const DiskWork& work, const QString& label, const std::function<CopyingProgress()>& progress,
    const std::function<bool()>& isHanging)
{
    constexpr std::chrono::milliseconds interval(40);
    Bar bar(label);
    CopyingProgress shown;
    // Counts the time since the last change in steps of 40 ms. It starts at one interval because
    // hasEnded() has already waited once when the body first runs.
    for (auto still = interval; !work.hasEnded(interval); still += interval) {
        if (auto now = progress(); now != shown) {
            bar.show(shown = std::move(now));
            still = {};
        } else if (still >= diskTimeout) {
            if (isHanging())
                return false;
            // The disk is slow but answers, so it gets the full time again.
            still = {};
        }
    }
    return true;
}
