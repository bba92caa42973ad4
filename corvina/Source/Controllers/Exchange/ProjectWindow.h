// A small window that acts on the current concert as a project: a form, with buttons below. Closing it deletes it. Main
// thread only.
#pragma once

#include "platform/ui/WindowController.h"

class Form;
class QDialogButtonBox;
class WsDocument;

class ProjectWindow : public WindowController {
    Q_OBJECT
public:
    explicit ProjectWindow(WsDocument& document);

    WsDocument& concert() const { return m_concert; }
    void centreAndShow(const QWidget* mainWindow);

protected:
    Form& form() const { return *m_form; }
    QDialogButtonBox& buttons() const { return *m_buttons; }

private:
    WsDocument& m_concert;
    Form* m_form;
    QDialogButtonBox* m_buttons;
};
