// Part of all programs that use Qt, those of the tests too: what the sanitizers are not to report, as it isn't ours,
// and what they do not know of the system.
#include "platform/base/Sanitizers.h"

#if CORVINA_THREAD_SANITIZER
#if defined(__clang__)
#include <pthread.h>
#include <sched.h>
#include <sys/types.h>

#include <cstdarg>
#include <ctime>

// Qt's child processes share the memory of their parent until they run another program. The sanitizer keeps its books
// there, takes the child for a fork, and stops the parent because it finds the child's entries. So they get a copy.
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

// What std::timed_mutex calls. The sanitizer overlooks it, and then finds unlocked what is locked; it knows the same
// with the wall clock.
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

// Calls that QMetaObject::invokeMethod() hands to another thread. The sanitizer doesn't see the lock of Qt's event
// queue, and takes for a race that one thread reads there what the other one has written.
namespace {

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
            __tsan_release(self);  // either thread may be the last to let go of it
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

// Qt, X11 and JACK are not built with the sanitizer, which therefore misses how they keep their own threads apart: the
// ones that read from the screen and the session bus; that Qt's event thread has ended before the first; and that JACK
// passes the buffers of one client on to another. What xcb unlocks as its last deed seems to be unlocked by its caller,
// the detector of repeated keys. The same goes for the graphics driver and its threads, and for the languages that
// HarfBuzz keeps for all threads in a list without locks. The C library guards its time zone with a lock of its own.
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
           "race:Synth::hear\n";
}

// X11 closes its connection with a lock held. The sanitizer of clang 16 can hang when it looks for whoever locked it, and
// the program then never ends.
extern "C" const char* __tsan_default_options() { return "report_destroy_locked=0"; }
#elif CORVINA_ADDRESS_SANITIZER
#include <dlfcn.h>
#include <link.h>

#include <string_view>

// What Qt's connection to the session bus keeps until the end, what fontconfig loses as it starts, the ports that Lilv
// loses when a plug-in is found again in another folder, and one buffer of Mesa's software driver. What we get from
// Lilv is freed by LilvPointers.h. Serd leaks a string if a plug-in throws an exception while it saves its settings.
extern "C" const char* __lsan_default_suppressions()
{
    return "leak:libdbus-1\nleak:libfontconfig\nleak:liblilv-0\nleak:libserd-0\nleak:swrast_dri\n";
}

// Graphics drivers stay loaded until the end, when reports need their names.
extern "C" int dlclose(void* library) noexcept
{
    const link_map* loaded = nullptr;
    if (dlinfo(library, RTLD_DI_LINKMAP, &loaded) == 0 && std::string_view(loaded->l_name).ends_with("_dri.so"))
        return 0;
    static const auto close = reinterpret_cast<int (*)(void*)>(dlsym(RTLD_NEXT, "dlclose"));
    return close(library);
}
#endif
