// The formats of files that consist only of compressed frames.
#pragma once

#include "kxfiles/Source/XStream/Files/XStreamFormat.h"

inline namespace kxfiles {

class MP3Format final : public XStreamFormat {
public:
    MP3Format();

    // Only recognises files with tags.
    Probe DataSourceIsThisFormat(XStreamDataSource& source) const override;
    std::unique_ptr<XStreamFile> NewFileObject() const override;
};

class ADTSFormat final : public XStreamFormat {
public:
    ADTSFormat();

    // Requires two consecutive frames, as one could be a coincidence.
    Probe DataSourceIsThisFormat(XStreamDataSource& source) const override;
    std::unique_ptr<XStreamFile> NewFileObject() const override;
};

class AC3Format final : public XStreamFormat {
public:
    AC3Format();

    Probe DataSourceIsThisFormat(XStreamDataSource&) const override { return Probe::CannotTell; }
    std::unique_ptr<XStreamFile> NewFileObject() const override;
};

class DTSFormat final : public XStreamFormat {
public:
    DTSFormat();

    Probe DataSourceIsThisFormat(XStreamDataSource&) const override { return Probe::CannotTell; }
    std::unique_ptr<XStreamFile> NewFileObject() const override;
};

}  // namespace kxfiles
