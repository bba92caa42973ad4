// Progress bars in a window of another process, which goes on moving while this one is busy. That process, Tallyman,
// lives as long as this object. One thread at a time.
//
//     TallymanClient client;
//     while (client.show(bars) == TallymanClient::State::Busy)
//         sleepMicroseconds(5'000);
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "frameworks/KxCore/core/TallymanSegment.h"

class TallymanClient {
public:
    struct Bar {
        std::string label;  // UTF-8, as the next
        std::string info;   // a second line
        double minimum = 0;
        double maximum = 1;
        double value = 0;
        bool isIndeterminate = false;
        bool canBeAborted = false;
        friend bool operator==(const Bar&, const Bar&) = default;
    };
    using Bars = std::map<uint32_t, Bar>;

    TallymanClient();
    // The window is gone when it returns.
    ~TallymanClient();
    TallymanClient(const TallymanClient&) = delete;
    TallymanClient& operator=(const TallymanClient&) = delete;

    enum class State {
        UpToDate,
        Busy,   // call it again soon
        Failed  // Tallyman could not be started, or has ended
    };
    // Takes the next steps towards showing just these bars. Never waits.
    State show(const Bars& bars);
    // Those whose abort button the user has pressed since the last call.
    std::vector<uint32_t> takeAborted();

private:
    struct Shown {
        uint32_t id = 0;         // Tallyman's
        std::optional<Bar> bar;  // as it looks there
    };

    bool isAlive();
    bool create(const Bars& bars);
    bool remove(const Bars& bars);
    bool update(Shown& shown, const Bar& bar);

    std::optional<tallyman::Segment> m_segment;
    pid_t m_process = 0;
    std::map<uint32_t, Shown> m_shown;
    std::optional<uint32_t> m_created;  // its id is on the way
};
