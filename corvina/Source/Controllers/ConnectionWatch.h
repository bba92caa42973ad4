// Tells what the open concert misses after another interface, sound server or keyboard has taken the former one's
// place, or after patches were added. What is missing when a concert opens is told with that. Either message closes
// when nothing that it names is missing any more. Main thread only.
#pragma once

#include <QStringList>
#include <functional>
#include <vector>

#include "platform/model/application/DelayedCalls.h"
#include "platform/model/observing/NotificationCenter.h"

class ConnectionWatch {
public:
    // `isServerReady`: whether there is a sound server that has found its devices. Until then, nothing is known.
    explicit ConnectionWatch(std::function<bool()> isServerReady);

    // Call when something else tells what is missing now.
    void remember();

private:
    void checkSoon();
    void check();

    const std::function<bool()> m_isServerReady;
    QStringList m_told;  // sentences of missingThings::connectionsOf()
    std::vector<Observation> m_observations;
    DelayedCalls m_delayed;
};
