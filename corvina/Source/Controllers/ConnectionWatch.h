// Tells what the open concert misses after another interface, sound server or keyboard has taken the former one's
// place. What is missing when a concert opens is told with that. Main thread only.
#pragma once

#include <QStringList>
#include <functional>
#include <vector>

#include "platform/model/application/DelayedCalls.h"
#include "platform/model/observing/NotificationCenter.h"

class WsDocument;

class ConnectionWatch {
public:
    // `isServerThere`: whether there is a sound server; without one, nothing is known.
    explicit ConnectionWatch(std::function<bool()> isServerThere);

    // Shows a sentence of missingThings::connectionsOf(). The message closes when nothing that it names is missing any
    // more.
    static void tell(const WsDocument& document, const QString& sentence);

    // What is missing now has been told by others.
    void remember();

private:
    void check();

    const std::function<bool()> m_isServerThere;
    QStringList m_told;
    std::vector<Observation> m_observations;
    DelayedCalls m_delayed;
};
