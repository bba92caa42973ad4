// The formats of files with bare samples: NeXT/Sun files, and those of Sound Designer II.
#pragma once

#include "kxfiles/Source/XStream/Files/XStreamFormat.h"

inline namespace kxfiles {

class NeXTFormat final : public XStreamFormat {
public:
    NeXTFormat();

    Probe DataSourceIsThisFormat(XStreamDataSource& source) const override;
    std::unique_ptr<XStreamFile> NewFileObject() const override;
};

class SD2Format final : public XStreamFormat {
public:
    SD2Format();

    // Only the resources can tell.
    bool FileRefIsThisFormat(const FSRef& file) const override;
    Probe DataSourceIsThisFormat(XStreamDataSource&) const override { return Probe::CannotTell; }
    std::unique_ptr<XStreamFile> NewFileObject() const override;
};

}  // namespace kxfiles
