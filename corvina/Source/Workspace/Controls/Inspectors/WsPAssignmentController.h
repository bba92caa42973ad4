// The inspector of a screen control that hardware moves. In layout mode it shows the message that the control is
// assigned to, chosen from menus or learned from the hardware, where the control's value is sent back to, and which
// keyboard hears the message as long as nothing else is mapped.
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
    // Menus go by the positions of their items. A control that had no controller gets one with the first choice.

    // Nothing can move a control that only shows something.
    virtual bool isDisplayOnly() const { return false; }
    // A control that is played by a single note has a field for that in place of the menus for its message.
    virtual bool hasNoteField() const { return false; }
    bool hasMessageMenus() const { return !isDisplayOnly() && !hasNoteField(); }

    bool isHardwareAssigned() const { return hasController(); }
    QStringList deviceList() const;
    int deviceIndex() const;
    void setDeviceIndex(int index);
    virtual void setMidiPort(WsMIDIPortReference port);
    // From unassignedChannel, or 0 for all, to 16.
    static constexpr int unassignedChannel = -1;
    QStringList channelList() const;
    int channelIndex() const;
    void setChannelIndex(int index) { setMidiChannel(firstChannel() + index); }
    virtual void setMidiChannel(int channel);

    // How the values are to be read: the position among WsController's types from ButtonSingle on, or -1.
    int hardwareAssignType() const;
    void setHardwareAssignType(int position);
    // The same for a menu that begins with "Unassigned".
    static QStringList hardwareTypeList();
    int hardwareTypeRow() const { return hardwareAssignType() + 1; }
    void setHardwareTypeRow(int row) { setHardwareAssignType(row - 1); }
    QStringList midiNumberList() const;
    int hardwareAssignNumber() const;
    void setHardwareAssignNumber(int position);
    // The note that the control is assigned to, or the number of its message.
    int midiValue() const;
    virtual void setMidiValue(int note);

    // 1 the message reaches no keyboard, 2 as the program chooses, from 3 on the keyboard of that number less 3.
    QStringList passThroughOptions() const;
    int passThroughObject() const;
    void setPassThroughObject(int option);

    // ---- The way back to the hardware ------------------------------------------------------------------------------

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
    // The device that moves the control has an output, too.
    bool isOutputAvailable() const;
    // The one that the script of the device names, if any.
    void assignBestOutputDevice();

    // The rows of the layout's inspector for all this.
    static void addAssignmentRows(Form& form);
    // For the inspector of several controls; this one follows by itself while it is shown.
    void controllerAssignmentChanged(const WsHardwareSetup::Change& change);

protected:
    void awakeLayoutInspector() override;
    // The lowest channel of the menu.
    virtual int firstChannel() const { return unassignedChannel; }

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
