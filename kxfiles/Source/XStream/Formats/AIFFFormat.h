// AIFF files, and AIFF-C files, which may hold floats and compressed sound too.
#pragma once

#include "kxfiles/Source/XStream/Files/XStreamFormat.h"

inline namespace kxfiles {

class AIFFFormat : public XStreamFormat {
public:
    AIFFFormat();

    Probe DataSourceIsThisFormat(XStreamDataSource& source) const final;
    std::unique_ptr<XStreamFile> NewFileObject() const final;

protected:
    explicit AIFFFormat(Traits traits) : XStreamFormat(std::move(traits)) {}
};

class AIFCFormat final : public AIFFFormat {
public:
    AIFCFormat();
};

}  // namespace kxfiles
