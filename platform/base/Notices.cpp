/*
 * Keeps one list of listeners for the whole program, created at first use; each Listener holds the
 * token of its entry.
 */
#include "platform/base/Notices.h"

#include <utility>

#include "platform/base/Listeners.h"

namespace notices {

namespace {

Listeners<Notice>& listeners()
{
    static Listeners<Notice> all;
    return all;
}

}  // namespace

void passOn(const Notice& notice)
{
    listeners().call(notice);
}

Listener::Listener(std::function<void(const Notice&)> hear) : m_token(listeners().add(std::move(hear))) {}

Listener::~Listener() = default;

}  // namespace notices
