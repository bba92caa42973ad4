#include "kxaudioengine/Sampler/Instrument/SamplerInstList.h"

#include <algorithm>

#include "frameworks/KxCore/core/Checksum.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerInst.h"
#include "kxaudioengine/Sampler/Instrument/SamplerText.h"
#include "kxaudioengine/Sampler/Samples/SampleSearch.h"

namespace {

// Assigns the file of the same name in this folder to the sample. Returns false if there is none, or if it is already
// assigned.
bool takeFrom(const CFileRef& folder, CSamplerFile& file)
{
    CFileRef before;
    CFileRef inFolder = folder;
    inFolder.AddToPath(file.fileName().c_str(), false);
    if (!inFolder.IsFile() || (file.GetFileRef(before) && before == inFolder))
        return false;
    file.SetFileRef(inFolder);
    return true;
}

}  // namespace

Long SamplerInstList::RegisterInstrument(CSamplerInst* instrument)
{
    m_instruments.push_back(instrument);
    return GetInstrumentCount() - 1;
}

void SamplerInstList::UnregisterInstrument(CSamplerInst* instrument) { std::erase(m_instruments, instrument); }

CSamplerInst* SamplerInstList::GetInstrumentAt(Long index)
{
    return index >= 0 && index < GetInstrumentCount() ? m_instruments[size_t(index)] : nullptr;
}

Long SamplerInstList::GetInstrumentIndex(CSamplerInst* instrument, Long)
{
    const auto found = std::ranges::find(m_instruments, instrument);
    return found == m_instruments.end() ? -1 : Long(found - m_instruments.begin());
}

std::string SamplerInstList::GetInstrumentName(Long index)
{
    const auto* instrument = GetInstrumentAt(index);
    if (!instrument)
        return {};
    return instrument->file().IsValid() ? instrument->GetFileName() : instrument->name();
}

bool SamplerInstList::FindInstrumentIndex(const std::string& name, Long hint, Long& index)
{
    for (Long i = 0; i < GetInstrumentCount(); ++i) {
        const std::string path(m_instruments[size_t(i)]->file());
        const bool hasHint = hint == 0 || hint == GetInstrumentHint(path);
        if (!hasHint || compareIgnoringCase(GetInstrumentName(i), name) != 0)
            continue;
        index = i;
        return true;
    }
    return false;
}

// A checksum of the path, to distinguish instruments with the same name. 0 means no hint.
int16_t SamplerInstList::GetInstrumentHint(const std::string& path)
{
    const auto sum = int16_t(JxCRC32(0, path.data(), int32_t(path.size())));
    return sum != 0 ? sum : 1;
}

CSamplerInst* SamplerInstList::FindInstrument(const std::string&, const std::string& name,
                                              const std::string& otherSpelling)
{
    Long index = 0;
    return FindInstrumentIndex(name, 0, index) || FindInstrumentIndex(otherSpelling, 0, index) ? GetInstrumentAt(index)
                                                                                              : nullptr;
}

// There are no product-specific instruments here.
void SamplerInstList::GetInstrumentRange(const std::string&, Long& first, Long& count) { first = count = 0; }

bool SamplerInstList::RelocateFile(CSamplerFile* file)
{
    const auto owner = std::ranges::find_if(
        m_instruments, [&](const auto* instrument) { return instrument->FindIndex(kSamplerFile, file) >= 0; });
    if (owner == m_instruments.end())
        return false;
    SampleSearch search((*owner)->file());
    return relocate(search, *file);
}

bool SamplerInstList::relocate(SampleSearch& nearInstrument, CSamplerFile& file)
{
    const auto found = nearInstrument.find(file);
    if (found)
        file.SetFileRef(*found);
    return found.has_value();
}

bool SamplerInstList::RelocateFileInFolder(CSamplerFile* file, const CFileRef& folder)
{
    return takeFrom(folder, *file);
}
