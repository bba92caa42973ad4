// Sample descriptions: how the samples of a media are decoded.
#pragma once

#include "kxfiles/Source/MP4/Atoms/MP4Atom.h"
#include "kxfiles/Source/MP4/Descriptors/MP4ESDescriptor.h"

class MP4ESDAtom final : public MP4FullAtom {
public:
    MP4ESDAtom() : MP4FullAtom(bytes::fourCC("esds"), "ESD") {}

    std::unique_ptr<MP4Descriptor> descriptor;

    // Null if the descriptor is missing or has another type.
    MP4ES_Descriptor* ESDescriptor() const { return dynamic_cast<MP4ES_Descriptor*>(descriptor.get()); }

private:
    void codeFields(MP4Coder& coder) override;
};

// The fields that all types of entries have. In MPEG-4 entries an atom follows, normally an 'esds'.
class MP4SampleEntryAtom : public MP4Atom {
public:
    std::array<uint8_t, 6> reserved {};
    uint16_t dataReferenceIndex = 0;  // counts from 1
    std::unique_ptr<MP4Atom> child;
    MP4Handle data;  // everything that follows, unparsed

    MP4ESDAtom* ESDAtom() const { return dynamic_cast<MP4ESDAtom*>(child.get()); }

protected:
    MP4SampleEntryAtom(uint32_t atomType, const char* atomName, bool hasChild = true)
        : MP4Atom(atomType, atomName), m_hasChild(hasChild)
    {
    }

private:
    void code(MP4Coder& coder) final;
    virtual void codeFields(MP4Coder&) {}

    const bool m_hasChild;
};

// An entry of any other type, which it keeps.
class MP4GenericSampleEntryAtom final : public MP4SampleEntryAtom {
public:
    MP4GenericSampleEntryAtom() : MP4SampleEntryAtom(bytes::fourCC("!gnr"), "generic sample entry", false) {}
};

class MP4MPEGSampleEntryAtom final : public MP4SampleEntryAtom {
public:
    MP4MPEGSampleEntryAtom() : MP4SampleEntryAtom(bytes::fourCC("mp4s"), "MPEG sample entry") {}
};

class MP4AudioSampleEntryAtom final : public MP4SampleEntryAtom {
public:
    MP4AudioSampleEntryAtom() : MP4SampleEntryAtom(bytes::fourCC("mp4a"), "audio sample entry") {}

    std::array<uint8_t, 8> reserved2 {};
    uint16_t channelCount = 2;
    uint16_t sampleSize = 16;
    uint32_t reserved5 = 0;
    uint16_t timeScale = 44100;  // the sample rate
    uint16_t timeScaleFraction = 0;

private:
    void codeFields(MP4Coder& coder) override;
};

class MP4VisualSampleEntryAtom final : public MP4SampleEntryAtom {
public:
    MP4VisualSampleEntryAtom() : MP4SampleEntryAtom(bytes::fourCC("mp4v"), "visual sample entry") {}

    std::array<uint8_t, 16> reserved2 {};
    uint16_t width = 320;
    uint16_t height = 240;
    uint32_t horizontalResolution = 0x00480000;  // 72 dpi
    uint32_t verticalResolution = 0x00480000;
    uint32_t reserved6 = 0;
    uint16_t frameCount = 1;
    uint8_t nameLength = 0;
    std::array<uint8_t, 31> name31 {};
    uint16_t depth = 24;
    uint16_t reserved9 = 0xFFFF;

private:
    void codeFields(MP4Coder& coder) override;
};

// The entries of a media. They count from 1.
class MP4SampleDescriptionAtom final : public MP4FullAtom {
public:
    MP4SampleDescriptionAtom() : MP4FullAtom(bytes::fourCC("stsd"), "sample description") {}

    uint32_t getEntryCount() const { return uint32_t(m_entries.size()); }
    // Null if there is no such entry.
    MP4SampleEntryAtom* getEntry(uint32_t index) const
    {
        return index >= 1 && index <= m_entries.size() ? m_entries[index - 1].get() : nullptr;
    }
    void addEntry(std::unique_ptr<MP4SampleEntryAtom> entry) { m_entries.push_back(std::move(entry)); }

private:
    void codeFields(MP4Coder& coder) override;

    std::vector<std::unique_ptr<MP4SampleEntryAtom>> m_entries;
};

// Reads an entry of any type.
MP4Err MP4ParseSampleEntry(MP4InputStream& stream, std::unique_ptr<MP4SampleEntryAtom>& entry);

// The movie's initial object descriptor.
class MP4ObjectDescriptorAtom final : public MP4FullAtom {
public:
    MP4ObjectDescriptorAtom() : MP4FullAtom(bytes::fourCC("iods"), "object descriptor") {}

    const std::unique_ptr<MP4Descriptor>& descriptor() const { return m_descriptor; }
    // Fails if there already is one.
    MP4Err setDescriptor(std::unique_ptr<MP4Descriptor> descriptor);

private:
    void codeFields(MP4Coder& coder) override;

    std::unique_ptr<MP4Descriptor> m_descriptor;
};
