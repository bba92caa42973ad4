/*
 * Finds out once what the graphics can do and answers all later questions from the stored result.
 * The main thread's first question creates a temporary context, collects its facts, and has
 * WsGraphics::of turn them into a level. The free functions all read the result through
 * graphics(), under a lock. WsForcedGraphics replaces the stored result and puts the former one
 * back.
 */
#include "corvina/Source/Workspace/Standard/Render/GL/WsGraphicsLevel.h"

#include <QCoreApplication>
#include <QOpenGLContext>
#include <QThread>
#include <algorithm>
#include <mutex>
#include <optional>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLUtilities.h"
#include "platform/ui/GLContext.h"

namespace {

// Guards the result below. It is held during the whole detection and is not recursive, so nothing
// that detection calls may ask for the level.
std::mutex detectionLock;
std::optional<WsGraphics> detected;

WsRendererFacts factsOfTemporaryContext()
{
    const auto gl = GLContext::create(QSurfaceFormat());
    if (!gl)
        return {.vendor = {}, .renderer = {}, .supportsShaders = false};
    const auto text = [&](GLenum which) {
        const auto* string = reinterpret_cast<const char*>(gl->glGetString(which));
        return std::string(string ? string : "");
    };
    WsRendererFacts facts {
        text(GL_VENDOR), text(GL_RENDERER), WsGLSupportsShaders(*gl), WsGLMainDisplayVideoMemory(*gl)};
    gl->glGetIntegerv(GL_MAX_TEXTURE_SIZE, &facts.maxTextureSize);
    return facts;
}

WsGraphics detect()
{
    // The temporary context takes the place of the current one, so the caller's context and
    // surface are noted first and restored afterwards.
    auto* previous = QOpenGLContext::currentContext();
    auto* surface = previous ? previous->surface() : nullptr;
    const auto found = WsGraphics::of(factsOfTemporaryContext());
    if (previous)
        previous->makeCurrent(surface);
    return found;
}

WsGraphics graphics()
{
    const std::lock_guard lock(detectionLock);
    if (!detected && qApp && QThread::currentThread() == qApp->thread())
        detected = detect();
    // The default is returned but not stored, so the main thread can still detect later.
    return detected.value_or(WsGraphics());
}

void setGraphics(const WsGraphics& graphics)
{
    const std::lock_guard lock(detectionLock);
    detected = graphics;
}

int levelForVideoMemory(uint64_t bytes)
{
    constexpr uint64_t mebibyte = 1 << 20;
    // Unknown memory counts as plenty. The limits belong to the lower level: exactly 128 MiB gives
    // 3, exactly 64 MiB gives 2.
    if (bytes == 0 || bytes > 128 * mebibyte)
        return 4;
    return bytes > 64 * mebibyte ? 3 : 2;
}

}  // namespace

WsGraphics WsGraphics::of(const WsRendererFacts& facts)
{
    const auto vendorIs = [&](const char* name) { return facts.vendor.find(name) != std::string::npos; };
    const auto rendererIs = [&](const char* name) { return facts.renderer.find(name) != std::string::npos; };

    WsGraphics graphics;
    // The order matters: missing shaders outweigh the name, and "GMA" outweighs the memory. A "GMA
    // X3100" with shaders is therefore level 1.
    graphics.level = !facts.supportsShaders ? 0 : rendererIs("GMA") ? 1 : levelForVideoMemory(facts.videoMemory);
    graphics.maxTextureSize = facts.maxTextureSize;
    if (vendorIs("ATI Technologies")) {
        graphics.maxTextureSize = std::min(graphics.maxTextureSize, 2048);
        if (rendererIs("Radeon 9600"))
            graphics.level = 2;
    }
    if (vendorIs("NVIDIA Corporation") && rendererIs("GeForce FX 5200"))
        graphics.level = 2;
    graphics.isGMAX3100 = vendorIs("Intel Inc") && rendererIs("GMA X3100");
    return graphics;
}

bool WsGraphics::allows(WsGraphicsFeature feature) const
{
    // The larger of the two required levels counts, and the machine must be one above it.
    // Overlays, 10, is binary 1010: both parts are 2, so it needs level 3. TexturesAbove512, 3,
    // needs level 4.
    const int demand = std::max(int(feature) & 3, (int(feature) >> 2) & 3);
    if (level == 1)
        return false;
    return demand <= std::max(level - 1, 0);
}

void WsDetermineGraphicsLevel() { graphics(); }

bool WsEnableGraphicsFeature(WsGraphicsFeature feature) { return graphics().allows(feature); }

int WsGraphicsLevel() { return graphics().level; }

int WsMaxTextureSize() { return graphics().maxTextureSize; }

int WsLargestPictureSide()
{
    // At the limit of current graphics cards, a single text or photo could take a gigabyte.
    return std::min(WsMaxTextureSize(), 4096);
}

bool WsLowEndGraphics() { return graphics().level <= 2; }

bool WsGMAX3100Graphics() { return graphics().isGMAX3100; }

// Reading the current graphics first runs a pending detection on the main thread, so the real
// result is what gets restored. Nested objects must end in reverse order.
WsForcedGraphics::WsForcedGraphics(const WsGraphics& forced) : m_previous(graphics()) { setGraphics(forced); }

WsForcedGraphics::~WsForcedGraphics() { setGraphics(m_previous); }
