// Scope guard that prevents the desktop from blanking or locking the screen and from suspending. Requests are
// asynchronous; desktops that do not support them are ignored. Main thread only.
//
//     m_inhibition.emplace(tr("A concert is performed"));
//     m_inhibition->reportActivity();  // now and then
#pragma once

#include <QString>
#include <memory>

class IdleInhibition {
public:
    // The desktop may show the reason to the user.
    explicit IdleInhibition(const QString& reason);
    ~IdleInhibition();
    IdleInhibition(const IdleInhibition&) = delete;
    IdleInhibition& operator=(const IdleInhibition&) = delete;

    // Resets the X server's screen saver timer, as a key press would. Needed without a desktop environment: call it
    // regularly.
    void reportActivity() const;

private:
    struct Request;
    const std::shared_ptr<Request> m_request;
};
