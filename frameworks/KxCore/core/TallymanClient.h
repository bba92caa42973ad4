// Shows progress bars in a window of another process, Tallyman, so that they stay animated while this process is busy.
// Tallyman runs as long as this object exists. Use it from one thread at a time.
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
        std::string label;  // UTF-8, like the next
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
    // Closes the window before it returns.
    ~TallymanClient();
    TallymanClient(const TallymanClient&) = delete;
    TallymanClient& operator=(const TallymanClient&) = delete;

    enum class State {
        UpToDate,
        Busy,   // call it again soon
        Failed  // Tallyman could not be started, or has ended
    };
    // Takes the next steps towards showing exactly these bars. Never blocks.
    State show(const Bars& bars);
    // Returns the bars whose abort button was pressed since the last call.
    std::vector<uint32_t> takeAborted();

private:
    struct Shown {
        uint32_t id = 0;         // id used by Tallyman
        std::optional<Bar> bar;  // as currently displayed
    };

    bool isAlive();
    bool create(const Bars& bars);
    bool remove(const Bars& bars);
    bool update(Shown& shown, const Bar& bar);

    std::optional<tallyman::Segment> m_segment;
    pid_t m_process = 0;
    std::map<uint32_t, Shown> m_shown;
    std::optional<uint32_t> m_created;  // created, but its id was not received yet
};
