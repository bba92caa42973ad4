// The colours and pictures of the mixer. Elements of channel strips have a second form for selected strips. Pictures
// are composed with the strip's background only once, so that drawing a strip just copies them. Main thread only.
//
//     const auto& resources = WsMixerResourceProvider::sharedInstance();
//     painter.setPen(resources.colorWithID(MixerColor::ButtonTitle));
//     resources.imageWithID(MixerImage::FaderKnob).draw(painter, frame);
#pragma once

#include <QColor>
#include <array>

#include "platform/model/application/Picture.h"
#include "platform/model/observing/Observation.h"

enum class MixerColor {
    StripBackground,
    LeftEdge,
    RightEdge,
    ElementTitle,
    StripTitle,
    Name,  // highlighted: for text on a dark colour
    ButtonTitle,
    DropGuide,
    SmallKnobValue,
    KnobValue,
    FaderText,
    FaderTextShadow,
    KnobText,
    PeakText,
    ClippingText,
    RulerBackground,
    RulerLine,
    EQZeroLine,
    EQFill,
    EQLine,
};

enum class MixerImage {
    LevelMeter,  // for one bar; followed by those for up to eight bars, except three and five
    ClippingLight = 8,
    FaderSlot,
    FaderKnob,
    SmallKnobSlot,
    SmallKnob,
    KnobSlot,
    Knob,
    MutedKnob,
    Button,
    EQBackground,
    MuteButton,
    SoloButton,
    FormatButton,
    InputButton,
    PlusButton,
    MinusButton,
    AutomationDisplay,
    LibraryIndicator,
    LevelScale,
    AudioAliasBadge,
    SoftwareAliasBadge,
    ConcertBadge,
    SetBadge,
    TuningBadge,
};

class WsMixerResourceProvider {
public:
    static WsMixerResourceProvider& sharedInstance();

    // Invalid if there is no colour for selected strips.
    QColor colorWithID(MixerColor id, bool highlighted = false) const;
    // Falls back to the normal picture if there is none for selected strips.
    const Picture& imageWithID(MixerImage id, bool highlighted = false);

private:
    WsMixerResourceProvider();
    void debugSelectionColorDidChange();

    struct Image {
        Picture normal;
        Picture highlighted;
        bool isLoaded = false;
    };
    std::array<Image, 32> m_images;
    QColor m_debugSelectionColor;
    Observation m_observation;
};
