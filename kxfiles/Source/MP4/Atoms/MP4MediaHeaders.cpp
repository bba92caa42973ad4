/*
 * Each codeFields serves both reading and writing: the order of its coder calls is the order of
 * the bytes in the file, and the type of a member sets the stored width.
 */
#include "kxfiles/Source/MP4/Atoms/MP4MediaHeaders.h"

void MP4SoundMediaHeaderAtom::codeFields(MP4Coder& coder)
{
    coder.field(balance, "balance");
    coder.field(reserved, "reserved");
}

void MP4VideoMediaHeaderAtom::codeFields(MP4Coder& coder)
{
    constexpr uint64_t kFieldsSize = 8;
    // The fields take four times 2 bytes. If another size is left when reading, none is read and
    // the members keep their values.
    if (coder.isReading() && coder.left() != kFieldsSize)
        return;
    coder.field(graphicsMode, "graphicsMode");
    coder.field(opColorRed, "opColorRed");
    coder.field(opColorGreen, "opColorGreen");
    coder.field(opColorBlue, "opColorBlue");
}

void MP4HintMediaHeaderAtom::codeFields(MP4Coder& coder)
{
    coder.field(maxPDUSize, "maxPDUSize");
    coder.field(avgPDUSize, "avgPDUSize");
    coder.field(maxBitrate, "maxBitrate");
    coder.field(avgBitrate, "avgBitrate");
    coder.field(slidingAverageBitrate, "slidingAverageBitrate");
}

void MP4CopyrightAtom::codeFields(MP4Coder& coder)
{
    coder.field(packedLanguageCode, "packedLanguageCode");
    coder.text(notice, "notice");
}
