// Reads "setup.layout", in its present form and the older ones, into new objects that nothing refers to yet, so that a
// refused or damaged layout changes nothing. Main thread.
#pragma once

#include <QByteArray>
#include <QString>
#include <memory>
#include <optional>

class WsHardwareSetup;
class WsLayoutProxyEngine;
class WsStandardWorkspace;
class WsViewState;
class WsWorkspaceManager;

struct WsLayout {
    std::shared_ptr<WsHardwareSetup> hardwareSetup;
    std::shared_ptr<WsLayoutProxyEngine> proxyEngineNode;
    std::shared_ptr<WsViewState> viewState;
    std::shared_ptr<WsStandardWorkspace> workspace;
};

// The layout is created for that manager. Returns nullopt with `error` set if it cannot be read. Returns nullopt
// without an error after an alert: the layout is too new, or the user has declined a layout of a newer version.
// Controls of unknown classes, or outside the stage, are left out and logged.
std::optional<WsLayout> readLayoutArchive(const QByteArray& data, WsWorkspaceManager& manager, QString* error);
QByteArray writeLayoutArchive(const WsLayout& layout);

// If a layout has the proportions of the default size but another size, scales it to the default size.
void convertToStandardResolution(const WsLayout& layout);
