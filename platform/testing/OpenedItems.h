// Notices which items of a folder are opened, by whatever program.
//
//     OpenedItems opened(folder);
//     ...
//     EXPECT_EQ(opened.take(), std::set<std::string> {"file"});
#pragma once

#include <sys/inotify.h>
#include <unistd.h>

#include <array>
#include <filesystem>
#include <set>
#include <stdexcept>
#include <string>

#include "platform/base/Descriptor.h"

class OpenedItems {
public:
    explicit OpenedItems(const std::filesystem::path& folder)
    {
        if (::inotify_add_watch(m_events.get(), folder.c_str(), IN_OPEN) < 0)
            throw std::runtime_error("The test cannot watch its folder.");
    }

    // The names of those that were opened since the last call; "" is the folder itself.
    std::set<std::string> take()
    {
        std::set<std::string> opened;
        alignas(inotify_event) std::array<char, 16'384> events {};
        for (ssize_t size = 0; (size = ::read(m_events.get(), events.data(), events.size())) > 0;) {
            for (ssize_t at = 0; at < size;) {
                const auto* event = reinterpret_cast<const inotify_event*>(events.data() + at);
                opened.insert(event->len > 0 ? event->name : "");
                at += ssize_t(sizeof(inotify_event) + event->len);
            }
        }
        return opened;
    }

private:
    const Descriptor m_events {::inotify_init1(IN_NONBLOCK | IN_CLOEXEC)};
};
