// Part of every test program and of Corvina: what the sanitizers are not to report, as it isn't ours.
#include "platform/base/Sanitizers.h"

#if CORVINA_THREAD_SANITIZER
// Qt, X11 and JACK are not built with the sanitizer, which therefore misses how they keep their own threads apart: the
// ones that read from the screen and the session bus; that Qt's event thread has ended before the first; and that JACK
// passes the buffers of one client on to another. The same goes for the graphics driver and its threads.
extern "C" const char* __tsan_default_suppressions()
{
    return "called_from_lib:libQt6Core.so\n"
           "called_from_lib:libQt6Gui.so\n"
           "called_from_lib:libQt6XcbQpa.so\n"
           "called_from_lib:libglib-2.0.so\n"
           "called_from_lib:libxcb.so\n"
           "mutex:libX11.so\n"
           "deadlock:libX11.so\n"
           "mutex:libGLX_mesa.so\n"
           "race:_dri.so\n"
           "race:QWaitCondition::~QWaitCondition\n"
           "race:jack_midi_event_write\n";
}
#elif CORVINA_ADDRESS_SANITIZER
// What Qt's connection to the session bus keeps until the end.
extern "C" const char* __lsan_default_suppressions() { return "leak:libdbus-1\n"; }
#endif
