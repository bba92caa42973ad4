// The name of a notification, with the type of its details. Each is declared once, in the header of its sender, and no
// string converts to one: a misspelt name, or details of another type, do not compile.
//
//     static constexpr NotificationName<> didLoadNotification {"Document Did Load Notification"};
//
//     struct SlotChange {
//         int slot = 0;
//     };
//     static constexpr NotificationName<SlotChange> insertChangedNotification {"Channel Insert Changed Notification"};
//
// Application code posts with platform/model/observing/NotificationCenter.h, engine code with Notices.h.
#pragma once

#include <string_view>
#include <type_traits>

struct NoDetails {};

// A name without the type of its details, for code that only passes notifications on.
class AnyNotificationName {
public:
    constexpr AnyNotificationName() = default;
    constexpr std::string_view text() const { return m_text; }
    friend constexpr bool operator==(AnyNotificationName, AnyNotificationName) = default;

protected:
    constexpr explicit AnyNotificationName(std::string_view text) : m_text(text) {}

private:
    std::string_view m_text;
};

template <typename Details = NoDetails>
class NotificationName : public AnyNotificationName {
public:
    consteval explicit NotificationName(const char* text) : AnyNotificationName(text) {}
};

// The parameter of a function that posts. The name alone decides its type, so that callers can write {slot}; with the
// default `NoDetails()` it can be left out for names without details, and only for these.
template <typename Details>
using NotificationDetails = std::type_identity_t<Details>;
