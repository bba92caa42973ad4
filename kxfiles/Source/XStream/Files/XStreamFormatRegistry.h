// The supported file formats, sorted by key. Immutable and thread-safe.
#pragma once

#include "kxfiles/Source/XStream/Files/XStreamFormat.h"

class XStreamFormatRegistry {
public:
    using Formats = std::vector<std::unique_ptr<const XStreamFormat>>;

    static const XStreamFormatRegistry& Shared();
    explicit XStreamFormatRegistry(Formats formats);

    const Formats& All() const { return m_formats; }
    // Null for a key that is not registered.
    const XStreamFormat* FindByKey(uint32_t key) const;
    // The format of an open file, or null. Its Finder type, the hint (a key, or 0) and its extension are tried in this
    // order, each unless the contents contradict it; then the contents alone.
    const XStreamFormat* FindForFile(const std::string& path, uint32_t fileTypeHint, int descriptor) const;

private:
    Formats m_formats;
};
