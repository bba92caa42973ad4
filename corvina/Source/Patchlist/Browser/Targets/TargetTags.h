// The tags of the rows that offer what a screen control can drive. Tag and reference of a row together identify its
// target; TargetRows.h converts them.
//
// Each channel and each keyboard has a range of tags of its own, in which the same offsets mean the same things.
#pragma once

namespace targetTags {

constexpr int noMapping = -1;  // of the node's own
constexpr int sameAsInput = -2;
constexpr int block = -3;
constexpr int channelsFolder = -100;
constexpr int actionsFolder = -101;
constexpr int keyboardsFolder = -103;
constexpr int patchList = -200;

constexpr int firstAction = 1;  // that of action 0
constexpr int lastAction = 127;

struct Range {
    int first;
    int span;  // of one channel or keyboard
    int count;

    constexpr int base(int index) const { return first + index * span; }
    constexpr bool contains(int tag) const { return tag >= first && tag < base(count); }
    constexpr int indexOf(int tag) const { return contains(tag) ? (tag - first) / span : -1; }
    constexpr int offsetOf(int tag) const { return (tag - first) % span; }
};
constexpr Range channels {1024, 1024, 256};
constexpr Range keyboards {264192, 512, 32};

// In both ranges.
constexpr int channelPressure = 253;
constexpr int programChange = 254;
constexpr int pitchBend = 255;
constexpr int firstMessage = 256;  // 128 controllers, or notes

// Of a channel.
constexpr int firstStripParameter = 1;  // 80 of them
constexpr int lastStripParameter = 80;
constexpr int inputLevel = 128;
constexpr int level = 129;
constexpr int firstPlugIn = 512;  // by its place among the channel's plug-ins, or for loopers by its slot

// Of a keyboard. Drum pads are offered its notes instead, from 0 on.
constexpr int octaveUp = 1;
constexpr int octaveDown = 2;
constexpr int firstStripController = 384;

// References of the rows of a plug-in. All other references are the numbers of its parameters.
constexpr int bypass = -1;
constexpr int presetName = -2;
constexpr int loopRegions = -3;
constexpr int looperData = -4;
constexpr int presetNumber = -5;

}  // namespace targetTags
