// The numbers by which events and mappings refer to the values of a channel strip, and the units of these values.
//
// Volumes are automation values, see pelionpro/core/Strips/PnEvent.h. Send volumes run from 0 to 1, with the original
// level at 90/127; pan from -64 to 63; expression from 0 to 127. Indexes of inputs, outputs and buses are -1 for none.
// Input i of a strip with n channels uses n inputs of the device, starting at i * n; output i uses the device's outputs
// 2i and 2i + 1.
#pragma once

#include <QtGlobal>

constexpr int sendSlotCount = 8;
constexpr int plugInSlotCount = 16;     // one holds the instrument of an instrument channel

namespace BaseplateParameter {

enum : qint32 {
    Solo = 3,
    Volume = 7,
    Mute = 9,
    Pan = 10,           // value is pan + 64
    Expression = 11,
    SendVolume = 28,    // the following seven, too: one for each send
    Bypass = 56,        // the following fifteen, too: one for each plug-in slot
    SendMute = 72,      // the following seven, too
};

}  // namespace BaseplateParameter

enum class SendMode : qint32 { Pre = 0, Post = 1, PostPan = 2 };

// Flags of plug-in parameters.
namespace ControlFlag {

enum : quint32 {
    ReadOnly = 0x10,
    NotAutomatable = 0x40,  // has side effects, or a value that means something else next time
    FastUpdate = 0x80,      // changes by itself, and should be displayed at once
    MomentaryFeedback = 0x100,
    FromCenter = 0x4000,                // drawn from the middle of its range
    LeavesDocumentUnchanged = 0x40000,  // changing it does not make the concert dirty
};

}  // namespace ControlFlag
