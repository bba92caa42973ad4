// The base of screen controls that stand for a whole keyboard: they listen to all that a port sends on a channel. The
// layout counts them; a channel strip's layers go by the keyboard's number.
#pragma once

#include "corvina/Source/Workspace/Controls/Base/WsPluginOpenGL.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIModel.h"

class WsPMIDIChannelModel;

class WsPMIDIChannel : public WsPluginOpenGL {
    Q_DECLARE_TR_FUNCTIONS(WsPMIDIChannel)
public:
    // The key under which the hardware setup has its sensitivity.
    static constexpr char sensitivitySetting[] = "keySensitivity";

    // A new one listens to all ports and channels.
    void initWithModelInStandardWorkspace(
        const std::shared_ptr<WsPluginModel>& model, WsStandardWorkspace& workspace) override;
    void didEnterWorkspace() override;
    void setIdentity(const std::shared_ptr<WsPluginIdentity>& identity) override;

    // The user's name, or else one made of port and channel.
    QString name() const;
    void setName(const QString& name);
    int keyboardSensitivity() const;
    void setKeyboardSensitivity(int sensitivity);
    // Its number among the keyboards of the layout; -1 when it is none. From any thread but those that play.
    int indexNumber() const;

    WsPMIDIModel& midiModel() const { return *m_midiModel; }
    QVariantMap objectType() const override;

protected:
    void initWithModel(const std::shared_ptr<WsPluginModel>& model) override;
    virtual std::unique_ptr<WsPMIDIModel> newMIDIModel() { return std::make_unique<WsPMIDIModel>(); }

private:
    WsPMIDIChannelModel& model() const;
    QString baseName() const;
    void announceIdentity();

    std::unique_ptr<WsPMIDIModel> m_midiModel;
    mutable Guarded<QString> m_placeholderName;  // the last name that was made
};
