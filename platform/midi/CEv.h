// One MIDI event, or one internal event of the program, as the playing threads pass it on. Plain data.
#pragma once

#include <cstdint>

struct CEv {
    uint8_t status = 0;
    int8_t flag = 0;
    int32_t data1 = 0;  // the first data byte; internal events use all 32 bits
    // The second data byte, or that of program changes and pressure, in bits 24 to 30; pitch bend in bits 17 to 30.
    int32_t value = 0;
    int32_t sequence = 0;  // events are numbered in the order in which they came to be
    uint32_t sysExLength = 0;
    const uint8_t* sysEx = nullptr;  // not owned
};
