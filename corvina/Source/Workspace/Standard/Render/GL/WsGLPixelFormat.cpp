/*
 * Turns the user's antialiasing settings into surface format requests and keeps the first one that
 * the chooser accepts. Each request starts in createPixelFormatArray, which reads the settings,
 * sets the member flags and lets tryWithSamples offer sample counts; buildPixelFormatArray then
 * reads those flags to make the attributes. The flags are shared by the three display types, so a
 * request for one overwrites what the previous one left. Only the windowed format is cached.
 */
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLPixelFormat.h"

#include "corvina/Source/Workspace/Standard/Render/GL/WsGraphicsLevel.h"
#include "platform/model/application/UserSettings.h"
#include "platform/ui/GLContext.h"

WsGLPixelFormat& WsGLPixelFormat::shared()
{
    static WsGLPixelFormat format;
    return format;
}

WsGLPixelFormat::Format WsGLPixelFormat::formatOfMachine(const Attributes& attributes)
{
    QSurfaceFormat format;
    format.setRenderableType(QSurfaceFormat::OpenGL);
    format.setVersion(2, 1);
    format.setSwapBehavior(QSurfaceFormat::DoubleBuffer);
    format.setRedBufferSize(8);
    format.setGreenBufferSize(8);
    format.setBlueBufferSize(8);
    format.setDepthBufferSize(attributes.hasDepth ? 24 : 0);
    format.setStencilBufferSize(attributes.hasStencil ? 8 : 0);
    format.setSamples(attributes.sampling == Sampling::None ? 0 : attributes.samples);
    // The context serves only as a yes or no: what is returned is the format as requested here,
    // not what the context reports.
    return GLContext::create(format) ? Format(format) : std::nullopt;
}

// Choosing at once means that the first call of shared() already reads the settings and asks the
// machine.
WsGLPixelFormat::WsGLPixelFormat(Chooser chooser) : m_chooser(std::move(chooser)) { windowedOglPixelFormat(); }

WsGLPixelFormat::Format WsGLPixelFormat::windowedOglPixelFormat()
{
    // An empty value stands both for "not chosen yet" and for "refused", so after a refusal every
    // call asks the machine again.
    if (!m_windowedPixelFormat)
        m_windowedPixelFormat = createPixelFormatArray(DisplayType::Windowed);
    return m_windowedPixelFormat;
}

WsGLPixelFormat::Format WsGLPixelFormat::fullScreenOglPixelFormat()
{
    return createPixelFormatArray(DisplayType::FullScreen);
}

WsGLPixelFormat::Format WsGLPixelFormat::pixelBufferPixelFormat()
{
    return createPixelFormatArray(DisplayType::PixelBuffer);
}

void WsGLPixelFormat::setWantsMultisample(bool wants)
{
    // Must compare before the new value is stored, otherwise a change would go unnoticed and the
    // old format would stay cached.
    setNeedsRebuild(wants != m_wantsMultisample);
    m_wantsMultisample = wants;
}

void WsGLPixelFormat::setWantsMutisampleSamples(int samples)
{
    // Level 4 leaves the number as it is; with a wish of 8, level 3 gives 4 and lower levels give
    // 2. The comparison below uses the limited number, so going from 8 to 4 at level 3 keeps the
    // cached format.
    if (samples > 2 && !WsEnableGraphicsFeature(WsGraphicsFeature::TexturesAbove512))
        samples = WsEnableGraphicsFeature(WsGraphicsFeature::TexturesAbove256) ? 4 : 2;
    setNeedsRebuild(samples != m_wantsMultisampleSamples);
    m_wantsMultisampleSamples = samples;
}

void WsGLPixelFormat::setNeedsRebuild(bool needsRebuild)
{
    if (needsRebuild)
        m_windowedPixelFormat.reset();
}

void WsGLPixelFormat::setMultisample(bool multisample)
{
    m_shouldMultisample = multisample && WsEnableGraphicsFeature(WsGraphicsFeature::MultisampledFormat);
}

WsGLPixelFormat::Attributes WsGLPixelFormat::buildPixelFormatArray() const
{
    Attributes attributes {.displayType = m_displayType, .hasStencil = m_displayType != DisplayType::PixelBuffer};
    if (m_shouldMultisample || m_wantsMultisample || m_forceSupersample) {
        attributes.sampling = m_forceSupersample ? Sampling::Supersample : Sampling::Multisample;
        attributes.samples = m_multisampleSamples;
    }
    return attributes;
}

WsGLPixelFormat::Format WsGLPixelFormat::tryWithSamples()
{
    // A wish for 4 tries 4 and then 2, a wish for 2 or 3 tries only 2, and below 2 the machine is
    // not asked at all.
    for (const int samples : {4, 2}) {
        if (m_wantsMultisampleSamples < samples)
            continue;
        setMultisampleSamples(samples);
        if (auto format = wasAbleToCreatePixelFormatArray())
            return format;
    }
    return std::nullopt;
}

WsGLPixelFormat::Format WsGLPixelFormat::createPixelFormatArray(DisplayType displayType)
{
    const auto& settings = UserSettings::standard();
    m_displayType = displayType;
    // These setters may drop the cached windowed format. That is harmless for a windowed request,
    // which stores its result only after this method has returned.
    setWantsMultisample(settings.boolForKey("WantsMultisample"));
    setWantsMutisampleSamples(settings.intForKey("MultisampleSamples"));

    if (m_wantsMultisample && !settings.boolForKey("ForceSupersample")) {
        m_forceSupersample = false;
        setMultisample(true);
        if (auto format = tryWithSamples())
            return format;
    }
    m_forceSupersample = true;
    if (auto format = tryWithSamples())
        return format;
    m_forceSupersample = false;
    setMultisample(false);
    return wasAbleToCreatePixelFormatArray();
}
