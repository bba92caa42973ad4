// Shows progress bars for another process: executes its commands on a group of bars, controls the visibility of bars
// and window, and reports user actions to the client. Main thread only.
#pragma once

#include <map>

#include "platform/model/application/DelayedCalls.h"
#include "platform/model/observing/Observation.h"
#include "progress/KxToolKit/KxTkProgressGroup.h"
#include "progress/Tallyman/ClientConnection.h"
#include "progress/Tallyman/TallymanWindow.h"
#include "progress/Tallyman/TimeFilter.h"

class ConcreteTallyman : private KxTkProgressGroupClient {
public:
    // `key` identifies the client's shared memory. `end` is called when the client no longer needs Tallyman.
    ConcreteTallyman(key_t key, std::function<void()> end);

private:
    struct Entry {
        bool isShownImmediately = false;
        KxTkPBarID parent = KxTkPBarInvalidID;
        std::optional<TimeFilter> filter = {};  // set while the bar is hidden and its progress is monitored
    };

    std::optional<tallyman::Reply> execute(const tallyman::CommandRecord& command);

    KxTkPBarID createChildProgressBarOfParentTimeFiltered(KxTkPBarID parent, bool isTimeFiltered);
    void removeProgressBar(KxTkPBarID bar);
    void setProgressForProgressBar(double value, KxTkPBarID bar);
    void setMaxValueForProgressBar(double value, KxTkPBarID bar);
    // Shows the bar, at once or when it takes long. A null text hides it.
    void setLabelForProgressBar(const QString& label, KxTkPBarID bar);
    void show(KxTkPBarID bar);
    void startFilter(KxTkPBarID bar);
    void askFilter(KxTkPBarID bar);

    void suppressWindow(bool isSuppressed);
    void holdWindow(bool isHeld);
    void showWindow();
    void hideWindow();
    void updateWindowVisibility();
    void activateWindow();
    void handleAbortEvent(const KxTkProgressAbort& abort);

    void didChangeGroupViewSizeFromTo(QSize from, QSize to) override;
    void didRemoveProgressBar(KxTkPBarID bar) override;

    TallymanWindow m_progressWindow;
    KxTkProgressGroup m_progressGroup {KxTkToolkit::Pro};
    std::map<KxTkPBarID, Entry> m_entries;
    uint32_t m_windowHolder = 0;  // number of active HoldWindow commands
    bool m_suppressWindow = false;
    DelayedCalls m_delayed;
    ClientConnection m_connection;
    Observation m_abortObservation;
};
