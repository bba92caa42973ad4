// Reads "setup.layout", in its present form and the older ones, into objects that nobody else knows yet: a layout that
// is refused or damaged changes nothing. Main thread.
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

// The layout is made for that manager. None with the error when it cannot be read; none without one when it is too new,
// or the user does not want one of a newer version, which an alert has said. A control of an unknown class, or one that
// lies outside the stage, is left out with a line in the log.
std::optional<WsLayout> readLayoutArchive(const QByteArray& data, WsWorkspaceManager& manager, QString* error);
QByteArray writeLayoutArchive(const WsLayout& layout);

// Scales a layout that has the proportions of the default size, and another size, to the default size.
void convertToStandardResolution(const WsLayout& layout);
