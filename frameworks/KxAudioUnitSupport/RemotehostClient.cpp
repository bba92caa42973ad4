/*
 * Runs the helper program remotehost for one bundle and exchanges requests and replies with it
 * through a shared page. The constructor creates and maps the page, then starts the process, which
 * gets the page as descriptor 3. A request is written to the page before `send` sets the command
 * and waits until the other side clears it. `contents` and `describe` open a component, fetch one
 * of its properties in parts and decode the bytes. Once the process has ended it is not started
 * again, and further requests fail at once.
 */
#include "frameworks/KxAudioUnitSupport/RemotehostClient.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <string_view>

#include "platform/base/Clock.h"
#include "platform/base/Descriptor.h"
#include "platform/base/HelperProgram.h"
#include "platform/base/OpenFile.h"

using namespace remotehost;

namespace {

constexpr uint64_t kSecond = 1'000'000;
constexpr size_t kLargestReply = 1 << 24;

// Creates a file without a name: nobody else can open it, and nothing is left of it after a crash.
Descriptor makePage()
{
    Descriptor page(::memfd_create("corvina-remotehost", MFD_CLOEXEC));
    // A new memory file is empty, and Page::map refuses files smaller than a page.
    return page.isOpen() && ::ftruncate(page.get(), Page::kSize) == 0 ? std::move(page) : Descriptor(-1);
}

pid_t start(const Descriptor& page, const std::string& bundle)
{
    constexpr int descriptorOfPage = 3;
    constexpr std::string_view variable = "CORVINA_LV2_BUNDLE=";
    // `environment` will point into this string, so it must live until the process has started.
    std::string ours = std::string(variable) + bundle;
    std::vector<char*> environment;
    // Inherited entries for the variable are dropped, so that the process sees only the value for
    // this bundle.
    for (char** entry = environ; *entry; ++entry) {
        if (!std::string_view(*entry).starts_with(variable))
            environment.push_back(*entry);
    }
    environment.push_back(ours.data());
    environment.push_back(nullptr);

    // Discard the plug-ins' output.
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    for (const int output : {STDOUT_FILENO, STDERR_FILENO})
        posix_spawn_file_actions_addopen(&actions, output, "/dev/null", O_WRONLY, 0);
    // The page's own descriptor closes when the new program starts, but its duplicate does not
    // inherit that flag and stays open.
    posix_spawn_file_actions_adddup2(&actions, page.get(), descriptorOfPage);
    return startHelperProgram("remotehost", actions, pathOf(descriptorOfPage), environment.data());
}

}  // namespace

// m_file is declared before m_page and so exists when its path is mapped. If there is no page,
// m_process stays 0 and the client counts as not alive.
RemotehostClient::RemotehostClient(const std::filesystem::path& bundle, const std::atomic<bool>& mustStop)
    : m_file(makePage()), m_page(Page::map(pathOf(m_file.get()))), m_mustStop(mustStop)
{
    if (m_page)
        m_process = start(m_file, bundle);
}

RemotehostClient::~RemotehostClient() { end(); }

void RemotehostClient::end()
{
    if (!isAlive())
        return;
    kill(m_process, SIGKILL);
    // Collects the exit status, so that no zombie process remains.
    waitpid(m_process, nullptr, 0);
    m_process = 0;
}

bool RemotehostClient::send(Command command, uint32_t argument)
{
    if (!isAlive())
        return false;
    m_page->setArgument(argument);
    // Must come last: the other process may start as soon as it sees the command, and reads the
    // argument and request then.
    m_page->setCommand(command);
    for (const uint64_t start = microsecondsNow(); m_page->command() != Command::None; sleepMicroseconds(1000)) {
        // 0 means that the process still runs. Otherwise it has ended and been collected, or
        // cannot be waited for, so there is nothing left to kill.
        if (waitpid(m_process, nullptr, WNOHANG) != 0) {
            m_process = 0;
            return false;
        }
        // A process that is still busy could write to the page during a later request, so it is
        // killed rather than left alone.
        if (m_mustStop || microsecondsNow() - start > kMostSeconds * kSecond) {
            end();
            return false;
        }
    }
    return true;
}

int16_t RemotehostClient::open(const ComponentDescription& component)
{
    // Also protects the access to m_page, which is empty if mapping failed.
    if (!isAlive())
        return CannotOpen;
    m_page->setRequest(component);
    return send(Command::Open, sizeof component) ? m_page->result() : int16_t(CannotOpen);
}

std::vector<uint8_t> readProperty(
    Page& page, Property property, const std::function<bool(Command command, uint32_t argument)>& send)
{
    page.setRequest(PropertyInfo {.property = property});
    if (!send(Command::PropertyInfo, sizeof(PropertyInfo)) || page.result() != NoError)
        return {};
    // Copied once, because the value in the page can change between the check and its use.
    const size_t size = page.request<PropertyInfo>().size;
    page.setRequest(PropertyRequest {.property = property, .size = uint32_t(size)});
    if (size > kLargestReply || !send(Command::GetProperty, sizeof(PropertyRequest)) || page.result() != NoError)
        return {};
    // The reply may be shorter than announced, but never longer than the size checked above.
    std::vector<uint8_t> reply(std::min<size_t>(page.request<PropertyRequest>().size, size));
    for (size_t done = 0; done < reply.size();) {
        // A reply of 10,000 bytes arrives in parts of 4086, 4086 and 1828 bytes.
        const size_t part = std::min(reply.size() - done, Page::kPayloadSize);
        if (!send(Command::ReadReply, uint32_t(part)))
            return {};
        std::copy_n(page.payload().begin(), part, reply.begin() + std::ptrdiff_t(done));
        done += part;
    }
    return reply;
}

std::vector<uint8_t> RemotehostClient::property(Property property)
{
    if (!isAlive())
        return {};
    return readProperty(
        *m_page, property, [this](Command command, uint32_t argument) { return send(command, argument); });
}

std::optional<lv2::BundleContents> RemotehostClient::contents()
{
    if (open({.type = kBundleType}) != NoError)
        return std::nullopt;
    const auto reply = property(Contents);
    ByteReader reader(reply);
    return lv2::readBundleContents(reader);
}

bool RemotehostClient::open(const std::string& uri)
{
    return open({.subtype = lv2::PlugIn::subtypeOf(uri), .manufacturer = lv2::kMaker}) == NoError;
}

std::optional<lv2::PlugIn> RemotehostClient::describe(const std::string& uri)
{
    const auto subtype = lv2::PlugIn::subtypeOf(uri);
    const bool isOpen = open({.type = kDescriptionType, .subtype = subtype, .manufacturer = lv2::kMaker}) == NoError;
    return isOpen ? description() : std::nullopt;
}

// Needs a component opened before, by `describe` or the public `open`.
std::optional<lv2::PlugIn> RemotehostClient::description()
{
    const auto reply = property(Description);
    ByteReader reader(reply);
    return lv2::readPlugIn(reader);
}
