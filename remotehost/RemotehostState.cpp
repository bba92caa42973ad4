/*
 * Serves a client that puts commands into a shared page: each turn looks at the command there,
 * carries it out if it is known, and sets it back to None. Opening has to come first, since
 * properties are only told of an open bundle or plug-in. A property is fetched into a reply
 * buffer, which the client then reads in pieces. Opening a plug-in that can be played also runs it
 * for some blocks, so the result code covers more than finding it.
 */
#include "remotehost/RemotehostState.h"

#include <algorithm>
#include <cstdlib>

#include "platform/base/Clock.h"

using namespace remotehost;
using namespace lv2;

namespace {

constexpr int kTurn = 10;  // milliseconds
constexpr int kLongestIdleTime = 20'000;
constexpr size_t kMostReplaced = 200;

// Zero is a wildcard on the wanted side only.
bool matches(uint32_t wanted, uint32_t code) { return wanted == 0 || wanted == code; }

uint32_t typeOf(const PlugIn& plugIn)
{
    return plugIn.kind() == Kind::Instrument ? kInstrumentType : plugIn.kind() == Kind::Effect ? kEffectType : 0;
}

}  // namespace

RemotehostState::RemotehostState(Page& page) : m_page(page), m_world(PlugInWorld::shared())
{
    const char* bundle = std::getenv("CORVINA_LV2_BUNDLE");
    bundle ? m_world.open(bundle) : m_world.openAll();
}

void RemotehostState::serve()
{
    while (carryOut(m_page.command()) && m_idleTime <= kLongestIdleTime) {
        // Stands still while a command is carried out, which is how the watchdog in main.cpp
        // notices a plug-in that hangs.
        ++numTurns;
        sleepMicroseconds(kTurn * 1000);
    }
    m_page.setCommand(Command::None);
}

bool RemotehostState::carryOut(Command command)
{
    switch (command) {
    case Command::KeepAlive: break;
    case Command::Open: m_page.setResult(open()); break;
    case Command::PropertyInfo: m_page.setResult(tellSize()); break;
    case Command::GetProperty: m_page.setResult(fetch()); break;
    case Command::ReadReply: copyReply(); break;
    case Command::Quit: return false;
    // Unknown commands get no reply, and do not reset the idle time.
    default: m_idleTime += kTurn; return true;
    }
    m_idleTime = 0;
    // Cleared last, so a client that sees None finds the result and payload already in place.
    m_page.setCommand(Command::None);
    return true;
}

// ---- Components

int16_t RemotehostState::open()
{
    // Whatever was open is closed first, even if the request then turns out to be invalid. The
    // instance goes before the description it was made from.
    m_isBundleOpen = false;
    m_instance = nullptr;
    m_plugIn.reset();
    const auto wanted = m_page.request<ComponentDescription>();
    if (m_page.argument() != sizeof wanted)
        return NoComponent;
    if (wanted.type == kBundleType) {
        m_isBundleOpen = true;
        return NoError;
    }
    if (!matches(wanted.manufacturer, kMaker))
        return NoComponent;
    for (const auto& uri : m_world.plugIns()) {
        if (!matches(wanted.subtype, PlugIn::subtypeOf(uri)))
            continue;
        auto plugIn = m_world.describe(uri);
        const bool isOnlyDescribed = wanted.type == kDescriptionType;
        if (plugIn && (isOnlyDescribed || matches(wanted.type, typeOf(*plugIn)))) {
            m_plugIn = std::move(plugIn);
            // The first match decides: if it cannot be played, its error is returned and no later
            // plug-in is tried.
            const int16_t result = isOnlyDescribed ? int16_t(NoError) : play();
            if (result != NoError)
                m_plugIn.reset();
            return result;
        }
    }
    return NoComponent;
}

// Plug-ins that the program cannot play are only described.
int16_t RemotehostState::play()
{
    constexpr double rate = 48000;
    constexpr int32_t frames = 512;
    constexpr int numBlocks = 16;
    if (m_plugIn->kind() == Kind::None || !m_plugIn->obstacle().empty())
        return NoError;
    m_controls = Instance::Controls(m_plugIn->ports.size());
    Instance::reset(*m_plugIn, rate, m_controls);
    m_instance = Instance::make(*m_plugIn, rate, frames, m_controls);
    if (!m_instance)
        return CannotOpen;
    m_instance->restoreDefaultState();
    m_instance->activate();
    // 16 blocks of 512 frames are 8192 frames, about 0.17 seconds of sound at 48 kHz.
    for (int block = 0; block < numBlocks; ++block) {
        m_instance->begin();
        m_instance->run(frames);
    }
    return NoError;
}

// ---- Properties

std::optional<RemotehostState::Bytes> RemotehostState::replacedPlugIns() const
{
    const auto& uris = m_plugIn->replaces;
    if (uris.empty() || uris.size() > kMostReplaced)
        return std::nullopt;
    Bytes bytes;
    for (const auto& uri : uris) {
        const OtherPlugIn other {kMaker, typeOf(*m_plugIn), PlugIn::subtypeOf(uri), kMaker};
        const auto* from = reinterpret_cast<const uint8_t*>(&other);
        bytes.insert(bytes.end(), from, from + sizeof other);
    }
    return bytes;
}

std::optional<RemotehostState::Bytes> RemotehostState::property(uint32_t property) const
{
    ByteWriter writer;
    if (m_isBundleOpen && property == Contents) {
        write(writer, m_world.contents());
        return writer.takeData();
    }
    if (m_plugIn && property == Description) {
        write(writer, *m_plugIn);
        return writer.takeData();
    }
    return m_plugIn && property == ReplacedPlugIns ? replacedPlugIns() : std::nullopt;
}

int16_t RemotehostState::tellSize()
{
    auto request = m_page.request<PropertyInfo>();
    if (!isOpen() || m_page.argument() != sizeof request)
        return NoInstance;
    // The property is produced in full just to measure it. The reply buffer is left alone, so a
    // size can be asked for between two reads.
    const auto data = property(request.property);
    if (!data)
        return NoProperty;
    request.size = uint32_t(data->size());
    request.writable = 0;
    m_page.setRequest(request);
    return NoError;
}

int16_t RemotehostState::fetch()
{
    // Emptied before any check, so that after a failed fetch nothing of an earlier reply can be
    // read.
    m_reply.clear();
    m_numRead = 0;
    auto request = m_page.request<PropertyRequest>();
    if (!isOpen() || m_page.argument() != sizeof request)
        return NoInstance;
    auto data = property(request.property);
    if (!data)
        return request.property == ReplacedPlugIns ? NoInstance : NoProperty;
    m_reply = std::move(*data);
    // The list of replaced plug-ins is always returned completely, regardless of the requested size.
    if (request.property != ReplacedPlugIns)
        m_reply.resize(std::min<size_t>(m_reply.size(), request.size));
    // Tells the client how much there is to read: 100 if it requested 100 bytes of a description
    // that has 300.
    request.size = uint32_t(m_reply.size());
    m_page.setRequest(request);
    return NoError;
}

void RemotehostState::copyReply()
{
    // A reply of 100 bytes, read with an argument of 60, gives 60, then 40, then nothing, provided
    // that the payload has room for 60.
    const size_t count = std::min({size_t(m_page.argument()), m_reply.size() - m_numRead, Page::kPayloadSize});
    std::copy_n(m_reply.begin() + std::ptrdiff_t(m_numRead), count, m_page.payload().begin());
    m_numRead += count;
}

