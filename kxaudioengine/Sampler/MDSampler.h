// The sampler: an instrument plug-in that plays a CSamplerInst from MIDI events. Without an instrument it plays a sine.
//
// Plain samplers have all controls. Category samplers, which are named after a kind of instrument, have one output and
// only a few controls with simpler names. Threads: see MDPlug. SamplerPlayer does the audio processing.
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
    // `category` 0 is the plain sampler, 1 to 10 are category samplers. With `isSideChainReserved` there is no side
    // chain.
    explicit MDSampler(int isSideChainReserved = 0, int category = 0) : MDSampler(isSideChainReserved, category, 0) {}
    ~MDSampler() override;

    // ---- All samplers, for the host's list of instruments

    static int IsInstrumentInUse(const CSamplerInst* instrument);
    // Call it after instruments were added to the list.
    static void UpdateNumInstruments();
    // Makes the first sampler that plays the instrument the client of the instrument's extension (see VSL.h).
    static void VSLModeChangedForInstrument(const CSamplerInst* instrument);

    // ---- Controls stored in an instrument

    // Stores the controls in `instrument` (default: the current one). With `confirmAndSave`, first asks the user, then
    // also saves the file.
    void StoreParamToInstrument(bool confirmAndSave, CSamplerInst* instrument = nullptr);
    void RecallParamFromInstrument(const CSamplerInst* instrument = nullptr);
    // Resets all controls. With `isExtended`, also sets up some modulations with an amount of 0.
    void RecallDefaultParam(bool isExtended);

    // Sets a value as it is stored and displayed, instead of a position from 0. Not for the instrument and options
    // controls.
    void SetAbsControlValue(int control, Long value);

    // ---- As a plug-in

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

    // True for samplers for one kind of instrument, with few controls.
    bool isCategory() const { return m_category != 0; }
    // 0, except for an MDHybridSampler.
    Long variant() const { return m_variant; }
    // True if it is neither a category nor a hybrid sampler. Only plain samplers have several outputs and a side chain.
    bool isPlain() const { return m_category == 0 && m_variant == 0; }

    // ---- For the editor, and for derived samplers with other controls

    // If `view` is given, also moves its fader.
    virtual Long SetControlValueSub(short control, Long position, CSamplerView* view);
    virtual Long GetControlFlagsSub(short control);
    virtual std::string GetControlNameConstPtr(int control, bool isShort) const;
    const AutomationListener& automationListener() const { return m_automationListener; }

    // ---- Offered: Corvina does not call these ----

    // Call it before an instrument is temporarily unloaded: its samplers reload it later. Returns false if no sampler
    // plays it.
    static bool DetachInstrumentAndReloadLater(const CSamplerInst* instrument);
    static void RecallDefaultSettingsForInstrument(const CSamplerInst* instrument);
    // Stores one value in its physical unit, for importing third-party instruments. Returns the rounding error of the
    // nearest position.
    static Long SetSamplerParam(CSamplerInst* instrument, int control, Long value);
    virtual bool QueryEditorOption() const { return true; }
    static void LoadFrozenInstruments();
    void DeleteParamFromInstrument();

protected:
    MDSampler(int isSideChainReserved, int category, Long variant);

    CSamplerInst* instrument() const { return m_instrument.load(); }
    // The name as saved in settings. If the instrument is missing, the name of the missing one.
    std::string instrumentName() const;
    void setMissingName(std::string name) { m_missingName = std::move(name); }
    // Null before Load.
    CSamplerView* editorView() const { return m_view.get(); }
    void setPresetController(SamplerValues::PresetController controller);

private:
    // Sets the sampler's own control, even if a derived class has other controls.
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
    void replaceInstrument(CSamplerInst* before, CSamplerInst* next);
    bool hasSoftExpression() const;

    // Defined in SamplerSettings.cpp.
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
    std::string m_missingName;  // name of a missing instrument from the settings
    Long m_reloadIndex = 0;     // value of control 1 to restore later; 0: none

    std::unique_ptr<SamplerPlayer> m_player;  // exists from Load to UnLoad
    Reader m_reader;                          // for access to instruments on the real-time thread
    std::atomic<CSamplerInst*> m_instrument = nullptr;
    std::atomic<bool> m_isChangingInstrument = false;  // suppresses the sine wave meanwhile
    // Requests for the real-time thread, handled at the start of the next block.
    std::atomic<bool> m_mustReset = false;
    std::atomic<bool> m_hasNewInstrument = false;
    Relaxed<float> m_firstExpression = 1.0F;
    // only used on the real-time thread: events that are not yet due. Never reallocated after Load
    std::vector<MidiRegion> m_extensionEvents;
};

// Returns null if there is not enough memory.
MDPlug* NewSampler(int isSideChainReserved, int category);
