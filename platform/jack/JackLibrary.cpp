#include "platform/jack/JackLibrary.h"

#include <dlfcn.h>
#include <execinfo.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <optional>
#include <random>
#include <string_view>

#include "platform/base/Log.h"
#include "platform/base/Sanitizers.h"
#include "platform/jack/DelayedUnmapping.h"

namespace {

void dropText(const char*) {}

std::optional<JackLibrary> load(const char* file, int flags = 0)
{
    void* handle = dlopen(file, RTLD_NOW | RTLD_LOCAL | flags);
    if (!handle)
        return std::nullopt;
    JackLibrary library;
    bool isWhole = true;
#define X(name)                                                                                                        \
    library.name = reinterpret_cast<decltype(library.name)>(dlsym(handle, "jack_" #name));                             \
    isWhole = isWhole && library.name;
    JACK_FUNCTIONS(X)
#undef X
    if (!isWhole)
        return std::nullopt;
    const auto getVersion = reinterpret_cast<const char* (*)()>(dlsym(handle, "jack_get_version_string"));
    const std::string_view version = getVersion ? getVersion() : "";
    library.isJack2 = version.starts_with("1.9.");
    if (version.find("PipeWire") != std::string_view::npos && !delayUnmapping("libpipewire-0.3.so.0"))
        logMessage("PipeWire's library may end the program when a microphone comes loose.");
    // The library writes to the server's socket: without this, a server that has just died would end the program.
    std::signal(SIGPIPE, SIG_IGN);
    // Otherwise the library writes a few lines for each attempt to find a server.
    library.set_error_function(dropText);
    library.set_info_function(dropText);
    // The library asks for this text when it may not lock memory, and can cancel the thread that does. If the text were
    // looked up then for the first time, a lock of the C library would be held for ever.
    (void)std::strerror(ENOMEM);
    // It can also cancel a thread that is just ending. The first one that ends in the program would load the unwinder
    // then, as this does, and the lock of the dynamic linker would be held for ever.
    void* caller = nullptr;
    (void)backtrace(&caller, 1);
    return library;
}

std::string environment(const char* name, const std::string& otherwise = {})
{
    const char* value = std::getenv(name);
    return value && *value ? value : otherwise;
}

constexpr uid_t nobody = uid_t(-1);

// The user whose program listens there.
uid_t listenerAt(const std::string& socketPath)
{
    sockaddr_un address {};
    address.sun_family = AF_UNIX;
    socketPath.copy(address.sun_path, sizeof address.sun_path - 1);
    // A server that does not respond may have no room left for connections: do not wait for it.
    const int probe = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    ucred listener {.pid = 0, .uid = nobody, .gid = 0};
    socklen_t size = sizeof listener;
    if (connect(probe, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0)
        getsockopt(probe, SOL_SOCKET, SO_PEERCRED, &listener, &size);
    close(probe);
    return listener.uid;
}

std::string fullName(const std::string& server)
{
    const auto name = server.empty() ? environment("JACK_DEFAULT_SERVER") : server;
    return name.empty() ? "default" : name;
}

std::string inFileName(std::string serverOrClient)
{
    std::ranges::replace(serverOrClient, '/', '_');
    return serverOrClient;
}

std::string socketOf(const std::string& serverOrClient)
{
    return "/dev/shm/jack_" + inFileName(serverOrClient) + "_" + std::to_string(getuid()) + "_0";
}

// With which the server wakes a client in each cycle.
std::string futexOf(const std::string& client, const std::string& server)
{
    return "/dev/shm/jack_sem." + std::to_string(getuid()) + "_" + server + "_" + inFileName(client);
}

// Anybody can make files in /dev/shm under the names that JACK's library uses for this user.
bool isSomebodyElses(const std::string& path)
{
    struct stat item {};
    return lstat(path.c_str(), &item) == 0 && item.st_uid != getuid();
}

// The library maps a database from this folder into the program: whoever can change it could end the program.
bool isDatabaseSafe()
{
    const auto folder = "/dev/shm/jack_db-" + std::to_string(getuid());
    (void)mkdir(folder.c_str(), S_IRWXU);  // as the library does, so that nobody else can be first
    if (!isSomebodyElses(folder))
        return true;
    static std::once_flag isLogged;
    std::call_once(isLogged, [&] { logMessage("JACK cannot be used: %s belongs to another user.", folder.c_str()); });
    return false;
}

// Whether to try to open a client. JACK's library first opens a database that it shares with the server, and crashes
// the program if a server starts or ends at that moment. So this checks the server's socket instead. Anybody can make a
// socket there, and the library believes whatever it says: only the user's own server counts, or the administrator's.
bool mayFindServer(const JackLibrary& library, const std::string& server)
{
    if (!library.isJack2 || std::getenv("JACK_PROMISCUOUS_SERVER"))
        return true;
    const auto owner = listenerAt(socketOf(server));
    return (owner == getuid() || owner == 0) && isDatabaseSafe();
}

bool isPipeWireRunning()
{
    const auto name = environment("PIPEWIRE_REMOTE", "pipewire-0");
    const auto folder = environment("PIPEWIRE_RUNTIME_DIR", environment("XDG_RUNTIME_DIR"));
    return listenerAt(name.starts_with('/') ? name : folder + "/" + name) != nobody;
}

}  // namespace

uint64_t JackLibrary::instanceOfServer(const std::string& server) const
{
    struct stat socket {};
    return isJack2 && stat(socketOf(fullName(server)).c_str(), &socket) == 0 ? socket.st_ino : 0;
}

std::string JackLibrary::possibleClientName(const std::string& wanted, const std::string& server) const
{
    const auto isTaken = [&](const std::string& name) {
        return isSomebodyElses(socketOf(name)) || isSomebodyElses(futexOf(name, fullName(server)));
    };
    auto name = wanted;
    for (int i = 1; isJack2 && isTaken(name); ++i) {
        if (i < 100)
            name = wanted + (i < 10 ? "-0" : "-") + std::to_string(i);  // as JACK numbers clients of one name
        else
            name = wanted + "-" + std::to_string(std::random_device()());  // which nobody can have taken before
    }
    return name;
}

const JackLibrary* JackLibrary::forRunningServer(const std::string& server)
{
    // Since version 0.3.71, PipeWire gives ports aliases, which tell their hardware, only on request.
    static const int hasRequested = setenv("PIPEWIRE_PROPS", "{ jack.fill-aliases = true }", 0);
    (void)hasRequested;
    // Both may be installed while the program runs. Neither is ever destroyed: JACK's watcher can still use them while
    // the program ends.
    static auto& standard = *new std::optional<JackLibrary>;
    static auto& pipeWire = *new std::optional<JackLibrary>;
    static std::mutex mutex;
    const std::lock_guard lock(mutex);
    // Load this one first: once PipeWire's library is loaded, this name would refer to it. Under pw-jack, and on some
    // distributions, it is PipeWire's anyway.
    if (!standard && !pipeWire)
        standard = load("libjack.so.0");
    if (standard && mayFindServer(*standard, fullName(server)))
        return &*standard;
    if (!server.empty() || !environment("JACK_DEFAULT_SERVER").empty() || !isPipeWireRunning())
        return nullptr;
    // It calls its own functions, which must not be those of JACK's library, to which tests are linked. Sanitizers
    // reject this flag.
    constexpr int flags = CORVINA_ADDRESS_SANITIZER || CORVINA_THREAD_SANITIZER ? 0 : RTLD_DEEPBIND;
    if (!pipeWire)
        pipeWire = load("/usr/$LIB/pipewire-0.3/jack/libjack.so.0", flags);
    return pipeWire ? &*pipeWire : nullptr;
}
