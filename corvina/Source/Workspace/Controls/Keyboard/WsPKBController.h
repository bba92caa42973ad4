// The inspector of a keyboard on the stage. It keeps the keys among the MIDI notes and the lowest one white, and can
// learn the lowest one from a note that is played.
#pragma once

#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannelController.h"

class WsPKBPlugin;

class WsPKBController : public WsPMIDIChannelController {
    Q_GADGET
    Q_PROPERTY(int startKey READ startKey WRITE enterStartKey)
    Q_PROPERTY(int keyboardSize READ keyboardSize WRITE enterKeyboardSize)
    Q_PROPERTY(bool enableLayerDisplay READ enableLayerDisplay WRITE setEnableLayerDisplay)
    Q_PROPERTY(int layerDisplayHeight READ layerDisplayHeight WRITE setLayerDisplayHeight)
    Q_PROPERTY(bool learnLowestKey READ learnLowestKey WRITE setLearnLowestKey)
    Q_DECLARE_TR_FUNCTIONS(WsPKBController)
public:
    using WsPMIDIChannelController::WsPMIDIChannelController;
    const QMetaObject& keys() const override { return staticMetaObject; }

    // The setters correct invalid input, and adjust the other value if necessary. A black key becomes the next white
    // key in the direction of the change.
    int startKey() const;
    void enterStartKey(int key);
    int keyboardSize() const;
    void enterKeyboardSize(int size);

    bool enableLayerDisplay() const;
    void setEnableLayerDisplay(bool enable);
    int layerDisplayHeight() const;
    void setLayerDisplayHeight(int height);

    bool learnLowestKey() const { return learningButton() == LearnButton::LowestKey; }
    void setLearnLowestKey(bool learns);
    void notificationCallback(WsMIDIPortReference port, const CEv& event) override;

protected:
    std::unique_ptr<QWidget> newLayoutView() override;
    std::function<void()> undoOfLearning() override;

private:
    WsPKBPlugin& keyboard() const;
    // Return the value to set, and correct the other one.
    int validateStartKey(int key);
    int validateKeyboardSize(int size);

    int m_wantedSize = 0;  // while it learns: a high lowest key leaves fewer keys
};
