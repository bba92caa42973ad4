// Loads presets and saved settings into an LV2 plug-in. While the plug-in's worker is busy (for instance, a sampler
// loading a file), they are kept until it has finished; the plug-in keeps playing, and saving returns the pending
// settings. Main thread only.
#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "frameworks/KxAudioUnitSupport/Instance.h"

namespace pelion {

struct Lv2PlugIn;

class WaitingSettings {
public:
    using Instances = std::vector<std::unique_ptr<lv2::Instance>>;
    // Calls `work` while the plug-in is not being processed. Returns false, without calling it, if that is impossible.
    using RunAside = std::function<bool(const std::function<void()>& work)>;

    // The plug-in and its instances outlive this object.
    WaitingSettings(const Lv2PlugIn& plugIn, const Instances& instances, RunAside runAside);

    // The index of the last preset that was chosen.
    int32_t program() const { return m_program; }
    // Loads a preset, or keeps it pending. Returns false if it does not exist or cannot be read.
    bool loadPreset(int32_t program);
    // Loads stored settings, or keeps them pending. Returns false if the plug-in rejects them. Files in the concert's
    // folder are found even if the folder was moved.
    bool load(const lv2::Settings& stored, const std::filesystem::path& concertFolder);
    // Loads pending settings once the plug-in's worker has finished. Polled.
    void loadWaiting(const std::filesystem::path& concertFolder);
    void loadWaitingPreset();
    void dropWaiting();
    // Call after a plug-in was asked by a message to load a file for this property. Some ignore such messages, and only
    // load files that stand in their settings: if the file is not there soon, it is put there. Polled by loadWaiting().
    void expectFile(const std::string& property, const std::string& path);
    // Loads files that were missing as soon as all of them are there. Polled.
    void loadFilesThatAreBack(const std::filesystem::path& concertFolder);

    // Returns the settings to save. For a plug-in that hangs, returns its last known state without calling it.
    lv2::Settings current(const std::filesystem::path& concertFolder, bool isStuck) const;

    // Waits until the workers of all instances have finished. Returns false if that takes longer. Not real-time safe,
    // but any other thread may call it.
    bool finishWork(std::chrono::milliseconds timeout) const;

private:
    bool restore(const std::function<bool(lv2::Instance&)>& change, bool whilePlaying) const;
    void restoreControls(const lv2::Settings& controls) const;
    bool loadPreset(int32_t program, const lv2::Settings& controls);
    void showRefusal() const;
    void showRefusedFiles() const;
    bool loadNow(const lv2::Settings& stored, const std::filesystem::path& concertFolder);
    void expectStoredFile(const lv2::Settings& stored, const std::filesystem::path& concertFolder);
    void loadExpectedFile(const std::filesystem::path& concertFolder);
    bool addExpectedFile(lv2::Settings& settings, const std::filesystem::path& concertFolder) const;
    lv2::Settings withoutExpectedFile(const std::filesystem::path& concertFolder, bool isStuck) const;
    void keepMissingFiles(
        const lv2::Settings& stored, const std::vector<std::string>& files, const std::filesystem::path& concertFolder);
    std::vector<std::string> findMissingFiles(const std::filesystem::path& concertFolder, uintmax_t& size) const;

    const Lv2PlugIn& m_plugIn;
    const Instances& m_instances;
    const RunAside m_runAside;
    int32_t m_program = 0;

    // At most one of these two is pending.
    std::optional<lv2::Settings> m_settings;
    std::filesystem::path m_folder;  // concert folder for m_settings
    std::optional<int32_t> m_preset;
    lv2::Settings m_controls;  // control values to restore after loading m_preset

    struct ExpectedFile {
        std::string property;
        std::string path;
        uint64_t askedAt = 0;  // in microseconds
        enum class Way { Settings, Message, None };
        Way nextWay = Way::Settings;  // how to load it if the plug-in has not taken it
    };
    std::optional<ExpectedFile> m_expectedFile;

    mutable lv2::Settings m_lastKnown;
    // A missing file is still saved, unless the plug-in has been given another one in the meantime.
    struct MissingFile {
        lv2::StateProperty property;
        lv2::UsedFile file;
        std::vector<uint8_t> inItsPlace;
    };
    std::vector<MissingFile> m_missingFiles;
    uint64_t m_nextSearch = 0;  // for these files, in microseconds
    uintmax_t m_sizeFound = 0;  // of all of them; 0: some are still missing
    uintmax_t m_sizeTried = 0;  // the same files are not loaded again if the plug-in refuses them
};

}  // namespace pelion
