// The root of a concert's nodes. Its name is that of the document. Main thread only.
#pragma once

#include "corvina/Source/Patchlist/Models/WsAbstractFolder.h"
#include "platform/midi/WsMIDIPortReference.h"

class WsConcert : public WsAbstractFolder {
    Q_GADGET
    Q_PROPERTY(int panLaw READ panLaw WRITE setPanLaw)
    Q_PROPERTY(bool followMIDITempo READ followMIDITempo WRITE setFollowMIDITempo)
    Q_PROPERTY(WsMIDIPortReference programChangePort READ programChangePort WRITE setProgramChangePort)
    Q_PROPERTY(int programChangeChannel READ programChangeChannel WRITE setProgramChangeChannel)
    Q_PROPERTY(WsMIDIPortReference midiClockPort READ midiClockPort WRITE setMidiClockPort)
    Q_DECLARE_TR_FUNCTIONS(WsConcert)

public:
    using WsAbstractFolder::WsAbstractFolder;
    void init() override;
    const QMetaObject& keys() const override { return staticMetaObject; }

    // The engine's pan law, by its number.
    int panLaw() const { return m_panLaw; }
    void setPanLaw(int panLaw);
    // True if the tempo comes from the MIDI clock of that port.
    bool followMIDITempo() const;
    void setFollowMIDITempo(bool follow);
    WsMIDIPortReference midiClockPort() const;
    void setMidiClockPort(WsMIDIPortReference port);
    // The port from which program changes select patches. Channel 0 stands for any channel.
    WsMIDIPortReference programChangePort() const;
    void setProgramChangePort(WsMIDIPortReference port);
    int programChangeChannel() const;
    void setProgramChangeChannel(int channel);

    // Gives the enabled patches the program changes 0 to 127 in order, and removes those of all other patches. Returns
    // the last number that was counted, or -1 if there is no enabled patch.
    int reorderPatchChangeNumbers();
    // Numbers the patches as the patch list shows them, from 1. Disabled ones but the first keep their numbers.
    void resetCurrentPatchNumbers();
    // The number of patches that this program change selects.
    int programChangeCount(int number);

    bool hasUnusedChannels() const;
    void deleteUnusedChannels();

    bool isConcert() const override { return true; }
    QString localizedTypeName() const override { return tr("Concert"); }
    void setName(const QString& /*name*/) override {}
    void setMixerModel(const std::shared_ptr<WsMixerModel>& mixerModel) override;
    // Outputs and the master can be restored, but not added by the user.
    bool canAddChannelsOfTypeInteractively(WsChannelType type, bool interactively) const override;

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

protected:
    void didEnterDocument() override;
    void willLeaveDocument() override;

private:
    void documentNameChanged();

    int m_panLaw = 0;
    Observation m_documentNameObservation;
};
