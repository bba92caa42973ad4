// Base of the items of all mixer controls: colours, lights, a label and the badge for a missing mapping.
// Their items are queued with WsPMixerItem, whose node is a WsRenderLabel, as the parent class.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Geometry/WsLightSet.h"
#include "corvina/Source/Workspace/Standard/Render/Geometry/WsMatrix.h"
#include "corvina/Source/Workspace/Standard/Render/Geometry/WsQuad.h"
#include "corvina/Source/Workspace/Standard/Render/Geometry/glColor.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRTItem.h"

class WsTextMixerLabel;

struct WsRTMixerItem : WsRTItem {
    using WsRTItem::WsRTItem;

    bool isMappedToParameter = false;
    bool showObjectName = false;
    bool drawDimmed = false;  // in perform mode, without a mapping

    glColor objectColor;  // of lit lights and coloured parts
    glColor lightColor;   // of the glow
    WsLightSet litLights;
    WsLightSet unlitLights;

    // Outside layout mode a label shows only with a mapping or with the object's name.
    bool isLabelShowing = false;
    WsMatrix displayMatrix;                       // of the label
    std::shared_ptr<WsTextMixerLabel> textLabel;  // draws into a rectangle texture

    bool hasBadge = true;
    WsMatrix badgeMatrix;
    WsQuad badgeVertices {};

    void setTextLabel(std::shared_ptr<WsTextMixerLabel> label) { textLabel = std::move(label); }
    void setLightSets(const WsLightSet& lit, const WsLightSet& unlit)
    {
        litLights = lit;
        unlitLights = unlit;
    }
    std::shared_ptr<WsGLItem> createGLItem() override;
};
