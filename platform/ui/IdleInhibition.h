// Keeps the desktop from blanking or locking the screen and from going to sleep, for as long as it lives. Nothing waits
// for the desktop's answer, and one that knows no such request changes nothing. Main thread only.
//
//     m_inhibition.emplace(tr("A concert is performed"));
//     m_inhibition->reportActivity();  // now and then
#pragma once

#include <QString>
#include <memory>

class IdleInhibition {
public:
    // The reason is what the desktop shows its user.
    explicit IdleInhibition(const QString& reason);
    ~IdleInhibition();
    IdleInhibition(const IdleInhibition&) = delete;
    IdleInhibition& operator=(const IdleInhibition&) = delete;

    // A screen without a desktop's services blanks by itself some minutes after the last key or movement of the mouse.
    // This counts as one.
    void reportActivity() const;

private:
    struct Request;
    const std::shared_ptr<Request> m_request;
};
