// A progress bar for what is often loaded within a second, for as long as it lives. Main thread only.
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

    // The part that is done, from 0 to 1. With 0 it cannot be said yet.
    void show(double progress) const
    {
        manager().setIndeterminateForProgressBar(progress == 0, m_bar);
        manager().setProgressForProgressBarUpdateWindow(progress, m_bar, true);
    }

private:
    static ProgressBarManager& manager() { return ProgressBarManager::sharedManager(); }

    const uint32_t m_bar;
};
