// Asks before a concert is closed that an audience may hear. Main thread only.
#pragma once

class WsDocument;

// Returns true if the concert is not heard in a performance or recording, or if the user ends it.
bool confirmEndOfPerformance(const WsDocument& document);

// While this object exists, confirmEndOfPerformance() asks nothing, as the user has just chosen to close the concert.
class EndOfPerformanceIsConfirmed {
public:
    EndOfPerformanceIsConfirmed();
    ~EndOfPerformanceIsConfirmed();
    EndOfPerformanceIsConfirmed(const EndOfPerformanceIsConfirmed&) = delete;
    EndOfPerformanceIsConfirmed& operator=(const EndOfPerformanceIsConfirmed&) = delete;
};
