// Changes a channel for its strip in the mixer. Each change can be undone, and the screen controls and the hardware that
// are mapped to the same value follow; one that is learning takes the touched control. What cannot be done is told to the
// user. Main thread only.
//
// All strips share one editor, which is given another channel whenever a strip asks for it. Menus keep the channel for
// which they were opened.
//
//     editor.startTrackingVolume();   // as the mouse goes down
//     editor.setVolume(volume);       // as it moves
//     editor.stopTracking();
#pragma once

#include <QCoreApplication>
#include <QPointer>
#include <memory>

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripDataSource.h"

class QMenu;
class WsBaseplateParameterMapping;
class WsChannelStripController;
class WsDocument;
class WsMixerViewController;
class WsRadioMenu;

class WsChannelStripEditor {
    Q_DECLARE_TR_FUNCTIONS(WsChannelStripEditor)

public:
    // The mixer outlives its editor.
    WsChannelStripEditor(WsDocument* document, WsMixerViewController& mixerController);
    virtual ~WsChannelStripEditor();

    // The channel that everything below is about. Null before the first.
    const std::shared_ptr<WsAbstractChannel>& currentChannel() const { return m_currentChannel; }
    void startEditingWithChannel(const std::shared_ptr<WsAbstractChannel>& channel);

    // ---- Settings and plug-ins -------------------------------------------------------------------------------------
    //
    // What returns a truth value changes nothing when that is false.

    // The menu of settings. The point is the view's.
    void showChannelStripMenuForViewAtPoint(QWidget* view, const QPoint& point);
    bool canLoadCSTFromPath(const QString& path) const;
    bool loadCSTFromPath(const QString& path);
    bool canLoadAudioFileAtPath(const QString& path) const;
    bool loadAudioFileAtPath(const QString& path);

    // What the slot can hold. The chosen plug-in opens its window, and the library shows its settings if the strip is
    // selected.
    std::unique_ptr<QMenu> plugInMenuForSlot(int slot);
    bool setCurrentPlugInForSlot(const std::shared_ptr<DfPlugIn>& plugIn, int slot);
    // Makes one where there is none; WsAbstractChannel::noSlot when there is no room.
    int slotForEQCreateIfMissing();
    bool togglePlugIn(int slot);
    bool openPlugIn(int slot);
    bool closePlugIn(int slot);
    void setBypassedForPlugInInSlot(bool bypasses, int slot);
    bool movePlugInToDataSourceSlotReplacing(const std::shared_ptr<DfPlugIn>& plugIn,
        const WsChannelStripController& destination, int slot, bool replacing);
    bool copyPlugInToDataSourceSlotReplacing(const std::shared_ptr<DfPlugIn>& plugIn,
        const WsChannelStripController& destination, int slot, bool replacing);
    void setLibraryIndicator(LibraryIndicator indicator);

    // ---- Where its sound comes from and goes to ---------------------------------------------------------------------

    std::unique_ptr<WsRadioMenu> sendMenuForSlot(int slot);
    // Null for a channel without an input that can be chosen.
    std::unique_ptr<WsRadioMenu> inputMenu();
    std::unique_ptr<WsRadioMenu> outputMenu();
    std::unique_ptr<WsRadioMenu> MIDIOutputPortMenu();
    std::unique_ptr<WsRadioMenu> MIDIOutputChannelMenu();
    virtual void setNumChannels(int count);
    bool setSendMode(SendMode mode, int slot);
    bool setSendMuted(bool muted, int slot);
    // Add an aux for the next free output of the instrument, and delete that of the highest one in use.
    void createMultiOutputAux();
    void deleteMultiOutputAux();

    // ---- Values ----------------------------------------------------------------------------------------------------

    virtual void startTrackingVolume();
    virtual void setVolume(qint32 volume);
    virtual void startTrackingPan();
    virtual void setPan(int pan);
    virtual void startTrackingExpressionValue();
    virtual void setExpression(int expression);
    virtual void startTrackingSendVolumeForSlot(int slot);
    virtual bool setSendVolumeForSlot(float volume, int slot);
    virtual void stopTracking();

    virtual void setMuted(bool muted);
    // `exclusively`: no other channel of the current node is soloed any more.
    virtual void setSoloedExclusively(bool soloed, bool exclusively);
    void setName(const QString& name);

protected:
    WsMixerViewController& mixerController() const { return m_mixerController; }

    // The choices of the menus; tags are those of WsMixerViewController.
    virtual void changeInputIndex(int tag);
    virtual void changeSource(int tag);
    virtual void changeOutputIndex(int tag);
    using Filter = bool (*)(WsChannelType);
    // The channels that can have this input: one of the device, a bus, or none.
    static Filter whoCanHear(const WsChannelRoute& input);
    void setInputOfChannelsFromTag(const WsChannels& channels, int tag);
    void setSourceOfChannelsFromTag(const WsChannels& channels, int tag);
    void setOutputOfChannelsFromTag(const WsChannels& channels, int tag);

private:
    void tellError(const QString& message, const QString& error = {}) const;
    void startTrackingParameter(qint32 parameter);
    void parameterTouched(qint32 parameter);
    void changeSend(int slot, int tag);
    void changeAllInputIndexes(int tag);
    void changeAllOutputIndexes(int tag);
    // The same choices once more, for all channels that have the one with the tag.
    void addChangeAll(WsRadioMenu& menu, std::unique_ptr<WsRadioMenu> all, int tag);
    int inputTag() const;
    int outputTag() const;
    // Calls the action with the item's tag, for the channel that the menu is made for.
    std::function<void(QAction*)> boundAction(void (WsChannelStripEditor::*change)(int tag));

    const QPointer<WsDocument> m_document;
    WsMixerViewController& m_mixerController;
    std::shared_ptr<WsAbstractChannel> m_currentChannel;
    // One and the same at every step of a drag, by which a learning control knows that it is one.
    std::shared_ptr<WsBaseplateParameterMapping> m_trackingMapping;
};
