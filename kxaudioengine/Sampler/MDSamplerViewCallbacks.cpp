/*
 * Connects a sampler's editor with its MDSampler. For the LFO rate controls it converts between
 * two scales: the sampler counts note rates and then frequencies, while the editor's fader gives
 * each group half of its travel. Limits, defaults and values are converted on their way to the
 * editor, and positions on their way back. Other controls pass unchanged.
 */
#include "kxaudioengine/Sampler/MDSamplerViewCallbacks.h"

#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/Host/HostText.h"
#include "kxaudioengine/Sampler/Controls/SamplerCurves.h"
#include "kxaudioengine/Sampler/Controls/TextEntry.h"
#include "kxaudioengine/Sampler/Instrument/MDSamplerInstManager.h"
#include "kxaudioengine/Sampler/MDSampler.h"

namespace {

// Steps from the first frequency, at position kNumNoteRates, to the last, at kNumLFORates - 1.
// This is one less than the number of frequencies, so that the last one lands exactly on the
// fader's end.
constexpr Long kNumFrequencySteps = kNumLFORates - 1 - kNumNoteRates;
// Length of each half: note rates start at 0, frequencies run from 127 to 254.
constexpr Long kHalfScale = 127;

bool isRate(Long control)
{
    return control == kControlLFO1Rate || control == kControlLFO2Rate || control == kControlLFO3Rate;
}

}  // namespace

Long editorPositionOf(Long control, Long position)
{
    if (!isRate(control))
        return position;
    return position < kNumNoteRates ? position * kHalfScale / kNumNoteRates
                                    : (position - kNumNoteRates) * kHalfScale / kNumFrequencySteps + kHalfScale;
}

Long samplerPositionOf(Long control, Long position)
{
    if (!isRate(control))
        return position;
    // Makes up for the rounding down in editorPositionOf, so that a value survives the round trip.
    // With 10 note rates, for example, position 3 becomes 381 / 10 = 38. Back, 39 * 10 / 127 gives
    // 3, but 38 would give 2.
    const Long next = position + 1;
    return next < kHalfScale ? next * kNumNoteRates / kHalfScale
                             : (next - kHalfScale) * kNumFrequencySteps / kHalfScale + kNumNoteRates;
}

CSamplerViewCallbacks* MakeSamplerViewCallbacks(void* owner)
{
    // `owner` must have been converted to void* from an MDSampler*, as the cast can't adjust a
    // pointer to another base. The caller owns the result.
    return new MDSamplerViewCallbacks(*static_cast<MDSampler*>(owner));
}

Long MDSamplerViewCallbacks::GetControlValueLimit(Long control)
{
    return editorPositionOf(control, m_owner.GetControlValueLimit(short(control)));
}

Long MDSamplerViewCallbacks::GetControlValueDefault(Long control)
{
    return editorPositionOf(control, m_owner.GetControlValueDefault(short(control)));
}

Long MDSamplerViewCallbacks::GetControlValue(Long control)
{
    return editorPositionOf(control, m_owner.GetControlValue(short(control)));
}

void MDSamplerViewCallbacks::SetControlValue(Long control, Long position)
{
    // Without a view, the sampler does not move the fader itself.
    m_owner.SetControlValueSub(short(control), samplerPositionOf(control, position), nullptr);
}

std::string MDSamplerViewCallbacks::GetControlValueString(Long control, Long position)
{
    return textWrittenBy([&](short size, char* text) {
        m_owner.GetControlValueString(short(control), samplerPositionOf(control, position), size, text);
    });
}

std::string MDSamplerViewCallbacks::GetControlUnit(Long control)
{
    return textWrittenBy([&](short size, char* text) { m_owner.GetControlUnit(short(control), size, text); });
}

std::string MDSamplerViewCallbacks::GetControlName(Long control)
{
    return textWrittenBy([&](short size, char* text) { m_owner.GetControlName(short(control), size, text); });
}

std::string MDSamplerViewCallbacks::GetControlNameConstPtr(Long control, bool isShort)
{
    return m_owner.GetControlNameConstPtr(control, isShort);
}

std::optional<Long> MDSamplerViewCallbacks::MapStringToFaderPosition(Long control, const std::string& text)
{
    // Limit and texts both use the editor's scale, so the search does too.
    return positionOfText(
        text, GetControlValueLimit(control), [&](Long position) { return GetControlValueString(control, position); });
}

Long MDSamplerViewCallbacks::GetControlFlags(Long control) { return m_owner.GetControlFlagsSub(short(control)); }

void MDSamplerViewCallbacks::ManagerRequestA(Long a, Long b, Long c)
{
    // Without a manager the request is dropped.
    if (auto* manager = CMDPelionInterface::GetMDSamplerInstManager())
        manager->ManagerRequestA(a, b, c, &m_owner);
}

void MDSamplerViewCallbacks::ManagerRequestB(Long a, Long b, Long c)
{
    if (auto* manager = CMDPelionInterface::GetMDSamplerInstManager())
        manager->ManagerRequestB(a, b, c, &m_owner);
}

Long MDSamplerViewCallbacks::GetActiveVoiceCount()
{
    constexpr Long kMostVoices = 64;
    // The editor gets at most 64, even if more voices play.
    return std::min(m_owner.PlugInfo(MDSampler::kInfoNumVoices), kMostVoices);
}

bool MDSamplerViewCallbacks::QueryEditorOption() { return m_owner.QueryEditorOption(); }

void MDSamplerViewCallbacks::SendAutomation(Long control, Long hint)
{
    m_owner.automationListener().report(control, hint);
}
