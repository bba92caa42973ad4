// MPEG-4 files of sound: ".mp4", and ".m4a", which can also hold lossless sound. They are known by their extension
// only, or when the caller names them.
#pragma once

#include "kxfiles/Source/XStream/Files/XStreamFormat.h"

class MP4Format : public XStreamFormat {
public:
    MP4Format();

    Probe FileIsThisFormat(int) const override { return Probe::CannotTell; }
    Probe DataSourceIsThisFormat(XStreamDataSource&) const override { return Probe::CannotTell; }
    std::unique_ptr<XStreamFile> NewFileObject() const override;

protected:
    using XStreamFormat::XStreamFormat;
};

class M4AFormat final : public MP4Format {
public:
    M4AFormat();
};
