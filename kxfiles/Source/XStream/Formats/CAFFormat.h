// CAF files, which can hold sound of any codec and any length.
#pragma once

#include "kxfiles/Source/XStream/Files/XStreamFormat.h"

class CAFFormat final : public XStreamFormat {
public:
    CAFFormat();

    // All formats that can be decoded.
    std::vector<uint32_t> GetAvailableFormatIDs() const override;
    Probe DataSourceIsThisFormat(XStreamDataSource& source) const override;
    std::unique_ptr<XStreamFile> NewFileObject() const override;
};
