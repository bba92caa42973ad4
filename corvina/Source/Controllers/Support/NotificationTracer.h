// Logs notifications between parts of the program, as selected in the submenu "Debug Notifications". The settings apply
// to the whole process, and stay in effect when the window closes. Main thread only.
#pragma once

#include <QString>

class AnyNotificationName;

enum class NotificationTrace { All, Platform, Register, Post, count };

bool isTracing(NotificationTrace what);
void setTracing(NotificationTrace what, bool isOn);

// The name of a notification in the log; empty for those that are too frequent to be useful. Messages of the engine
// framework are logged by number, such as "UM_1175".
QString tracedName(AnyNotificationName name, bool tracesPlatform);
