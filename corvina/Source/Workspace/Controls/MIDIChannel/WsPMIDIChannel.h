// Base class of screen controls that represent a whole keyboard: they receive everything that a port sends on a
// channel. The layout numbers them, and the layers of a channel strip refer to a keyboard by its number.
#pragma once

#include "corvina/Source/Workspace/Controls/Base/WsPluginOpenGL.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIModel.h"

class WsPMIDIChannelModel;

class WsPMIDIChannel : public WsPluginOpenGL {
    Q_DECLARE_TR_FUNCTIONS(WsPMIDIChannel)
public:
    // The key of the sensitivity in the hardware setup.
    static constexpr char sensitivitySetting[] = "keySensitivity";

    // A new control listens to all ports and channels.
    void initWithModelInStandardWorkspace(
        const std::shared_ptr<WsPluginModel>& model, WsStandardWorkspace& workspace) override;
    void didEnterWorkspace() override;
    void setIdentity(const std::shared_ptr<WsPluginIdentity>& identity) override;

    // The name given by the user, or else a name made of port and channel.
    QString name() const;
    void setName(const QString& name);
    int keyboardSensitivity() const;
    void setKeyboardSensitivity(int sensitivity);
    // Its number among the keyboards of the layout, or -1. Thread-safe, but not real-time safe.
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
    mutable Guarded<QString> m_placeholderName;  // the last generated name
};
