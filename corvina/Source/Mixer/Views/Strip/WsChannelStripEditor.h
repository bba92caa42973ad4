// Changes a channel on behalf of its strip in the mixer. Each change can be undone, and updates the screen controls and
// hardware that are mapped to the same value; a screen control in learn mode is assigned to it. The user gets a message
// about failures. Main thread only.
//
// All strips share one editor, which is switched to another channel whenever a strip uses it. Menus keep the channel
// for which they were opened.
//
//     editor.startTrackingVolume();   // as the mouse goes down
//     editor.setVolume(volume);       // as it moves
//     editor.stopTracking();
#pragma once

#include <QCoreApplication>
#include <QHash>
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
    // The mixer must outlive its editor.
    WsChannelStripEditor(WsDocument* document, WsMixerViewController& mixerController);
    virtual ~WsChannelStripEditor();

    // The channel that all functions below apply to. Null before the first call of startEditingWithChannel().
    const std::shared_ptr<WsAbstractChannel>& currentChannel() const { return m_currentChannel; }
    void startEditingWithChannel(const std::shared_ptr<WsAbstractChannel>& channel);

    // ---- Settings and plug-ins -------------------------------------------------------------------------------------
    //
    // Functions that return false have changed nothing.

    // The menu of settings. The point is in the view's coordinates.
    void showChannelStripMenuForViewAtPoint(QWidget* view, const QPoint& point);
    bool canLoadCSTFromPath(const QString& path) const;
    bool loadCSTFromPath(const QString& path);
    bool canLoadAudioFileAtPath(const QString& path) const;
    bool loadAudioFileAtPath(const QString& path);

    // The plug-ins that the slot can hold. Choosing one opens its window, and the library shows its settings if the
    // strip is selected.
    std::unique_ptr<QMenu> plugInMenuForSlot(int slot);
    bool setCurrentPlugInForSlot(const std::shared_ptr<DfPlugIn>& plugIn, int slot);
    // Adds an EQ if there is none; WsAbstractChannel::noSlot if there is no free slot.
    int slotForEQCreateIfMissing();
    bool togglePlugIn(int slot);
    bool openPlugIn(int slot);
    void setBypassedForPlugInInSlot(bool bypasses, int slot);
    bool movePlugInToDataSourceSlotReplacing(const std::shared_ptr<DfPlugIn>& plugIn,
        const WsChannelStripController& destination, int slot, bool replacing);
    bool copyPlugInToDataSourceSlotReplacing(const std::shared_ptr<DfPlugIn>& plugIn,
        const WsChannelStripController& destination, int slot, bool replacing);
    void setLibraryIndicator(LibraryIndicator indicator);

    // ---- Routing ----------------------------------------------------------------------------------------------------

    std::unique_ptr<WsRadioMenu> sendMenuForSlot(int slot);
    // Null if the channel's input cannot be chosen.
    std::unique_ptr<WsRadioMenu> inputMenu();
    std::unique_ptr<WsRadioMenu> outputMenu();
    std::unique_ptr<WsRadioMenu> MIDIOutputPortMenu();
    std::unique_ptr<WsRadioMenu> MIDIOutputChannelMenu();
    virtual void setNumChannels(int count);
    bool setSendMuted(bool muted, int slot);
    // Add an aux for the next unused output of the instrument; delete the aux of its highest used output.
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
    // `exclusively`: ends solo on all other channels of the current node.
    virtual void setSoloedExclusively(bool soloed, bool exclusively);
    void setName(const QString& name);

    // ---- Offered: Corvina does not call these ----

    bool closePlugIn(int slot);
    bool setSendMode(SendMode mode, int slot);

protected:
    WsMixerViewController& mixerController() const { return m_mixerController; }

    // For items of the menus; the tags are those of WsMixerViewController.
    virtual void changeInputIndex(int tag);
    // `node` is the one for which the menu with this tag was made.
    virtual void changeSource(int tag, const WsAbstractNode& node);
    virtual void changeOutputIndex(int tag);
    using Filter = bool (*)(WsChannelType);
    // Selects the channels that can have this input: one of the device, a bus, or none.
    static Filter whoCanHear(const WsChannelRoute& input);
    void setInputOfChannelsFromTag(const WsChannels& channels, int tag);
    void setSourceOfChannelsFromTag(const WsChannels& channels, int tag, const WsAbstractNode& node);
    void setOutputOfChannelsFromTag(const WsChannels& channels, int tag);
    void setNumChannelsOfChannels(const WsChannels& channels, int count);

private:
    void tellError(const QString& message, const QString& error = {}) const;
    void startTrackingParameter(qint32 parameter);
    void parameterTouched(qint32 parameter);
    void changeSend(int slot, int tag);
    void changeAllInputIndexes(int tag);
    void changeAllOutputIndexes(int tag);
    // Adds a submenu with the same choices, which changes all channels that currently have `tag`.
    void addChangeAll(WsRadioMenu& menu, std::unique_ptr<WsRadioMenu> all, int tag, const QString& current);
    int inputTag() const;
    int outputTag() const;
    // Calls the action with the item's tag, on the channel for which the menu was made.
    std::function<void(QAction*)> boundAction(void (WsChannelStripEditor::*change)(int tag));

    const QPointer<WsDocument> m_document;
    WsMixerViewController& m_mixerController;
    std::shared_ptr<WsAbstractChannel> m_currentChannel;
    // By the channel's UUID: the last mono input of strips that are stereo now.
    QHash<QString, qint32> m_monoInputs;
    // The same object during a whole drag: this is how a learning screen control recognises the drag as one gesture.
    std::shared_ptr<WsBaseplateParameterMapping> m_trackingMapping;
};
