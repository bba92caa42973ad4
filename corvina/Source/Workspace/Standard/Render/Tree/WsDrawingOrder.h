// The order in which the stage draws its controls. The mouse finds them in the reverse order. It only depends on what a
// layout stores, so that the same control is on top after undo and when the concert is opened again.
#pragma once

#include <tuple>

#include "platform/model/values/Key.h"

// Kinds of controls, from the back to the front. One node draws all controls of a kind at once. The order matters only
// for controls that lie flat on the panel: those that stand out from it are in front anyway.
enum class WsStageLayer { Pictures, Waveforms, PatchLists, Texts, Controls };

// The place of a control: by layer, then in reading order, then the smaller ones later.
struct WsDrawingOrder {
    WsStageLayer layer = WsStageLayer::Controls;
    double fromTop = 0;
    double fromLeft = 0;
    double smallness = 0;
    Key identity;

    friend bool operator<(const WsDrawingOrder& a, const WsDrawingOrder& b)
    {
        const auto fields = [](const WsDrawingOrder& order) {
            return std::tie(order.layer, order.fromTop, order.fromLeft, order.smallness, order.identity);
        };
        return fields(a) < fields(b);
    }
};
