// The colours and pictures of the mixer. What lies on a channel strip comes in two forms, one for a strip that is selected;
// pictures are put on the strip's ground once, so that they are only copied when a strip is drawn. Main thread only.
//
//     const auto& resources = WsMixerResourceProvider::sharedInstance();
//     painter.setPen(resources.colorWithID(MixerColor::ButtonTitle));
//     resources.imageWithID(MixerImage::FaderKnob).draw(painter, frame);
#pragma once

#include <QColor>
#include <array>

#include "platform/model/observing/Observation.h"
#include "platform/ui/Picture.h"

enum class MixerColor {
    StripBackground,
    LeftEdge,
    RightEdge,
    ElementTitle,
    StripTitle,
    Name,  // highlighted on a dark colour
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
    LevelMeter,  // for one bar; those for up to eight follow, but there are none for three and five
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

    // An invalid colour where there is none for a selected strip.
    QColor colorWithID(MixerColor id, bool highlighted = false) const;
    // The plain picture where there is none for a selected strip.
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
