// The numbers by which events and mappings refer to the values of a channel strip, and the units of these values.
//
// Volumes are automation values, see pelionpro/core/Strips/PnEvent.h. Send volumes run from 0 to 1, with the original
// level at 90/127; pan from -64 to 63; expression from 0 to 127. Indexes of inputs, outputs and buses are -1 for none.
// Input i of a strip with n channels uses n inputs of the device, starting at i * n; output i uses the device's outputs
// 2i and 2i + 1.
#pragma once

#include <QtGlobal>

#include "frameworks/KxDSP/ControlFlags.h"
#include "pelionpro/core/Strips/PnStrip.h"

constexpr int sendSlotCount = kPnNumSends;
constexpr int plugInSlotCount = kPnNumSlots;  // one holds the instrument of an instrument channel

namespace BaseplateParameter {

enum : qint32 {
    Solo = kPnSolo,
    Volume = kPnVolume,
    Mute = kPnMute,
    Pan = kPnPan,  // value is pan + 64
    Expression = kPnExpression,
    SendVolume = kPnSendVolume,  // + index of the send
    Bypass = kPnBypass,          // + index of the slot
    SendMute = kPnSendMute,      // + index of the send
};

}  // namespace BaseplateParameter

enum class SendMode : qint32 { Pre = 0, Post = 1, PostPan = 2 };
