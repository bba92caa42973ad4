// Logs what the parts of the program announce to each other, as the submenu "Debug Notifications" asks for it. The
// switches are those of the whole process: they outlive the window in whose menu they were set. Main thread only.
#pragma once

#include <QString>

class AnyNotificationName;

enum class NotificationTrace { All, Platform, Register, Post, count };

bool isTracing(NotificationTrace what);
void setTracing(NotificationTrace what, bool isOn);

// The name under which the log shows a notification; empty for those that come too often to be of any use. The engine
// framework of this family numbers its messages, "UM_1175", and the log names them.
QString tracedName(AnyNotificationName name, bool tracesPlatform);
