// The small window that tells how far something long has come, such as loading a concert. Main thread only.
//
//     auto& progress = ProgressBarManager::sharedManager();
//     const auto bar = progress.createProgressBar();
//     progress.setLabelForProgressBarUpdateWindow(tr("Loading Concert..."), bar, true);
//     ...
//     progress.removeProgressBar(bar);
//
// With `updateWindow` the screen shows the change at once, and the window if it was hidden, even when the program then
// works on without a turn of its event loop. No event is handled meanwhile. Calls for a bar that is gone do nothing.
#pragma once

#include <QString>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>

#include "frameworks/KxCore/ui/JxSingleton.h"

class QWidget;

class ProgressBarManager : public JxSingleton<ProgressBarManager> {
public:
    static ProgressBarManager& sharedManager() { return sharedInstance(); }
    ~ProgressBarManager();

    // A new bar from 0 to 1. No two bars have the same identifier, and none is 0.
    uint32_t createProgressBar();
    // The window goes with its last bar.
    void removeProgressBar(uint32_t bar);
    bool progressBarExists(uint32_t bar) const { return m_bars.contains(bar); }

    void setLabelForProgressBarUpdateWindow(const QString& label, uint32_t bar, bool updateWindow);
    // A second line, below the bar.
    void setProgressInfoForProgressBarUpdateWindow(const QString& info, uint32_t bar, bool updateWindow);
    // Whether it cannot be said how long the work takes.
    void setIndeterminateForProgressBar(bool isIndeterminate, uint32_t bar);
    void setMinValueForProgressBar(double value, uint32_t bar);
    void setMaxValueForProgressBar(double value, uint32_t bar);
    void setProgressForProgressBarUpdateWindow(double value, uint32_t bar, bool updateWindow);

    // Until the next call with `updateWindow`.
    void hideWindow();

private:
    friend JxSingleton;
    ProgressBarManager();

    struct Bar;
    void change(uint32_t bar, bool showsAtOnce, const std::function<void(Bar&)>& change);
    void updateWindow();

    std::unique_ptr<QWidget> m_window;
    std::map<uint32_t, std::unique_ptr<Bar>> m_bars;
    uint32_t m_lastBar = 0;
};
