#include "corvina/Source/Mixer/Views/Strip/WsMixerResourceProvider.h"

#include <QPainter>
#include <optional>

#include "corvina/Source/Foundation/WsUserDefaultsAdditions.h"
#include "platform/model/application/UserSettings.h"
#include "resources/KxResources/KxResources.h"

namespace {

struct Color {
    QColor normal;
    QColor highlighted = {};
};

const Color colors[] = {
    {{190, 190, 190}, {229, 229, 229}},
    {{216, 216, 216}, Qt::white},
    {{117, 117, 117}},
    {{0, 0, 0, 128}},
    {{0, 0, 0, 128}},
    {Qt::black, Qt::white},
    {Qt::black},
    {Qt::black},
    {{130, 234, 255}},
    {{121, 216, 236}},
    {{128, 229, 255}},
    {{0, 0, 0, 230}},
    {{0, 0, 0, 204}},
    {{224, 133, 0}},
    {{255, 255, 214}},
    {{194, 194, 194}},
    {{210, 210, 210}},
    {{55, 67, 77}},
    {{32, 215, 14, 102}},
    {{32, 215, 14}},
};

struct Source {
    const char* name = nullptr;
    std::optional<MixerColor> background = {};
};

constexpr auto onStrip = MixerColor::StripBackground;

const Source sources[] = {
    {"LevelMeterMonoWideTransp", onStrip},
    {"LevelMeterStereoTransp", onStrip},
    {},
    {"LevelMeter4", onStrip},
    {},
    {"LevelMeter6", onStrip},
    {"LevelMeter7", onStrip},
    {"LevelMeter8", onStrip},
    {"LevelMeterClippingLEDTransp", onStrip},
    {"MixerFaderBackgroundTransp", onStrip},
    {"MixerFaderKnob1Transp"},
    {"MixerSmallRotaryTransp", onStrip},
    {"MixerSmallRotaryTop"},
    {"MixerLargeRotaryTransp", onStrip},
    {"MixerLargeRotaryTop"},
    {"MixerLargeRotaryOffTransp", onStrip},
    {"SwitchBlue4Transp", onStrip},
    {"MixerEQBackground"},
    {"MixerSwitchMuteTransp", onStrip},
    {"MixerSwitchSoloTransp", onStrip},
    {"MixerSwitchTrackModeTransp", onStrip},
    {"MixerSwitchInputTransp", onStrip},
    {"PlusButtonTransp", onStrip},
    {"MinusButtonTransp", onStrip},
    {"AutomationDisplay"},
    {"MixerBtn_HaloTransp"},
    {"LevelMeterScaleExponential", MixerColor::RulerBackground},
    {"Icon_AliasAudio", onStrip},
    {"Icon_AliasSoftware", onStrip},
    {"Icon_Concert", onStrip},
    {"Icon_Set", onStrip},
    {"Icon_Tuning", onStrip},
};

Picture copyWithBackgroundColor(const Picture& image, const QColor& color)
{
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
    m_debugSelectionColor = colorForKey(UserSettings::standard(), "DebugSelectionColor");
}

void WsMixerResourceProvider::debugSelectionColorDidChange()
{
    m_debugSelectionColor = colorForKey(UserSettings::standard(), "DebugSelectionColor");
    for (size_t id = 0; id < m_images.size(); ++id)
        if (sources[id].background == onStrip)
            m_images[id] = {};
}

QColor WsMixerResourceProvider::colorWithID(MixerColor id, bool highlighted) const
{
    const auto& color = colors[size_t(id)];
    if (highlighted && id == MixerColor::StripBackground && m_debugSelectionColor.isValid())
        return m_debugSelectionColor;
    return highlighted ? color.highlighted : color.normal;
}

const Picture& WsMixerResourceProvider::imageWithID(MixerImage id, bool highlighted)
{
    auto& image = m_images[size_t(id)];
    const auto& source = sources[size_t(id)];
    if (!image.isLoaded) {
        image.isLoaded = true;
        const auto plain = source.name ? PelionImageFromName(source.name) : Picture();
        image.normal = plain;
        if (plain && source.background) {
            image.normal = copyWithBackgroundColor(plain, colorWithID(*source.background));
            if (const auto color = colorWithID(*source.background, true); color.isValid())
                image.highlighted = copyWithBackgroundColor(plain, color);
        }
    }
    return highlighted && image.highlighted ? image.highlighted : image.normal;
}
