// Asks before a concert is closed that an audience may hear. Main thread only.
#pragma once

class WsDocument;

// Whether the concert sounds while it is performed or recorded, or plays a song or loop.
bool isHeardByAudience(const WsDocument& document);
// Returns true if no audience hears the concert, or if the user ends it.
bool confirmEndOfPerformance(const WsDocument& document);

// While this object exists, confirmEndOfPerformance() asks nothing, as the user has just chosen to close the concert.
class EndOfPerformanceIsConfirmed {
public:
    EndOfPerformanceIsConfirmed();
    ~EndOfPerformanceIsConfirmed();
    EndOfPerformanceIsConfirmed(const EndOfPerformanceIsConfirmed&) = delete;
    EndOfPerformanceIsConfirmed& operator=(const EndOfPerformanceIsConfirmed&) = delete;
};
