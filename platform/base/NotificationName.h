// The name of a notification, with the type of its details. Each is declared once, in the header of its sender. Strings
// do not convert to names, so a misspelt name or details of the wrong type do not compile.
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

// A name without the type of its details, for code that only forwards notifications.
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

// Parameter type for functions that post. The details' type is deduced from the name alone, so callers can write
// {slot}. With the default `NoDetails()`, the argument can be omitted, but only for names without details.
template <typename Details>
using NotificationDetails = std::type_identity_t<Details>;
