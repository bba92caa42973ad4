// Base class of the setup panels: a window with forms for the connected interface, which are disabled while none is
// connected. The code that creates a panel must delete it, at the latest after it has closed. Main thread only.
#pragma once

#include "platform/model/observing/Observable.h"
#include "platform/ui/WindowController.h"

class Form;

class ApogeePanel : public WindowController {
    Q_OBJECT
public:
    explicit ApogeePanel(const QString& title);

signals:
    void closed();

protected:
    // Adds a form for one group. Separate forms are needed because groups can have fields with the same name.
    Form* addForm(QLayout& layout, const QString& title);
    // Lets all forms edit this object. Its key "hasUnits" determines whether they are enabled.
    void edit(std::shared_ptr<Observable> settings);
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    void updateEnabled();

    std::shared_ptr<Observable> m_settings;
    Observation m_observation;
};
