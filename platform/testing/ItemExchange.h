// Exchanges two files or folders again and again while it exists, as somebody could who can write where they are.
#pragma once

#include <fcntl.h>

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <thread>
#include <utility>

inline namespace platform_testing {

class ItemExchange {
public:
    ItemExchange(std::filesystem::path one, std::filesystem::path other)
        : m_thread([one = std::move(one), other = std::move(other)](const std::stop_token& end) {
              while (!end.stop_requested()) {
                  ::renameat2(AT_FDCWD, one.c_str(), AT_FDCWD, other.c_str(), RENAME_EXCHANGE);
                  std::this_thread::sleep_for(
                      std::chrono::microseconds(10));  // the disk does one thing after the other
              }
          })
    {
    }

private:
    std::jthread m_thread;
};

}  // namespace platform_testing
