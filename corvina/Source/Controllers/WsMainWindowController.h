// Runs the main window of a concert.
#pragma once

#include "platform/ui/WindowController.h"

class WsMainWindowController : public WindowController {
    Q_OBJECT
public:
    WsMainWindowController();

    bool shouldCloseDocument() const override { return true; }
};
