// A document that shows and closes one window.
#pragma once

#include "platform/model/undo/Document.h"
#include "platform/ui/WindowController.h"

class DocumentWithWindow : public Document {
public:
    void addWindowController(std::unique_ptr<WindowController> controller)
    {
        // From here on the raw pointer is what keeps hold of the controller, until closeWindows()
        // passes it to closeAndDelete().
        m_controller = controller.release();
        m_controller->setDocument(this);
    }
    WindowController* windowController() const { return m_controller; }

protected:
    void closeWindows() override
    {
        // The member is null before closeAndDelete() runs, so a second call, even from within the
        // first, does nothing.
        if (m_controller)
            std::exchange(m_controller, nullptr)->closeAndDelete();
    }

private:
    WindowController* m_controller = nullptr;
};
