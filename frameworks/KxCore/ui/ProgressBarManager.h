// Tells how far something long has come, such as loading a concert, in a small window that goes on moving while the
// program is busy: it belongs to a process of its own, Tallyman. Main thread only.
//
//     auto& progress = ProgressBarManager::sharedManager();
//     const auto bar = progress.createProgressBar();
//     progress.setLabelForProgressBarUpdateWindow(tr("Loading Concert..."), bar, true);
//     ...
//     progress.removeProgressBar(bar);
//
// No call waits for Tallyman, and without it there are just no bars. What is over within a moment is not shown. Calls for
// a bar that is gone do nothing. With `updateWindow` the window appears if it was hidden, as it is when the user is asked
// something.
#pragma once

#include <QObject>
#include <QString>
#include <cstdint>
#include <functional>
#include <memory>
#include <thread>

#include "frameworks/KxCore/core/TallymanClient.h"
#include "frameworks/KxCore/ui/JxSingleton.h"

class ProgressBarManager : public JxSingleton<ProgressBarManager>, private QObject {
public:
    static ProgressBarManager& sharedManager() { return sharedInstance(); }
    ~ProgressBarManager() override;

    // A new bar from 0 to 1. No two bars have the same identifier, and none is 0. `WhenItTakesLong` is for what is often
    // done in less than a second, such as loading a patch.
    enum class Shown { AtOnce, WhenItTakesLong };
    uint32_t createProgressBar(Shown shown = Shown::AtOnce);
    // The window goes with its last bar.
    void removeProgressBar(uint32_t bar);
    bool progressBarExists(uint32_t bar) const;

    void setLabelForProgressBarUpdateWindow(const QString& label, uint32_t bar, bool updateWindow);
    // A second line, below the bar.
    void setProgressInfoForProgressBarUpdateWindow(const QString& info, uint32_t bar, bool updateWindow);
    // Whether it cannot be said how long the work takes.
    void setIndeterminateForProgressBar(bool isIndeterminate, uint32_t bar);
    void setMinValueForProgressBar(double value, uint32_t bar);
    void setMaxValueForProgressBar(double value, uint32_t bar);
    void setProgressForProgressBarUpdateWindow(double value, uint32_t bar, bool updateWindow);

    // Whether the user has pressed the bar's abort button, which can be pressed from the first call on.
    bool isProgressBarAborted(uint32_t bar);

    // Until the next call with `updateWindow`.
    void hideWindow();

private:
    friend JxSingleton;
    ProgressBarManager();

    bool eventFilter(QObject* object, QEvent* event) override;

    struct Bars;
    void change(const std::function<void(Bars&)>& change);
    void changeBar(uint32_t bar, bool updateWindow, const std::function<void(TallymanClient::Bar&)>& change);

    const std::unique_ptr<Bars> m_bars;
    std::thread m_thread;
};
