// The formats of the stage's windows and contexts. Turns the user's wishes for smooth edges ("WantsMultisample",
// "MultisampleSamples", "ForceSupersample") into the best format that the graphics level allows and the machine has.
// Main thread.
#pragma once

#include <QSurfaceFormat>
#include <functional>
#include <optional>

class WsGLPixelFormat {
public:
    enum class DisplayType { Windowed, FullScreen, PixelBuffer };
    enum class Sampling { None, Multisample, Supersample };
    // What is asked of the machine, beside two buffers of 24 bits of colour.
    struct Attributes {
        DisplayType displayType = DisplayType::Windowed;
        bool hasDepth = true;
        bool hasStencil = true;
        Sampling sampling = Sampling::None;
        int samples = 0;

        friend bool operator==(const Attributes&, const Attributes&) = default;
    };
    // Nothing when the machine refuses.
    using Format = std::optional<QSurfaceFormat>;
    using Chooser = std::function<Format(const Attributes&)>;

    // The one that the program uses.
    static WsGLPixelFormat& shared();
    // The machine's answer. It has one way to take several samples, which serves for both kinds.
    static Format formatOfMachine(const Attributes& attributes);
    static Format testFormat(const Format& format) { return format; }

    explicit WsGLPixelFormat(Chooser chooser = formatOfMachine);

    // The same until the wishes change.
    Format windowedOglPixelFormat();
    Format fullScreenOglPixelFormat();
    // Without stencil bits.
    Format pixelBufferPixelFormat();

    void setWantsMultisample(bool wants);
    void setWantsMutisampleSamples(int samples);
    int wantsMultisampleSamples() const { return m_wantsMultisampleSamples; }
    void setNeedsRebuild(bool needsRebuild);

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
