// Messages of the streaming layer to the system's log. Never from real-time threads.
#pragma once

[[gnu::format(printf, 1, 2)]] void CALogError(const char* format, ...);
[[gnu::format(printf, 1, 2)]] void CALogWarning(const char* format, ...);
