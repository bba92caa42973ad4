// Part of every test program and of Corvina: what the sanitizers are not to report, as it isn't ours.
#if defined(__SANITIZE_THREAD__)
// Qt and JACK are not built with the sanitizer, which therefore misses that Qt's event thread has ended before the
// first, and that JACK passes the buffers of one client on to another.
extern "C" const char* __tsan_default_suppressions()
{
    return "race:QWaitCondition::~QWaitCondition\nrace:jack_midi_event_write\n";
}
#elif defined(__SANITIZE_ADDRESS__)
// What Qt's connection to the session bus keeps until the end.
extern "C" const char* __lsan_default_suppressions() { return "leak:libdbus-1\n"; }
#endif
