#include "corvina/Source/Controllers/Document/CopyingProgress.h"

#include "frameworks/KxCore/ui/ProgressBarManager.h"

CopyingProgress::~CopyingProgress() { ProgressBarManager::sharedManager().removeProgressBar(m_bar); }

void CopyingProgress::show(const QString& file, double percent)
{
    auto& bars = ProgressBarManager::sharedManager();
    if (m_bar == 0) {
        m_bar = bars.createProgressBar(ProgressBarManager::Shown::WhenItTakesLong);
        bars.setMaxValueForProgressBar(100, m_bar);
        bars.setLabelForProgressBarUpdateWindow(m_label, m_bar, false);
    }
    bars.setProgressInfoForProgressBarUpdateWindow(file, m_bar, false);
    bars.setProgressForProgressBarUpdateWindow(percent, m_bar, true);
}
