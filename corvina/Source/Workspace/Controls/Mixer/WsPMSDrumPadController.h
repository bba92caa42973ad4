// The inspector of a drum pad. The pad is assigned to one note, which is chosen or learned from a hit, and its mappings
// can play notes, louder or softer than the pad is hit.
#pragma once

#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerController.h"

class WsPMSDrumPadController : public WsPMixerController {
    Q_GADGET
public:
    using WsPMixerController::WsPMixerController;
    const QMetaObject& keys() const override { return staticMetaObject; }

    // ---- The pad's note --------------------------------------------------------------------------------------------

    bool hasNoteField() const override { return true; }
    void setMidiPort(WsMIDIPortReference port) override
    {
        setDrumPadPortChannelAndValue(port, padChannel(), midiValue());
    }
    void setMidiChannel(int channel) override { setDrumPadPortChannelAndValue(midiPort(), channel, midiValue()); }
    void setMidiValue(int note) override { setDrumPadPortChannelAndValue(midiPort(), padChannel(), note); }
    void setDrumPadPortChannelAndValue(WsMIDIPortReference port, int channel, int note);

    // In layout mode the pad learns its note, in edit mode a mapping learns.
    WsLearnSupport canEnableLearnMode() const override;
    void handleLearnedEventNotification(const WsController& learned) override;

    // ---- Mappings --------------------------------------------------------------------------------------------------

    bool isMappedToNote() const override;
    bool hasVelocityOffset() const override { return isMappedToNote(); }
    // For a note, both ends of the range are the note number.
    int rangeLow() const override;
    int rangeHigh() const override;

protected:
    int firstChannel() const override { return 0; }

private:
    // 0 (all channels) for a pad without a note.
    int padChannel() const { return std::max(midiChannel(), 0); }
};
