// The inspector of a screen control that hardware moves. In layout mode it shows the message that the control is
// assigned to, chosen from menus or learned from the hardware, where the control's value is sent back to, and which
// keyboard receives the message as long as nothing else is mapped.
//
// The assignment belongs to the layout's hardware setup, which announces each change of it.
#pragma once

#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsPMappingController.h"

class WsLayoutProxy;

class WsPAssignmentController : public WsPMappingController {
    Q_GADGET
    Q_PROPERTY(bool isDisplayOnly READ isDisplayOnly)
    Q_PROPERTY(bool hasMessageMenus READ hasMessageMenus)
    Q_PROPERTY(QString hardwareNote READ hardwareNote)
    Q_PROPERTY(bool hasNoteField READ hasNoteField)
    Q_PROPERTY(QStringList deviceList READ deviceList)
    Q_PROPERTY(int deviceIndex READ deviceIndex WRITE setDeviceIndex)
    Q_PROPERTY(QStringList channelList READ channelList)
    Q_PROPERTY(int channelIndex READ channelIndex WRITE setChannelIndex)
    Q_PROPERTY(int hardwareAssignType READ hardwareAssignType WRITE setHardwareAssignType)
    Q_PROPERTY(QStringList hardwareTypeList READ hardwareTypeList)
    Q_PROPERTY(int hardwareTypeRow READ hardwareTypeRow WRITE setHardwareTypeRow)
    Q_PROPERTY(QStringList midiNumberList READ midiNumberList)
    Q_PROPERTY(int hardwareAssignNumber READ hardwareAssignNumber WRITE setHardwareAssignNumber)
    Q_PROPERTY(int midiValue READ midiValue WRITE setMidiValue)
    Q_PROPERTY(bool selectsPatches READ selectsPatches)
    Q_PROPERTY(QString selectsPatchesNote READ selectsPatchesNote)
    Q_PROPERTY(QString sharedHardwareNote READ sharedHardwareNote)
    Q_PROPERTY(QStringList passThroughOptions READ passThroughOptions)
    Q_PROPERTY(int passThroughObject READ passThroughObject WRITE setPassThroughObject)
    Q_PROPERTY(QStringList outputDeviceList READ outputDeviceList)
    Q_PROPERTY(int outputDeviceIndex READ outputDeviceIndex WRITE setOutputDeviceIndex)
    Q_PROPERTY(QStringList outputChannelList READ outputChannelList)
    Q_PROPERTY(int outputChannelIndex READ outputChannelIndex WRITE setOutputChannelIndex)
    Q_PROPERTY(bool isOutputAvailable READ isOutputAvailable)
    Q_PROPERTY(bool isOutputEnabled READ isOutputEnabled)
    Q_DECLARE_TR_FUNCTIONS(WsPAssignmentController)
public:
    using WsPMappingController::WsPMappingController;
    const QMetaObject& keys() const override { return staticMetaObject; }

    // ---- The message that moves the control ------------------------------------------------------------------------
    //
    // Values of menus are the indexes of their items. The first choice assigns a controller to a control that had none.

    // True for a control that only shows values, and so cannot be assigned.
    virtual bool isDisplayOnly() const { return false; }
    // True for a control that is played by a single note. It has a note field in place of the menus for its message.
    virtual bool hasNoteField() const { return false; }
    bool hasMessageMenus() const { return !isDisplayOnly() && !hasNoteField(); }

    bool isHardwareAssigned() const { return hasController(); }
    // In edit mode, tells where to use the control and how to connect it with hardware. In layout mode, empty unless
    // the hardware is not there.
    QString hardwareNote() const;
    // Notes have another menu of numbers than all other messages.
    bool isAssignedToNote() const;
    QStringList deviceList() const;
    int deviceIndex() const;
    void setDeviceIndex(int index);
    virtual void setMidiPort(WsMIDIPortReference port);
    // From unassignedChannel, or 0 for all channels, to 16.
    static constexpr int unassignedChannel = -1;
    virtual int firstChannel() const { return unassignedChannel; }
    QStringList channelList() const;
    int channelIndex() const;
    void setChannelIndex(int index) { setMidiChannel(firstChannel() + index); }
    virtual void setMidiChannel(int channel);

    // The type of the controller's values, as an index that counts WsController's types from ButtonSingle, or -1.
    int hardwareAssignType() const;
    void setHardwareAssignType(int position);
    // The same for a menu whose first item is "Unassigned".
    static QStringList hardwareTypeList();
    int hardwareTypeRow() const { return hardwareAssignType() + 1; }
    void setHardwareTypeRow(int row) { setHardwareAssignType(row - 1); }
    QStringList midiNumberList() const;
    int hardwareAssignNumber() const;
    void setHardwareAssignNumber(int position);
    // The note that the control is assigned to, or the number of its message.
    int midiValue() const;
    virtual void setMidiValue(int note);
    // True if the control is assigned to program changes, and the concert takes them to select patches. Then they never
    // reach the control.
    bool selectsPatches() const;
    static QString selectsPatchesNote();
    // Names the other controls that the same hardware moves. Empty if there are none.
    QString sharedHardwareNote() const;

    // 1: the message reaches no keyboard. 2: the program chooses. From 3 on: the keyboard with this number minus 3.
    QStringList passThroughOptions() const;
    int passThroughObject() const;
    void setPassThroughObject(int option);

    // ---- Feedback to the hardware ----------------------------------------------------------------------------------

    QStringList outputDeviceList() const;
    int outputDeviceIndex() const;
    void setOutputDeviceIndex(int index);
    WsMIDIPortReference outputMidiPort() const;
    void setOutputMidiPort(WsMIDIPortReference port);
    QStringList outputChannelList() const;
    int outputChannelIndex() const { return outputMidiChannel() - 1; }
    void setOutputChannelIndex(int index) { setOutputMidiChannel(index + 1); }
    int outputMidiChannel() const;
    void setOutputMidiChannel(int channel);
    bool isOutputEnabled() const;
    void setOutputEnabled(bool isEnabled);
    // True if the device that moves the control also has an output.
    bool isOutputAvailable() const;
    // Selects the output that the script of the device names, if any.
    void assignBestOutputDevice();

    // Adds the rows of the layout inspector for these settings.
    static void addAssignmentRows(Form& form);
    // To be called by the inspector of several controls. While this inspector is shown, it observes changes by itself.
    void controllerAssignmentChanged(const WsHardwareSetup::Change& change);

protected:
    void awakeLayoutInspector() override;

private:
    std::shared_ptr<WsLayoutProxy> layout() const;
    WsController controllerToEdit() const;
    std::optional<WsController> outputController() const;
    template <typename Edit>
    void editController(const Edit& edit);
    template <typename Edit>
    void editOutputController(const Edit& edit);

    void updatePassThrough(const WsController& assigned);
    void followWithOutput(const WsHardwareSetup::Change& change);
};
