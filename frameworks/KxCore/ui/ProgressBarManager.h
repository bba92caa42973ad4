// Shows the progress of long operations, such as loading a concert, in a small window. The window belongs to a separate
// process, Tallyman, so it stays animated while the program is busy. Main thread only.
//
//     auto& progress = ProgressBarManager::sharedManager();
//     const auto bar = progress.createProgressBar();
//     progress.setLabelForProgressBarUpdateWindow(tr("Loading Concert..."), bar, true);
//     ...
//     progress.removeProgressBar(bar);
//
// No call blocks on Tallyman; if it is not available, no bars are shown. Very short operations are not shown. Calls for
// a removed bar are ignored. With `updateWindow`, the window reappears if it was hidden, for instance during an alert.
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

    // Creates a bar with the range 0 to 1. Identifiers are unique and never 0. Use `WhenItTakesLong` for operations
    // that usually take less than a second, such as loading a patch.
    enum class Shown { AtOnce, WhenItTakesLong };
    uint32_t createProgressBar(Shown shown = Shown::AtOnce);
    // The window closes with its last bar.
    void removeProgressBar(uint32_t bar);
    bool progressBarExists(uint32_t bar) const;

    void setLabelForProgressBarUpdateWindow(const QString& label, uint32_t bar, bool updateWindow);
    // A second line, below the bar.
    void setProgressInfoForProgressBarUpdateWindow(const QString& info, uint32_t bar, bool updateWindow);
    // Shows an animated bar for work of unknown duration.
    void setIndeterminateForProgressBar(bool isIndeterminate, uint32_t bar);
    void setMinValueForProgressBar(double value, uint32_t bar);
    void setMaxValueForProgressBar(double value, uint32_t bar);
    void setProgressForProgressBarUpdateWindow(double value, uint32_t bar, bool updateWindow);

    // Whether the user has pressed the bar's abort button. The first call enables the button.
    bool isProgressBarAborted(uint32_t bar);

    // Hides the window until the next call with `updateWindow`.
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
