// Headers of new audio files, built in memory. The samples follow the header directly, so its size is their offset.
// That size depends only on the file type, the sample width and the channels: a header with another frame count may be
// written over the old one at any time. All functions are thread-safe.
//
// File types are the codes 'AIFF', 'WAVE' and 'caff'. A width of 32 bits is always float.
#pragma once

#include <cstdint>

#include "frameworks/KxCore/core/AudioBusFormat.h"
#include "platform/base/AudioChannelLayout.h"

// Every header fits into a buffer of this size, and every buffer must have it.
constexpr int32_t kMaxAudioFileHeaderSize = 4096;

// Writes the header into `buffer`, unless that is null, and returns its size; 0 for file types without a header (the
// buffer is then cleared). AIFF files of float samples are AIFC files. An invalid bus format is replaced by the default
// for `channels`.
int32_t BuildAudioFileHeader(void* buffer, uint32_t fileType, int32_t frames, int32_t sampleRate, int32_t channels,
                             int32_t bits, TAudioBusFormat busFormat);

// The layout that names the format's speakers, without a description of each channel.
void BuildAudioChannelLayoutForFormat(AudioChannelLayout* layout, TAudioBusFormat busFormat);

// The maximum length of a file in frames; 0 for a format without channels.
int64_t MaxNumberOfFramesInAudioFile(uint32_t fileType, int32_t bits, TAudioBusFormat busFormat);

// Returns true if the samples of such a file are not big-endian signed integers or floats; this is the `littleEndian`
// argument of the sample converters. `dataFormat` is that of AudioFileInfo.
bool AudioFileDataNeedsSwap(uint32_t fileType, int32_t bits, uint32_t dataFormat);

// True when samples of that width are 32-bit floats and not whole numbers.
bool AudioFileDataIsFloat(uint32_t fileType, int32_t bits, uint32_t dataFormat);

// ---- Offered: Corvina does not call these ----

// The header of an uncompressed AIFC file.
int32_t BuildAIFCFileHeader(
    void* buffer, int32_t frames, int32_t sampleRate, int32_t channels, int32_t bits, TAudioBusFormat busFormat);
