// Assigns the controls of a hardware device to the screen controls of a layout. See WsDocument::autoDeviceAssignment().
#pragma once

#include <QVariantMap>

#include "corvina/Source/Mappings/WsController.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"

class WsDocument;

class DeviceAssignment {
public:
    // `device` is a description from WsMIDIPortControllerInfo().
    DeviceAssignment(WsDocument& document, const QVariantMap& device);

    // Assigns each control of the device to the first free screen control of its kind, in reading order. The remaining
    // screen controls lose their assignments. Returns false, and keeps all assignments, if the device has nothing but a
    // keyboard to assign.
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
