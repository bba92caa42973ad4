// A progress bar for operations that often take less than a second. It disappears with this object. Main thread only.
//
//     const LoadingBar bar(tr("Loading Channel..."));
#pragma once

#include "frameworks/KxCore/ui/ProgressBarManager.h"

class LoadingBar {
public:
    explicit LoadingBar(const QString& label)
        : m_bar(manager().createProgressBar(ProgressBarManager::Shown::WhenItTakesLong))
    {
        show(0);
        manager().setLabelForProgressBarUpdateWindow(label, m_bar, true);
    }
    ~LoadingBar() { manager().removeProgressBar(m_bar); }
    LoadingBar(const LoadingBar&) = delete;
    LoadingBar& operator=(const LoadingBar&) = delete;

    // Sets the progress from 0 to 1; 0 means unknown.
    void show(double progress) const
    {
        manager().setIndeterminateForProgressBar(progress == 0, m_bar);
        manager().setProgressForProgressBarUpdateWindow(progress, m_bar, true);
    }
    // Whether the user has pressed the button beside the bar. The first call enables it.
    bool isCancelled() const { return manager().isProgressBarAborted(m_bar); }

private:
    static ProgressBarManager& manager() { return ProgressBarManager::sharedManager(); }

    const uint32_t m_bar;
};
