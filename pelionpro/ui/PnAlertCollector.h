// Shows what the engine framework has to tell the user. Questions are asked at once. Messages do not hold up the engine,
// which tells them from within its work: they come at the next turn of the event loop or, while somebody collects, at
// the end of that. What has come until then is one alert, as a disk that is missing makes a message for each of its
// instruments. The program makes the instance at its start. Main thread.
#pragma once

#include <QStringList>

#include "frameworks/KxCore/ui/JxSingleton.h"
#include "pelionpro/core/PnAlert.h"
#include "platform/model/application/DelayedCalls.h"

class PnAlertCollector : public JxSingleton<PnAlertCollector> {
public:
    // Calls nest: only the last finish shows anything.
    void startCollecting() { ++m_numCollecting; }
    void finishCollecting();

private:
    friend class JxSingleton<PnAlertCollector>;
    friend std::default_delete<PnAlertCollector>;
    PnAlertCollector();
    ~PnAlertCollector();

    bool hear(const PnAlert& alert);
    void showCollected();

    int m_numCollecting = 0;
    QStringList m_collected;
    bool m_isShowing = false;
    DelayedCalls m_delayed;
};
