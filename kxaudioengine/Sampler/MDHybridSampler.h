// A sampler with 19 macro controls, each of which sets several of the normal sampler controls through a fixed curve.
// Each variant has some of the macros, and plays the instruments that the host lists under its name. Threads: see
// MDPlug.
#pragma once

#include "kxaudioengine/Sampler/MDSampler.h"

class MDHybridSampler : public MDSampler {
public:
    enum Variant : Long { kBasic = 1, kMorph = 2, kOrgan = 4 };
    enum Macro : short {
        kWaveform = 1,  // the instrument, within the variant's range
        kVolume,
        kGlide,
        kCutoffType,
        kCutoff,
        kResonance,
        kMorphAttack,
        kCutoffAttack,
        kAttack,
        kDecay,
        kSustain,
        kRelease,
        kCutoffEnvelope,
        kMorphEnvelope,
        kMorphAmount,
        kWheelToCutoff,
        kWheelToVibrato,
        kBass,
        kVoices,
        kNumMacros  // including 0, which is unused
    };

    explicit MDHybridSampler(Variant variant);

    Long PlugName(short size, char* name) override;
    Long PlugMenuName(short size, char* name) override { return PlugName(size, name); }
    Long Load(Long blockSize, Long sampleRate, Long largestBlock) override;

    std::string GetControlNameConstPtr(int macro, bool isShort) const override;
    Long GetControlPath(short macro, short size, char* path) override;
    Long GetControlValueString(short macro, Long value, short size, char* text) override;
    Long GetControlValueFromString(short macro, const std::string& text, Long& value) override;
    Long GetControlUnit(short macro, short size, char* unit) override;
    Long GetControlFlagsSub(short macro) override;
    Long GetControlValueLimit(short macro) override;
    Long GetControlValueDefault(short macro) override;
    Long GetControlValue(short macro) override;
    Long SetControlValueSub(short macro, Long value, CSamplerView* view) override;
    bool QueryEditorOption() const override { return variant() != kOrgan || m_hasRegistrations; }

    Long GetSettings(void* settings) override;
    Long SetSettings(const void* settings, Long size, Long mode) override;
    Long SettingsCompatible(const void* settings) override;

private:
    bool has(int macro) const;
    const char* variantName() const;
    void set(std::initializer_list<short> controls, double position);
    void drive(Macro macro, Long value);
    void applyVariantDefaults();
    void applyAllMacros();
    void selectStoredInstrument(const std::string& name);

    std::array<Relaxed<Long>, kNumMacros> m_macros {};
    Relaxed<bool> m_hasRegistrations = false;  // the organ's instrument has several groups
    Long m_firstInstrument = 0;                // as a value of the sampler's instrument control
    Long m_instrumentLimit = 0;
};

// Creates a variant; `index` is 0 to 2. Returns null if there is not enough memory.
MDPlug* NewHybridSampler(int index);
