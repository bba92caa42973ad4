// The host's list of sampler instruments. It numbers them, finds them again by name, searches for missing samples and
// shows how loading goes. Host's thread. Without an object nothing is registered, found or shown.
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

    // The list. Instruments are numbered from 0.
    virtual void InstrumentsChanged() = 0;
    virtual Long RegisterInstrument(CSamplerInst* instrument) = 0;  // returns its number
    virtual void UnregisterInstrument(CSamplerInst* instrument) = 0;
    virtual void InstrumentMoved() = 0;
    virtual Long GetInstrumentCount() = 0;
    virtual CSamplerInst* GetInstrumentAt(Long index) = 0;  // null past the end
    virtual Long GetInstrumentIndex(CSamplerInst* instrument, Long mode) = 0;
    virtual std::string GetInstrumentName(Long index) = 0;
    // By name; `hint` is what GetInstrumentHint gave for its file when the name was stored. False: not found.
    virtual bool FindInstrumentIndex(const std::string& name, Long hint, Long& index) = 0;
    virtual int16_t GetInstrumentHint(const std::string& path) = 0;
    // The instruments that belong to a product: by name, which may be spelt with or without its extension, and their
    // range.
    virtual CSamplerInst* FindInstrument(const std::string& product, const std::string& name,
                                         const std::string& otherSpelling) = 0;
    virtual void GetInstrumentRange(const std::string& product, Long& first, Long& count) = 0;
    // A value of the host's that stays with the instrument that is loaded from the file.
    virtual Long GetFileContext(const CFileRef& file) = 0;

    // Loading.
    virtual void* BeginLoadProgress(Long fileCount, const std::string& instrument) = 0;
    virtual void SetLoadProgressText(void* progress, const std::string& file) = 0;
    virtual void SetLoadProgressValue(void* progress, Long index) = 0;
    virtual bool IsLoadCancelled(void* progress) = 0;
    virtual void EndLoadProgress(void* progress) = 0;

    // Missing samples. True when the sample object now names a file that exists, or another one than before.
    virtual bool MayRelocate(CSamplerInst* instrument) = 0;
    virtual bool LocateFile(CSamplerFile* file, void* progress) = 0;
    virtual bool RelocateFile(CSamplerFile* file) = 0;
    virtual bool RelocateFileInFolder(CSamplerFile* file, const CFileRef& folder) = 0;

    // The sampler's window.
    virtual void InstrumentSwitched(CSamplerInst* before, CSamplerInst* now, MDSampler* sampler) = 0;
    virtual Long GetOptionCount() = 0;
    virtual std::string GetOptionName(Long option) = 0;
    virtual void PerformOption(Long option, MDSampler* sampler) = 0;
    virtual void ManagerRequestA(Long a, Long b, Long c, MDSampler* sampler) = 0;
    virtual void ManagerRequestB(Long a, Long b, Long c, MDSampler* sampler) = 0;
    virtual void OpenInstrumentEditor(CSamplerInst* instrument) = 0;
};
