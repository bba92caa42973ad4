// The inspector of a screen control that listens to a keyboard: its name, and its port and channel, which are chosen
// from menus or learned from the next note that is played.
#pragma once

#include "corvina/Source/UI/Views/EscapeKey.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsLearnableObject.h"

class WsPMIDIChannel;

class WsPMIDIChannelController : public WsPluginController, public WsLearnableObject {
    Q_GADGET
    Q_PROPERTY(QString name READ name WRITE setName)
    Q_PROPERTY(int keyboardSensitivity READ keyboardSensitivity WRITE setKeyboardSensitivity)
    Q_PROPERTY(int indexNumber READ indexNumber)
    Q_PROPERTY(QStringList deviceList READ deviceList)
    Q_PROPERTY(int deviceIndex READ deviceIndex WRITE setDeviceIndex)
    Q_PROPERTY(QStringList channelList READ channelList)
    Q_PROPERTY(int channelIndex READ channelIndex WRITE setMidiChannel)
    Q_PROPERTY(bool isMIDIChannelUsed READ isMIDIChannelUsed)
    Q_PROPERTY(QString hardwareInputText READ hardwareInputText)
    Q_PROPERTY(QString mouseText READ mouseText)
    Q_PROPERTY(QString keyRangeText READ keyRangeText)
    Q_PROPERTY(bool learnKeyboard READ learnKeyboard WRITE setLearnKeyboard)
    Q_DECLARE_TR_FUNCTIONS(WsPMIDIChannelController)
public:
    // What the next note that is played will set.
    enum class LearnButton { None, Keyboard, LowestKey };

    using WsPluginController::WsPluginController;
    const QMetaObject& keys() const override { return staticMetaObject; }

    QString name() const;
    void setName(const QString& name);
    int keyboardSensitivity() const;
    void setKeyboardSensitivity(int sensitivity);
    int indexNumber() const;

    // The titles of the port menu, in the format of Form::popUp(), and the title of the current port.
    QStringList deviceList() const;
    int deviceIndex() const;
    void setDeviceIndex(int index);
    // All channels, then 1 to 16.
    QStringList channelList() const;
    int channelIndex() const { return std::max(midiChannel(), 0); }
    // With the port "All", only a channel that it has kept can be changed.
    bool isMIDIChannelUsed() const { return midiPort() != WsMIDIPortReference::all() || channelIndex() > 0; }

    // Shown outside layout mode: what the control listens to.
    QString hardwareInputText() const;
    static QString mouseText();
    static QString keyRangeText();

    // Choosing a single port also selects all its channels. Choosing "All" keeps the channel.
    void setMidiPort(WsMIDIPortReference port);
    void setMidiChannel(int channel) { setControllerWithPortAndChannel(midiPort(), channel); }
    void setControllerWithPortAndChannel(WsMIDIPortReference port, int channel);

    // ---- Learning, in the layout inspector -------------------------------------------------------------------------

    WsLearnSupport canEnableLearnMode() const override;
    bool isLearning() const override { return m_learningButton != LearnButton::None; }
    LearnButton learningButton() const { return m_learningButton; }
    // Only one button can learn at a time. The keyboard's button follows the window's learn mode.
    void setLearnModeForLearnButton(bool learns, LearnButton button);
    bool learnKeyboard() const { return m_learningButton == LearnButton::Keyboard; }
    void setLearnKeyboard(bool learns) { setLearnModeForLearnButton(learns, LearnButton::Keyboard); }
    void toggleLearnMode() { setLearnKeyboard(!isLearning()); }
    // Called when a MIDI message arrives while a button learns.
    virtual void notificationCallback(WsMIDIPortReference port, const CEv& event);

protected:
    // The rows that all these controls share in layout mode.
    std::unique_ptr<Form> newAssignmentForm();
    Views newEditViews() override;

    void awakeLayoutInspector() override;
    void destroyLayoutInspector() override;
    // Returns a function that restores the present values. Called before the inspector's own button learns others.
    virtual std::function<void()> undoOfLearning()
    {
        return [] {};
    }

private:
    WsPMIDIChannel& control() const;

    LearnButton m_learningButton = LearnButton::None;
    Observation m_activityObservation;
    std::unique_ptr<EscapeKey> m_escapeKey;  // while the inspector's own button learns
};
