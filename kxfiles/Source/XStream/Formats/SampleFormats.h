// The formats of files with raw samples: NeXT/Sun and Sound Designer II.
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

    // Only recognises files with resources.
    bool FileRefIsThisFormat(const FSRef& file) const override;
    Probe DataSourceIsThisFormat(XStreamDataSource&) const override { return Probe::CannotTell; }
    std::unique_ptr<XStreamFile> NewFileObject() const override;
};

}  // namespace kxfiles
