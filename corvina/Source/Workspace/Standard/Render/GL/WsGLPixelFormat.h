// Chooses the surface formats of the stage's windows and contexts. Turns the user's settings for antialiasing
// ("WantsMultisample", "MultisampleSamples", "ForceSupersample") into the best format that the graphics level allows
// and the machine supports. Main thread.
#pragma once

#include <QSurfaceFormat>
#include <functional>
#include <optional>

class WsGLPixelFormat {
public:
    enum class DisplayType { Windowed, FullScreen, PixelBuffer };
    enum class Sampling { None, Multisample, Supersample };
    // The requested attributes, in addition to double buffering and 24 bits of colour.
    struct Attributes {
        DisplayType displayType = DisplayType::Windowed;
        bool hasDepth = true;
        bool hasStencil = true;
        Sampling sampling = Sampling::None;
        int samples = 0;

        friend bool operator==(const Attributes&, const Attributes&) = default;
    };
    // nullopt if the machine does not support the attributes.
    using Format = std::optional<QSurfaceFormat>;
    using Chooser = std::function<Format(const Attributes&)>;

    // The program's shared instance.
    static WsGLPixelFormat& shared();
    // Asks the machine for a format. It has only one kind of multisampling, which serves both kinds of request.
    static Format formatOfMachine(const Attributes& attributes);

    explicit WsGLPixelFormat(Chooser chooser = formatOfMachine);

    // Cached until the settings change.
    Format windowedOglPixelFormat();

    void setWantsMultisample(bool wants);
    void setWantsMutisampleSamples(int samples);
    void setNeedsRebuild(bool needsRebuild);

    // ---- Offered: Corvina does not call these ----

    static Format testFormat(const Format& format) { return format; }
    Format fullScreenOglPixelFormat();
    int wantsMultisampleSamples() const { return m_wantsMultisampleSamples; }
    // Without stencil bits.
    Format pixelBufferPixelFormat();

private:
    void setMultisample(bool multisample);
    void setMultisampleSamples(int samples) { m_multisampleSamples = samples; }
    Attributes buildPixelFormatArray() const;
    Format wasAbleToCreatePixelFormatArray() const { return m_chooser(buildPixelFormatArray()); }
    Format tryWithSamples();
    Format createPixelFormatArray(DisplayType displayType);

    Chooser m_chooser;
    Format m_windowedPixelFormat;
    DisplayType m_displayType = DisplayType::Windowed;
    int m_multisampleSamples = 0;
    int m_wantsMultisampleSamples = 0;
    bool m_shouldMultisample = false;
    bool m_wantsMultisample = false;
    bool m_forceSupersample = false;
};
