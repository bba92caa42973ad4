// RIFF WAVE files.
#pragma once

#include "kxfiles/Source/XStream/Files/XStreamFormat.h"

inline namespace kxfiles {

class WAVEFormat final : public XStreamFormat {
public:
    WAVEFormat();

    // Decides by two codes within the first 12 bytes, and never answers CannotTell.
    Probe DataSourceIsThisFormat(XStreamDataSource& source) const override;
    std::unique_ptr<XStreamFile> NewFileObject() const override;
};

}  // namespace kxfiles
