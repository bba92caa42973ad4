// A textured window that belongs to its parent and never becomes the main window.
#pragma once

#include "frameworks/KxCore/ui/JxTexturedWindow.h"

class WsTexturedNonActivatingWindow : public JxTexturedWindow {
    Q_OBJECT
public:
    WsTexturedNonActivatingWindow() { setCanBecomeMainWindow(false); }
};
