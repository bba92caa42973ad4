/*
 * Carries events and value changes to a strip that is looked up by its instance number, and
 * answers questions about the values it holds, lends or will return to. PnSendCorvinaEvent() sorts
 * each event: parameter changes, volume and pan go through setParam(), expression and the end of
 * all sound go to the strip directly, and other channel messages are played as MIDI bytes.
 * Functions that hand the engine to a strip first create an EnginePass and take the engine from
 * it. Without a document or strip, nothing is changed and the answer is empty or a default.
 */
#include <array>

#include "frameworks/KxDSP/Loops/Press.h"
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"
#include "pelionpro/core/Engine/EngineAccess.h"
#include "pelionpro/core/PlugIns/Lv2Node.h"
#include "pelionpro/core/Project/PnProject.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Tuning/SamplerTuning.h"
#include "platform/midi/MidiMessage.h"

using namespace pelion;

namespace {

void setOwnValue(PnProject& project, LiveStrip& strip, CDriver* engine, int32_t index, int32_t value,
    std::optional<int32_t> returnsTo)
{
    // The former value is read before set(), so that the end of this function can tell a real
    // change from a repeated value.
    int32_t before = 0;
    strip.get(index, before);
    if (!strip.set(index, value, engine, returnsTo))
        return;
    strip.markSet(index);
    // Solo is applied by the project, as it concerns more than this strip.
    if (index == kPnSolo)
        project.applySolo(engine);
    // The distance from kPnBypass is the slot: kPnBypass + 2 switches the plug-in in slot 2.
    if (index >= kPnBypass && index < kPnBypass + kPnNumSlots) {
        if (const LivePlugIn* plugIn = strip.plugIns[size_t(index - kPnBypass)]; plugIn && plugIn->plug)
            plugIn->plug->SwitchBypass(value != 0);
    }
    // The value is read back instead of compared with `value`, so only a difference in what the
    // strip holds marks it as changed.
    if (int32_t now = 0; strip.get(index, now) && now != before)
        strip.markChanged(index);
}

void setParam(PnProject& project, LiveStrip& strip, CDriver* engine, const PnStripChange& where, int32_t value,
    std::optional<int32_t> returnsTo)
{
    if (where.slot < 0)
        return setOwnValue(project, strip, engine, where.index, value, returnsTo);
    // The pointer is loaded once, so the tests and the uses below concern the same plug-in even if
    // the slot's entry changes meanwhile.
    LivePlugIn* plugIn = where.slot < kPnNumSlots ? strip.plugIns[size_t(where.slot)].load() : nullptr;
    // Index 0 is not a parameter: with 10 entries in isLive, 1 to 9 are accepted.
    if (!plugIn || where.index <= 0 || size_t(where.index) >= plugIn->isLive.size())
        return;
    plugIn->wasSet[size_t(where.index)] = true;
    // Setting a value without `returnsTo` stores kNone, which ends an earlier hold.
    plugIn->returnsTo[size_t(where.index)] = returnsTo.value_or(LivePlugIn::kNone);
    // The value of a parameter that is not live is only noted in `wanted`, and counts as a change
    // without being compared.
    if (!plugIn->isLive[size_t(where.index)]) {
        plugIn->wanted[size_t(where.index)] = value;
        strip.markPlugInChanged(*plugIn, where.index);
        return;
    }
    if (plugIn->setParam(where.index, value))
        strip.markPlugInChanged(*plugIn, where.index);
}

// Effect and sound controllers, general purpose ones, and those that MIDI has not defined.
bool shapesSound(int32_t controller)
{
    const auto isBetween = [=](int32_t first, int32_t last) { return first <= controller && controller <= last; };
    constexpr int32_t portamentoControl = 84, highResolutionVelocity = 88;
    // For example, 74 passes and 84 does not. The modulation wheel (1) and the pedals from 64 to
    // 69 lie outside all three ranges.
    return isBetween(12, 31) || isBetween(102, 119)
        || (isBetween(70, 95) && controller != portamentoControl && controller != highResolutionVelocity);
}

}  // namespace

void PnSendCorvinaEvent(
    PNDOCUMENT document, int32_t instance, const CEv& event, int32_t slot, std::optional<int32_t> returnsTo)
{
    // The pass is created before the document is tested, so that the advance call with a null
    // document prepares the thread too.
    const EnginePass pass;
    LiveStrip* strip = document ? document->live(instance) : nullptr;
    if (!strip || !strip->exists)
        return;
    if (event.status == midi::SetParameter) {
        const FrameOfValues frame(event.frame);
        setParam(*document, *strip, pass.engine(), {instance, slot, event.data1}, event.value, returnsTo);
        return;
    }
    if (!event.isChannelMessage())
        return;
    // The tuning sees the event before controllers are split off below, so it also gets those that
    // never reach strip->play().
    if (PnTypeOfInstance(instance) == kPnInstStrip && document->tuning.isActive())
        SamplerTuning::shared().keys.follow(PnIndexOfInstance(instance), event);

    if (event.isController(midi::Expression)) {
        strip->moveExpression(event.value7(), pass.engine());
        strip->markChanged(kPnExpression);
        return;
    }
    // The numbers of these controllers are also the indices of the values.
    if (event.isController(midi::Volume) || event.isController(midi::Pan)) {
        // Volume uses the event's full value, pan only its 7-bit form.
        const auto valueOf = [](const CEv& sent) { return sent.data1 == midi::Volume ? sent.value : sent.value7(); };
        if (returnsTo) {
            // The value to return to goes through the same conversion, by way of a copy of the
            // event. Otherwise, a held pan would return to a number on another scale.
            CEv release = event;
            release.value = *returnsTo;
            returnsTo = valueOf(release);
        }
        setParam(*document, *strip, pass.engine(), {instance, -1, event.data1}, valueOf(event), returnsTo);
        return;
    }
    if (event.isController(midi::AllSoundOff)) {
        strip->endAllNotes(pass.engine());
        return;
    }
    // The array starts with zeros, so bytes that a shorter message does not need stay 0.
    std::array<uint8_t, 3> message {};
    messageFromEvent(event, message);
    strip->play({ .status = message[0], .data1 = message[1], .data2 = message[2], .frame = Long(event.frame) },
        pass.engine());
}

std::optional<int32_t> PnHeldValueReturnsTo(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index)
{
    const EnginePass pass;
    const LiveStrip* strip = document ? document->live(instance) : nullptr;
    if (!strip || slot >= kPnNumSlots)
        return {};
    // A negative slot means the strip itself, and must be handled before `slot` is used as an
    // index.
    if (slot < 0)
        return strip->heldValueReturnsTo(index);
    const LivePlugIn* plugIn = strip->plugIns[size_t(slot)];
    const bool isKnown = plugIn && index > 0 && size_t(index) < plugIn->returnsTo.size();
    // An unknown plug-in or index is treated like a value that is not held: both give kNone, and
    // so nullopt.
    const int32_t value = isKnown ? plugIn->returnsTo[size_t(index)].load() : LivePlugIn::kNone;
    return value == LivePlugIn::kNone ? std::nullopt : std::optional(value);
}

void PnForgetEffectSounds(PNDOCUMENT document)
{
    if (!document)
        return;
    for (const auto& [instance, strip] : document->strips()) {
        for (const auto& slot : strip->plugInSlots) {
            MDPlug* plug = slot && slot->live() ? slot->live()->plug : nullptr;
            // Generators are left out, as are effects that do not ring on.
            if (plug && !plug->isGenerator && plug->ringsAfterPrime())
                plug->forgetSound();
        }
    }
}

void PnRestoreExpression(PNDOCUMENT document, int32_t instance)
{
    const EnginePass pass;
    LiveStrip* strip = document ? document->live(instance) : nullptr;
    if (strip && strip->exists && strip->restoreExpression(pass.engine()))
        strip->markChanged(kPnExpression);
}

void PnStripReturnLater(PNDOCUMENT document, int32_t instance, int32_t index, int32_t value)
{
    LiveStrip* strip = document ? document->live(instance) : nullptr;
    // get() only tests whether the strip has such a value; `now` itself is not used.
    if (int32_t now = 0; strip && strip->get(index, now))
        strip->returnLater(index, value);
}

std::vector<std::pair<int32_t, int32_t>> PnStripTakeReturns(PNDOCUMENT document, int32_t instance)
{
    LiveStrip* strip = document ? document->live(instance) : nullptr;
    return strip ? strip->takeReturns() : std::vector<std::pair<int32_t, int32_t>>();
}

void PnStripLend(PNDOCUMENT document, int32_t instance, int32_t index, std::optional<int32_t> own)
{
    if (LiveStrip* strip = document ? document->live(instance) : nullptr)
        strip->lend(index, own);
}

void PnStripEndLoan(PNDOCUMENT document, int32_t instance, int32_t index)
{
    if (LiveStrip* strip = document ? document->live(instance) : nullptr)
        strip->endLoan(index);
}

std::optional<int32_t> PnStripOwnValue(PNDOCUMENT document, int32_t instance, int32_t index)
{
    const LiveStrip* strip = document ? document->live(instance) : nullptr;
    return strip && strip->exists ? strip->ownValue(index) : std::nullopt;
}

std::vector<CEv> PnStripSoundControllers(PNDOCUMENT document, int32_t instance)
{
    const LiveStrip* strip = document ? document->live(instance) : nullptr;
    if (!strip || !strip->exists)
        return {};
    auto controllers = strip->controllers();
    // The strip's list is filtered in a copy, so its own record of controllers stays complete.
    std::erase_if(controllers, [](const CEv& event) { return !shapesSound(event.data1); });
    return controllers;
}

int32_t PnOwnExpression(PNDOCUMENT document, int32_t instance)
{
    const LiveStrip* strip = document ? document->live(instance) : nullptr;
    // A missing strip counts as fully open, so callers need no special case.
    return strip && strip->exists ? strip->ownExpression() : midi::highestValue;
}

void PnReopenExpression(PNDOCUMENT document, int32_t instance, int32_t value)
{
    const EnginePass pass;
    if (LiveStrip* strip = document ? document->live(instance) : nullptr; strip && strip->exists)
        strip->reopenExpression(value, pass.engine());
}

bool PnHasReopenedExpression(PNDOCUMENT document, int32_t instance)
{
    const LiveStrip* strip = document ? document->live(instance) : nullptr;
    return strip && strip->exists && strip->hasReopenedExpression();
}
