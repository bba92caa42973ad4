// The numbers by which events and mappings name the values of a channel strip, and what those values are.
//
// Volumes are automation values, see pelionpro/core/Strips/PnEvent.h. Send volumes run from 0 to 1 with the
// original level at 90/127, pan from -64 to 63, expression from 0 to 127. Indexes of inputs, outputs and buses are -1
// for none. Input i of a strip with n channels takes n of the device's inputs, from i * n on; output i is the device's
// outputs 2i and 2i + 1.
#pragma once

#include <QtGlobal>

constexpr int sendSlotCount = 8;
constexpr int plugInSlotCount = 16;     // one holds the instrument of an instrument channel

namespace BaseplateParameter {

enum : qint32 {
    Solo = 3,
    Volume = 7,
    Mute = 9,
    Pan = 10,           // plus 64
    Expression = 11,
    SendVolume = 28,    // and the next seven, one for each send
    Bypass = 56,        // and the next fifteen, one for each plug-in slot
    SendMute = 72,      // and the next seven
};

}  // namespace BaseplateParameter

enum class SendMode : qint32 { Pre = 0, Post = 1, PostPan = 2 };

// What plug-ins say of their parameters.
namespace ControlFlag {

enum : quint32 {
    ReadOnly = 0x10,
    FastUpdate = 0x80,          // changes by itself, and should be shown at once
    MomentaryFeedback = 0x100,
    FromCenter = 0x4000,        // drawn from the middle of its range
    LeavesDocumentUnchanged = 0x40000,  // touching it is nothing to save
};

}  // namespace ControlFlag
