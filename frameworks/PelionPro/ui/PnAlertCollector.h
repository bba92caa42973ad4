// Shows what the engine framework has to tell the user. While somebody collects, messages wait until the end, and equal
// ones are shown once; questions are asked at once. The program makes the instance at its start. Main thread.
#pragma once

#include <vector>

#include "frameworks/KxCore/ui/JxSingleton.h"
#include "frameworks/PelionPro/core/PnAlert.h"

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

    int m_numCollecting = 0;
    std::vector<PnAlert> m_collected;
};
