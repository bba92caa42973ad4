// Gives the controls of a device to the screen controls of a layout. See WsDocument::autoDeviceAssignment().
#pragma once

#include <QVariantMap>

#include "corvina/Source/Mappings/WsController.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"

class WsDocument;

class DeviceAssignment {
public:
    // A description as WsMIDIPortControllerInfo() gives it.
    DeviceAssignment(WsDocument& document, const QVariantMap& device);

    // Each control of the device goes to the first screen control of its kind that is free, in reading order. The
    // screen controls that are left over lose what they were assigned to. False when there was nothing but a keyboard
    // to assign; then nothing is taken away.
    bool assign();

private:
    bool assignItem(const QVariantMap& item);
    bool isMeantFor(const QString& label, const WsTypeAndPosition& control) const;
    void assignKeyboard(const Key& identity, const WsController& controller, const QString& name);
    void assignControl(const Key& identity, const WsController& input, const std::optional<WsController>& output);
    void releaseLeftover(const WsTypeAndPosition& control);
    void followPads(const Key& identity, WsController controller);
    bool stillDrives(const Key& identity, const WsController& controller) const;

    WsDocument& m_document;
    WsWorkspaceManager& m_workspace;
    WsHardwareSetup& m_setup;
    const QVariantMap m_device;
    QList<WsTypeAndPosition> m_free;  // in reading order
    QList<WsController> m_assigned;
    std::vector<bool> m_padNotes = std::vector<bool>(128);
};
