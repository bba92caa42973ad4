// The formats of files that are nothing but frames of compressed sound.
#pragma once

#include "kxfiles/Source/XStream/Files/XStreamFormat.h"

inline namespace kxfiles {

class MP3Format final : public XStreamFormat {
public:
    MP3Format();

    // Only the tags can tell.
    Probe DataSourceIsThisFormat(XStreamDataSource& source) const override;
    std::unique_ptr<XStreamFile> NewFileObject() const override;
};

class ADTSFormat final : public XStreamFormat {
public:
    ADTSFormat();

    // Two frames can hardly be there by chance.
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
