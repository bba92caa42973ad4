// The progress bar "Loading Channel...", for as long as it lives. Main thread only.
#pragma once

#include <QCoreApplication>

#include "frameworks/KxCore/ui/ProgressBarManager.h"

class LoadingBar {
    Q_DECLARE_TR_FUNCTIONS(LoadingBar)

public:
    LoadingBar() : m_bar(manager().createProgressBar()) {}
    ~LoadingBar()
    {
        manager().hideWindow();
        manager().removeProgressBar(m_bar);
    }
    LoadingBar(const LoadingBar&) = delete;
    LoadingBar& operator=(const LoadingBar&) = delete;

    // The part that is done, from 0 to 1. It is not known when there is a single channel.
    void show(double progress = 0) const
    {
        manager().setIndeterminateForProgressBar(progress == 0, m_bar);
        manager().setProgressForProgressBarUpdateWindow(progress, m_bar, false);
        manager().setLabelForProgressBarUpdateWindow(tr("Loading Channel..."), m_bar, true);
    }

private:
    static ProgressBarManager& manager() { return ProgressBarManager::sharedManager(); }

    const uint32_t m_bar;
};
