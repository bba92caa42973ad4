// A simple list of open instruments, for hosts without a user interface for them. Missing samples are searched near
// their instrument without asking the user. Hosts can override functions to do more.
#pragma once

#include <vector>

#include "kxaudioengine/Sampler/Instrument/MDSamplerInstManager.h"

class SampleSearch;

inline namespace kxaudioengine {

class SamplerInstList : public MDSamplerInstManager {
public:
    void InstrumentsChanged() override {}
    Long RegisterInstrument(CSamplerInst* instrument) override;
    void UnregisterInstrument(CSamplerInst* instrument) override;
    void InstrumentMoved() override {}
    Long GetInstrumentCount() override { return Long(m_instruments.size()); }
    CSamplerInst* GetInstrumentAt(Long index) override;
    Long GetInstrumentIndex(CSamplerInst* instrument, Long mode) override;  // -1 when it is not listed
    std::string GetInstrumentName(Long index) override;
    bool FindInstrumentIndex(const std::string& name, Long hint, Long& index) override;
    int16_t GetInstrumentHint(const std::string& path) override;
    CSamplerInst* FindInstrument(const std::string& product, const std::string& name,
                                 const std::string& otherSpelling) override;
    void GetInstrumentRange(const std::string& product, Long& first, Long& count) override;
    Long GetFileContext(const CFileRef&) override { return 0; }

    void* BeginLoadProgress(Long, const std::string&) override { return nullptr; }
    void SetLoadProgressText(void*, const std::string&) override {}
    void SetLoadProgressValue(void*, Long) override {}
    bool IsLoadCancelled(void*) override { return false; }
    void EndLoadProgress(void*) override {}

    bool MayRelocate(CSamplerInst*) override { return true; }
    bool LocateFile(CSamplerFile*, void*) override { return false; }
    bool RelocateFile(CSamplerFile* file) override;
    bool RelocateFileInFolder(CSamplerFile* file, const CFileRef& folder) override;

    void InstrumentSwitched(CSamplerInst*, CSamplerInst*, MDSampler*) override {}
    Long GetOptionCount() override { return 0; }
    std::string GetOptionName(Long) override { return {}; }
    void PerformOption(Long, MDSampler*) override {}
    void ManagerRequestA(Long, Long, Long, MDSampler*) override {}
    void ManagerRequestB(Long, Long, Long, MDSampler*) override {}
    void OpenInstrumentEditor(CSamplerInst*) override {}

protected:
    // Searches for a sample near its instrument.
    static bool relocate(SampleSearch& nearInstrument, CSamplerFile& file);

private:
    std::vector<CSamplerInst*> m_instruments;  // not owned; instruments remove themselves
};

}  // namespace kxaudioengine
