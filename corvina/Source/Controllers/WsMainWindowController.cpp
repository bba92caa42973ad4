#include "corvina/Source/Controllers/WsMainWindowController.h"

#include <QMainWindow>

WsMainWindowController::WsMainWindowController() : WindowController(std::make_unique<QMainWindow>())
{
    window()->resize(1280, 800);
}
