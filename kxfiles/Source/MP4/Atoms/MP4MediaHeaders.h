// The headers for each type of media, and atoms for free space and copyright notices.
#pragma once

#include "kxfiles/Source/MP4/Atoms/MP4Atom.h"

// For streams of MPEG-4 systems.
class MP4MpegMediaHeaderAtom final : public MP4FullAtom {
public:
    MP4MpegMediaHeaderAtom() : MP4FullAtom(bytes::fourCC("nmhd"), "mpeg media header") {}
};

// Has no fields of its own, and so no codeFields. The type code is all that sets it apart from the
// two atoms that follow.
class MP4ObjectDescriptorMediaHeaderAtom final : public MP4FullAtom {
public:
    MP4ObjectDescriptorMediaHeaderAtom() : MP4FullAtom(bytes::fourCC("odhd"), "object descriptor media header") {}
};

class MP4SceneDescriptionMediaHeaderAtom final : public MP4FullAtom {
public:
    MP4SceneDescriptionMediaHeaderAtom() : MP4FullAtom(bytes::fourCC("sdhd"), "scene description media header") {}
};

class MP4ClockReferenceMediaHeaderAtom final : public MP4FullAtom {
public:
    MP4ClockReferenceMediaHeaderAtom() : MP4FullAtom(bytes::fourCC("crhd"), "clock reference media header") {}
};

class MP4SoundMediaHeaderAtom final : public MP4FullAtom {
public:
    MP4SoundMediaHeaderAtom() : MP4FullAtom(bytes::fourCC("smhd"), "sound media header") {}

    uint16_t balance = 0;
    // Kept as a member so that the value that was read is also the one written back.
    uint16_t reserved = 0;

private:
    void codeFields(MP4Coder& coder) override;
};

// Only written for new video media: files that contain it are rejected.
class MP4VideoMediaHeaderAtom final : public MP4FullAtom {
public:
    // The format demands flags of 1 for this header, so a new one starts with that.
    MP4VideoMediaHeaderAtom() : MP4FullAtom(bytes::fourCC("vmhd"), "video media header") { flags = 1; }

    uint16_t graphicsMode = 0;
    uint16_t opColorRed = 0, opColorGreen = 0, opColorBlue = 0;

private:
    void codeFields(MP4Coder& coder) override;
};

class MP4HintMediaHeaderAtom final : public MP4FullAtom {
public:
    MP4HintMediaHeaderAtom() : MP4FullAtom(bytes::fourCC("hmhd"), "hint media header") {}

    // The two sizes take 16 bits each and the rates 32, which makes 16 bytes in the file.
    uint16_t maxPDUSize = 0, avgPDUSize = 0;
    uint32_t maxBitrate = 0, avgBitrate = 0, slidingAverageBitrate = 0;

private:
    void codeFields(MP4Coder& coder) override;
};

// A plain atom, not a full one: there is no version and there are no flags, so the data starts
// right after size and type.
class MP4FreeSpaceAtom final : public MP4Atom {
public:
    MP4FreeSpaceAtom() : MP4Atom(bytes::fourCC("free"), "free space") {}

    MP4Handle data;

private:
    void code(MP4Coder& coder) override { coder.unusedRest(data, "data"); }
};

class MP4CopyrightAtom final : public MP4FullAtom {
public:
    MP4CopyrightAtom() : MP4FullAtom(bytes::fourCC("cprt"), "copyright") {}

    // Three letters of 5 bits each, counted from 1 for 'a': "eng" is 5, 14, 7, or 5 * 1024 + 14 *
    // 32 + 7 = 5575.
    uint16_t packedLanguageCode = 0;
    std::string notice;

private:
    void codeFields(MP4Coder& coder) override;
};
