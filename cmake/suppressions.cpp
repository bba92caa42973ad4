// Linked into every program that uses Qt, tests included. Tells the sanitizers which reports to leave out because they
// are about other libraries, and wraps system and Qt functions that the sanitizers misunderstand.
#include "platform/base/Sanitizers.h"

#if CORVINA_THREAD_SANITIZER
#if defined(__clang__)
#include <pthread.h>
#include <sched.h>
#include <sys/types.h>

#include <cstdarg>
#include <ctime>

// Qt starts child processes that share the parent's memory until they run another program. The sanitizer treats them as
// forks, and their changes to its own records, which are in that memory, would make it abort the parent. Without
// CLONE_VM the child gets a copy.
extern "C" int __interceptor_clone(int (*)(void*), void*, int, void*, pid_t*, void*, pid_t*);

extern "C" int clone(int (*run)(void*), void* stack, int flags, void* argument, ...) noexcept
{
    va_list rest;
    va_start(rest, argument);
    auto* parentId = va_arg(rest, pid_t*);
    auto* storage = va_arg(rest, void*);
    auto* childId = va_arg(rest, pid_t*);
    va_end(rest);
    return __interceptor_clone(run, stack, flags & ~CLONE_VM, argument, parentId, storage, childId);
}

// std::timed_mutex calls this function. The sanitizer doesn't intercept it and would take the mutex for unlocked. So
// this calls pthread_mutex_timedlock(), which it does intercept, and which takes the wall clock's time.
extern "C" int pthread_mutex_clocklock(pthread_mutex_t* mutex, clockid_t clock, const timespec* end) noexcept
{
    constexpr long second = 1'000'000'000;
    timespec now {};
    timespec wallEnd {};
    clock_gettime(clock, &now);
    clock_gettime(CLOCK_REALTIME, &wallEnd);
    const long nanoseconds = wallEnd.tv_nsec + end->tv_nsec - now.tv_nsec + second;
    wallEnd.tv_sec += end->tv_sec - now.tv_sec + nanoseconds / second - 1;
    wallEnd.tv_nsec = nanoseconds % second;
    return pthread_mutex_timedlock(mutex, &wallEnd);
}

#if defined(QT_CORE_LIB)
#include <QObject>
#include <QThreadPool>
#include <dlfcn.h>
#include <sanitizer/tsan_interface.h>

namespace {

// A call that QMetaObject::invokeMethod() passes to another thread. The sanitizer doesn't see the lock of Qt's event
// queue and would report a data race between the two threads. So this tells it about their order.
class HandedCall : public QtPrivate::QSlotObjectBase {
public:
    explicit HandedCall(QSlotObjectBase* call) : QSlotObjectBase(&act), m_call(call) {}

private:
    static void act(int operation, QSlotObjectBase* self, QObject* receiver, void** arguments, bool*)
    {
        __tsan_acquire(self);
        auto* handed = static_cast<HandedCall*>(self);
        if (operation == Call) {
            handed->m_call->call(receiver, arguments);
            __tsan_release(self);  // either thread may be the one that destroys it
        } else if (operation == Destroy) {
            handed->m_call->destroyIfLastRef();
            delete handed;
        }
    }

    QSlotObjectBase* const m_call;
};

}  // namespace

bool QMetaObject::invokeMethodImpl(
    QObject* object, QtPrivate::QSlotObjectBase* call, Qt::ConnectionType type, void* result)
{
    using Function = bool(QObject*, QtPrivate::QSlotObjectBase*, Qt::ConnectionType, void*);
    static auto* const original = reinterpret_cast<Function*>(dlsym(RTLD_NEXT,
        "_ZN11QMetaObject16invokeMethodImplEP7QObjectPN9QtPrivate15QSlotObjectBaseEN2Qt14ConnectionTypeEPv"));
    auto* handed = new HandedCall(call);
    __tsan_release(handed);
    return original(object, handed, type, result);
}

// The same for functions that Qt's threads run.
void QThreadPool::start(std::function<void()> function, int priority)
{
    class HandedTask : public QRunnable {
    public:
        explicit HandedTask(std::function<void()> function) : m_function(std::move(function)) {}
        void run() override
        {
            __tsan_acquire(this);
            m_function();
        }

    private:
        const std::function<void()> m_function;
    };
    auto* task = new HandedTask(std::move(function));
    __tsan_release(task);
    start(task, priority);
}
#endif
#endif

// These libraries are not built with the sanitizer, and it doesn't see how they synchronise their threads:
// - Qt, GLib, X11, xcb, the graphics driver, and the C library with its time zone.
// - HarfBuzz, which keeps a lock-free list of languages for all threads.
// - JACK, which passes the buffers of one client to another: jack_midi_event_write, Room::play and the functions named
//   "hear".
// - xcb once more: a mutex that it unlocks at the end of a call seems to be unlocked by the caller, KeyRepeatDetector.
// Tests do two things on the main thread that the program never does there: they change how long it waits for a disk
// (setDiskHangs), and update the engine, so that it has happened when the call returns (RandomConcert::enter).
extern "C" const char* __tsan_default_suppressions()
{
    return "called_from_lib:libQt6Core.so\n"
           "called_from_lib:libQt6Gui.so\n"
           "called_from_lib:libQt6XcbQpa.so\n"
           "called_from_lib:libglib-2.0.so\n"
           "called_from_lib:libxcb.so\n"
           "race:libX11.so\n"
           "mutex:libX11.so\n"
           "deadlock:libX11.so\n"
           "mutex:KeyRepeatDetector\n"
           "mutex:libGLX_mesa.so\n"
           "mutex:_dri.so\n"
           "race:_dri.so\n"
           "race:libharfbuzz.so\n"
           "race:tzset_internal\n"
           "race:QWaitCondition::~QWaitCondition\n"
           "race:jack_midi_event_write\n"
           "race:TimedDesk::Ear::hear\n"
           "race:stage::Listener::hear\n"
           "race:Synth::hear\n"
           "race:Room::play\n"
           "race:setDiskHangs\n"
           "race:RandomConcert::enter\n";
}

// X11 destroys a locked mutex when it closes its connection. The sanitizer of clang 16 can hang while it reports that,
// and the program would never end.
extern "C" const char* __tsan_default_options() { return "report_destroy_locked=0"; }
#elif CORVINA_ADDRESS_SANITIZER
#include <dlfcn.h>
#include <link.h>

#include <string_view>

// Known leaks of other libraries:
// - libdbus: Qt's connection to the session bus, which is kept until the end.
// - fontconfig: memory allocated when it starts.
// - Lilv: the ports of a plug-in that is found again in another folder. LilvPointers.h frees what it returns to us.
// - Serd: a string, if a plug-in throws an exception while it saves its settings.
// - Mesa's software driver: one buffer.
extern "C" const char* __lsan_default_suppressions()
{
    return "leak:libdbus-1\nleak:libfontconfig\nleak:liblilv-0\nleak:libserd-0\nleak:swrast_dri\n";
}

// Keeps graphics drivers loaded until the end, as the leak reports need their symbols.
extern "C" int dlclose(void* library) noexcept
{
    const link_map* loaded = nullptr;
    if (dlinfo(library, RTLD_DI_LINKMAP, &loaded) == 0 && std::string_view(loaded->l_name).ends_with("_dri.so"))
        return 0;
    static const auto close = reinterpret_cast<int (*)(void*)>(dlsym(RTLD_NEXT, "dlclose"));
    return close(library);
}
#endif
