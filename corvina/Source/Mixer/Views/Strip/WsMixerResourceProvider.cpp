/*
 * Hands out the mixer's colors and pictures from two constant tables, which are indexed directly
 * by enum value. A picture is loaded at the first request and cached, with its background color
 * painted behind it if its row names one, and in a second version if that color has a highlighted
 * form. A change of the setting "DebugSelectionColor" empties the cached pictures on the strip
 * background, so that the next request builds them with the new color.
 */
#include "corvina/Source/Mixer/Views/Strip/WsMixerResourceProvider.h"

#include <QPainter>
#include <optional>

#include "corvina/Source/Foundation/WsUserDefaultsAdditions.h"
#include "platform/model/application/UserSettings.h"
#include "resources/KxResources/KxResources.h"

namespace {

// Rows are found by the number of their id.
template <class Row, size_t count>
constexpr bool followsEnum(const Row (&rows)[count])
{
    for (size_t i = 0; i < count; ++i)
        if (size_t(rows[i].id) != i)
            return false;
    return true;
}

struct Color {
    MixerColor id;
    QColor normal;
    // Left invalid if the color has no highlighted form. colorWithID() then returns the invalid
    // color, and imageWithID() makes no highlighted picture.
    QColor highlighted = {};
};

constexpr Color colors[] = {
    {MixerColor::StripBackground, {190, 190, 190}, {229, 229, 229}},  // the setting "DebugSelectionColor" comes first
    {MixerColor::LeftEdge, {216, 216, 216}, QColorConstants::White},
    {MixerColor::RightEdge, {117, 117, 117}},
    {MixerColor::ElementTitle, {0, 0, 0, 128}},
    {MixerColor::StripTitle, {0, 0, 0, 128}},
    {MixerColor::Name, QColorConstants::Black, QColorConstants::White},
    {MixerColor::ButtonTitle, QColorConstants::Black},
    {MixerColor::DropGuide, QColorConstants::Black},
    {MixerColor::SmallKnobValue, {130, 234, 255}},
    {MixerColor::KnobValue, {121, 216, 236}},
    {MixerColor::FaderText, {128, 229, 255}},
    {MixerColor::FaderTextShadow, {0, 0, 0, 230}},
    {MixerColor::KnobText, {0, 0, 0, 204}},
    {MixerColor::PeakText, {224, 133, 0}},
    {MixerColor::ClippingText, {255, 255, 214}},
    {MixerColor::RulerBackground, {194, 194, 194}},
    {MixerColor::RulerLine, {210, 210, 210}},
    {MixerColor::EQZeroLine, {55, 67, 77}},
    {MixerColor::EQFill, {32, 215, 14, 102}},
    {MixerColor::EQLine, {32, 215, 14}},
};
// A row in the wrong place stops the build. A missing row at the end does not, so a new enum value
// needs its row here as well.
static_assert(followsEnum(colors));

// The counterpart of the calculation in WsLevelIndicatorCell::picture(): meterOf(4) is LevelMeter
// + 3.
constexpr MixerImage meterOf(int bars) { return MixerImage(int(MixerImage::LevelMeter) + bars - 1); }

// A row without a name stands for an empty picture, which makes the level meter draw plain bars
// for 3 and 5 channels. A row without a background gives the picture as it was loaded, highlighted
// or not.
struct Source {
    MixerImage id;
    const char* name = nullptr;
    std::optional<MixerColor> background = {};
};

constexpr auto onStrip = MixerColor::StripBackground;

constexpr Source sources[] = {
    {MixerImage::LevelMeter, "LevelMeterMonoWideTransp", onStrip},
    {meterOf(2), "LevelMeterStereoTransp", onStrip},
    {meterOf(3)},
    {meterOf(4), "LevelMeter4", onStrip},
    {meterOf(5)},
    {meterOf(6), "LevelMeter6", onStrip},
    {meterOf(7), "LevelMeter7", onStrip},
    {meterOf(8), "LevelMeter8", onStrip},
    {MixerImage::ClippingLight, "LevelMeterClippingLEDTransp", onStrip},
    {MixerImage::FaderSlot, "MixerFaderBackgroundTransp", onStrip},
    {MixerImage::FaderKnob, "MixerFaderKnob1Transp"},
    {MixerImage::SmallKnobSlot, "MixerSmallRotaryTransp", onStrip},
    {MixerImage::SmallKnob, "MixerSmallRotaryTop"},
    {MixerImage::KnobSlot, "MixerLargeRotaryTransp", onStrip},
    {MixerImage::Knob, "MixerLargeRotaryTop"},
    {MixerImage::MutedKnob, "MixerLargeRotaryOffTransp", onStrip},
    {MixerImage::Button, "SwitchBlue4Transp", onStrip},
    {MixerImage::EQBackground, "MixerEQBackground"},
    {MixerImage::MuteButton, "MixerSwitchMuteTransp", onStrip},
    {MixerImage::SoloButton, "MixerSwitchSoloTransp", onStrip},
    {MixerImage::FormatButton, "MixerSwitchTrackModeTransp", onStrip},
    {MixerImage::InputButton, "MixerSwitchInputTransp", onStrip},
    {MixerImage::PlusButton, "PlusButtonTransp", onStrip},
    {MixerImage::MinusButton, "MinusButtonTransp", onStrip},
    {MixerImage::AutomationDisplay, "AutomationDisplay"},
    {MixerImage::LibraryIndicator, "MixerBtn_HaloTransp"},
    {MixerImage::LevelScale, "LevelMeterScaleExponential", MixerColor::RulerBackground},
    {MixerImage::AudioAliasBadge, "Icon_AliasAudio", onStrip},
    {MixerImage::SoftwareAliasBadge, "Icon_AliasSoftware", onStrip},
    {MixerImage::ConcertBadge, "Icon_Concert", onStrip},
    {MixerImage::SetBadge, "Icon_Set", onStrip},
    {MixerImage::TuningBadge, "Icon_Tuning", onStrip},
};
static_assert(followsEnum(sources));

Picture copyWithBackgroundColor(const Picture& image, const QColor& color)
{
    // The picture and the color are captured by value, so the function does not depend on the
    // arguments of this call.
    return Picture::drawn(image.size(), [image, color](QPainter& painter) {
        const QRectF all(QPointF(), image.size());
        painter.fillRect(all, color);
        image.draw(painter, all);
    });
}

}  // namespace

WsMixerResourceProvider& WsMixerResourceProvider::sharedInstance()
{
    static WsMixerResourceProvider instance;
    return instance;
}

WsMixerResourceProvider::WsMixerResourceProvider()
    : m_observation(UserSettings::standard().observe(
          "DebugSelectionColor", [this](const auto&) { debugSelectionColorDidChange(); }))
{
    // Read here too, so that the first color does not depend on a change of the setting.
    m_debugSelectionColor = colorForKey(UserSettings::standard(), "DebugSelectionColor");
}

void WsMixerResourceProvider::debugSelectionColorDidChange()
{
    m_debugSelectionColor = colorForKey(UserSettings::standard(), "DebugSelectionColor");
    // Only pictures painted on the strip background contain this color; the others stay cached. An
    // emptied entry counts as not loaded. References from imageWithID() point into this cache, so
    // they see the change as well.
    for (size_t id = 0; id < m_images.size(); ++id)
        if (sources[id].background == onStrip)
            m_images[id] = {};
}

QColor WsMixerResourceProvider::colorWithID(MixerColor id, bool highlighted) const
{
    const auto& color = colors[size_t(id)];
    // The setting replaces only the highlighted strip background. If it holds no valid color, the
    // one from the table is used.
    if (highlighted && id == MixerColor::StripBackground && m_debugSelectionColor.isValid())
        return m_debugSelectionColor;
    return highlighted ? color.highlighted : color.normal;
}

const Picture& WsMixerResourceProvider::imageWithID(MixerImage id, bool highlighted)
{
    auto& image = m_images[size_t(id)];
    const auto& source = sources[size_t(id)];
    if (!image.isLoaded) {
        // Set even if no picture is found, so that a missing one is not looked up again at every
        // request.
        image.isLoaded = true;
        const auto plain = source.name ? PelionImageFromName(source.name) : Picture();
        image.normal = plain;
        if (plain && source.background) {
            image.normal = copyWithBackgroundColor(plain, colorWithID(*source.background));
            // The ruler background has no highlighted color, for example, so the level scale gets
            // only its normal version.
            if (const auto color = colorWithID(*source.background, true); color.isValid())
                image.highlighted = copyWithBackgroundColor(plain, color);
        }
    }
    // A picture without a highlighted version falls back to the normal one, so callers can pass
    // the strip's selection for any id.
    return highlighted && image.highlighted ? image.highlighted : image.normal;
}
