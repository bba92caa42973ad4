/*
 * Formats printf-style messages and passes them to syslog, errors as LOG_ERR and warnings as
 * LOG_WARNING; arguments must match the format.
 */
#include "kxfiles/Offered/XStream/CALog.h"

#include <syslog.h>

#include <cstdarg>

void CALogError(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    vsyslog(LOG_ERR, format, arguments);
    va_end(arguments);
}

void CALogWarning(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    vsyslog(LOG_WARNING, format, arguments);
    va_end(arguments);
}
