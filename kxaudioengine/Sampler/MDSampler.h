// The sampler: an instrument plug-in that plays a CSamplerInst from MIDI events. Without an instrument it plays a sine.
//
// Plain samplers have all controls. Category samplers, which are named after a kind of instrument, have one output and
// show only a few controls under simpler names. Threads: see MDPlug; SamplerPlayer has all that plays.
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "kxaudioengine/Engine/PlugIns/AutomationListener.h"
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"
#include "kxaudioengine/Sampler/Controls/SamplerTexts.h"
#include "kxaudioengine/Sampler/Controls/SamplerValues.h"
#include "kxaudioengine/Sampler/Playing/SamplerPlayer.h"

class CSamplerInst;
class CSamplerView;

inline namespace kxaudioengine {
struct OVTMidiEvent;
}  // namespace kxaudioengine

class MDSampler : public MDPlug {
public:
    // `category` 0 is the plain sampler, 1 to 10 are the others. With `isSideChainReserved` there is no side chain.
    explicit MDSampler(int isSideChainReserved = 0, int category = 0) : MDSampler(isSideChainReserved, category, 0) {}
    ~MDSampler() override;

    // ---- all samplers, for the host's list of instruments

    static int IsInstrumentInUse(const CSamplerInst* instrument);
    // Before an instrument goes for a while: the samplers that play it take it up again later. False when none does.
    static bool DetachInstrumentAndReloadLater(const CSamplerInst* instrument);
    static void LoadFrozenInstruments();
    // After the list has become longer.
    static void UpdateNumInstruments();
    static void RecallDefaultSettingsForInstrument(const CSamplerInst* instrument);
    // Makes the first sampler that plays the instrument the client of its extension (see VSL.h).
    static void VSLModeChangedForInstrument(const CSamplerInst* instrument);

    // ---- controls stored in an instrument

    // Stores the controls in an instrument, or in the one that is played; on request after asking, and with its file.
    void StoreParamToInstrument(bool confirmAndSave, CSamplerInst* instrument = nullptr);
    void RecallParamFromInstrument(const CSamplerInst* instrument = nullptr);
    void DeleteParamFromInstrument();
    // All controls at rest; on request with modulations prepared whose amounts are 0.
    void RecallDefaultParam(bool isExtended);
    // Stores one value in its own unit, for instruments of other makers. Answers what the nearest position leaves over.
    static Long SetSamplerParam(CSamplerInst* instrument, int control, Long value);

    // A value as it is stored and shown, not from 0 on. Not for the instrument and the options.
    void SetAbsControlValue(int control, Long value);

    // ---- as a plug-in

    Long PlugName(short size, char* name) override;
    Long PlugMenuName(short size, char* name) override;
    Long PlugInfo(short selector) override;
    std::string PlugInfoText(short selector) override;
    Long GetControlName(short control, short size, char* name) override;
    Long GetControlPath(short control, short size, char* path) override;
    Long GetControlValueString(short control, Long value, short size, char* text) override;
    Long GetControlValueFromString(short control, const std::string& text, Long& value) override;
    Long GetControlFlags(short control) override;
    Long GetControlUnit(short control, short size, char* unit) override;
    Long GetControlValueLimit(short control) override;
    Long GetControlValueDefault(short control) override;
    Long GetControlValue(short control) override;
    Long SetControlValue(short control, Long value) override;
    Long GetSettings(void* settings) override;
    Long SetSettings(const void* settings, Long size, Long mode) override;
    Long SettingsCompatible(const void* settings) override;
    Long GetNumBuses(Long configuration, Long ofInput) override;
    Long GetBusFormat(Long configuration, Long ofInput, Long bus) override;
    void* MakeEditorNSView(Long kind, TGroupID group) override;
    void CloseEditor() override;
    void SetAutomationCallBack(AutomationCallback callback, void* refCon) override;
    static constexpr short kInfoNumVoices = 554;

    void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position, Long frames,
                 Long latencyAhead, const float* centOffsets, eProcessLevel level) override;
    Long Prime() override;
    void TouchMemory() override;
    Long Load(Long blockSize, Long sampleRate, Long largestBlock) override;
    Long UnLoad() override;
    void SetIO(Long inputs, Long outputs, Long configuration) override;
    void SetTempo(float tempo) override;
    bool WaitsForEvent() const override;
    void MidiEvent(const MidiRegion* event, bool live) override;
    Long Idle() override;

    // A sampler for one kind of instruments, with few controls.
    bool isCategory() const { return m_category != 0; }
    // 0, but for an MDHybridSampler.
    Long variant() const { return m_variant; }
    // Neither of the two: only such a sampler has several outputs and a side chain.
    bool isPlain() const { return m_category == 0 && m_variant == 0; }

    // ---- for the editor, and for samplers that show other controls than these

    // With a view, moves its fader, too.
    virtual Long SetControlValueSub(short control, Long position, CSamplerView* view);
    virtual Long GetControlFlagsSub(short control);
    virtual std::string GetControlNameConstPtr(int control, bool isShort) const;
    virtual bool QueryEditorOption() const { return true; }
    const AutomationListener& automationListener() const { return m_automationListener; }

protected:
    MDSampler(int isSideChainReserved, int category, Long variant);

    CSamplerInst* instrument() const { return m_instrument.load(); }
    // As settings store it: that of a missing instrument while none plays.
    std::string instrumentName() const;
    void setMissingName(std::string name) { m_missingName = std::move(name); }
    // Null before Load.
    CSamplerView* editorView() const { return m_view.get(); }
    void setPresetController(SamplerValues::PresetController controller);

private:
    // The sampler's own controls, whatever a derived class shows.
    Long setOwnControl(short control, Long position);
    Long ownControl(short control) { return MDSampler::GetControlValue(control); }
    void attachToExtension(const CSamplerInst& played);
    void releaseInstrument(CSamplerInst& played);
    void playExtension(const CSamplerInst* played, Long position, Long frames);
    static void VSLReturn(void* sampler, const OVTMidiEvent* event);
    std::string valueText(int control, Long value, bool isShort) const;
    std::string instrumentText(Long value) const;
    void setDefaults();
    void keepPairInOrder(int control, Long value);
    void didSetControl(int control, Long value);
    void updateVelocityCurve();

    void changeInstrument(CSamplerInst* next);
    bool hasSoftExpression() const;

    // In SamplerSettings.cpp.
    struct StoredValue {
        Long id;
        Long value;
    };
    std::vector<StoredValue> storedValues(size_t most) const;
    void takeStoredValues(const std::vector<StoredValue>& stored);
    void setInstrumentByName(const std::string& name, Long hint, bool isFrozen);

    const bool m_hasSideChain;
    const Long m_category;  // 0, or 7 to 16
    const Long m_variant;
    SamplerValues m_values;
    std::unique_ptr<CSamplerView> m_view;
    AutomationListener m_automationListener;
    Long m_sampleRate = 44100;
    std::string m_missingName;  // of an instrument that settings named and nobody has
    Long m_reloadIndex = 0;     // the position of control 1 to be taken up again; 0: none

    std::unique_ptr<SamplerPlayer> m_player;  // from Load to UnLoad
    Reader m_reader;                          // the real-time thread, as one that reads instruments
    std::atomic<CSamplerInst*> m_instrument = nullptr;
    // What the real-time thread is asked to do first.
    std::atomic<bool> m_mustReset = false;
    std::atomic<bool> m_hasNewInstrument = false;
    Relaxed<float> m_firstExpression = 1.0F;
    std::vector<MidiRegion> m_extensionEvents;  // the real-time thread's: not yet due. Never grows after Load
};

// Null when memory is short.
MDPlug* NewSampler(int isSideChainReserved, int category);
