// The host's list of sampler instruments: numbers them, finds them by name, searches for missing samples and displays
// loading progress. Host thread. Optional: without an instance, none of this happens.
#pragma once

#include <string>

#include "kxaudioengine/Engine/EngineTypes.h"

class CFileRef;
class CSamplerFile;
class CSamplerInst;
class MDSampler;

class MDSamplerInstManager {
public:
    virtual ~MDSamplerInstManager() = default;

    // List. Instruments are numbered from 0.
    virtual void InstrumentsChanged() = 0;
    virtual Long RegisterInstrument(CSamplerInst* instrument) = 0;  // returns its number
    virtual void UnregisterInstrument(CSamplerInst* instrument) = 0;
    virtual void InstrumentMoved() = 0;
    virtual Long GetInstrumentCount() = 0;
    virtual CSamplerInst* GetInstrumentAt(Long index) = 0;  // null past the end
    virtual Long GetInstrumentIndex(CSamplerInst* instrument, Long mode) = 0;
    virtual std::string GetInstrumentName(Long index) = 0;
    // Finds an instrument by name; `hint` is the result of GetInstrumentHint for its file when the name was saved.
    // Returns false if not found.
    virtual bool FindInstrumentIndex(const std::string& name, Long hint, Long& index) = 0;
    virtual int16_t GetInstrumentHint(const std::string& path) = 0;
    // Instruments that belong to a product: find one by name, with or without extension, and get the range of their
    // numbers.
    virtual CSamplerInst* FindInstrument(const std::string& product, const std::string& name,
                                         const std::string& otherSpelling) = 0;
    virtual void GetInstrumentRange(const std::string& product, Long& first, Long& count) = 0;
    // An opaque host value that is attached to the instrument loaded from this file.
    virtual Long GetFileContext(const CFileRef& file) = 0;

    // Loading.
    virtual void* BeginLoadProgress(Long fileCount, const std::string& instrument) = 0;
    virtual void SetLoadProgressText(void* progress, const std::string& file) = 0;
    virtual void SetLoadProgressValue(void* progress, Long index) = 0;
    virtual bool IsLoadCancelled(void* progress) = 0;
    virtual void EndLoadProgress(void* progress) = 0;

    // Missing samples. Return true if the sample object now refers to an existing or different file.
    virtual bool MayRelocate(CSamplerInst* instrument) = 0;
    virtual bool LocateFile(CSamplerFile* file, void* progress) = 0;
    virtual bool RelocateFile(CSamplerFile* file) = 0;
    virtual bool RelocateFileInFolder(CSamplerFile* file, const CFileRef& folder) = 0;

    // The sampler's editor window.
    virtual void InstrumentSwitched(CSamplerInst* before, CSamplerInst* now, MDSampler* sampler) = 0;
    virtual Long GetOptionCount() = 0;
    virtual std::string GetOptionName(Long option) = 0;
    virtual void PerformOption(Long option, MDSampler* sampler) = 0;
    virtual void OpenInstrumentEditor(CSamplerInst* instrument) = 0;

    // ---- Offered: Corvina does not call these ----

    virtual void ManagerRequestA(Long a, Long b, Long c, MDSampler* sampler) = 0;
    virtual void ManagerRequestB(Long a, Long b, Long c, MDSampler* sampler) = 0;
};
