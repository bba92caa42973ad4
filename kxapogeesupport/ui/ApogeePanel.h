// What the setup panels of all models are: a window of forms that edit the connected interface, and are dead while none
// is connected. Whoever makes a panel deletes it, at the latest when it has closed. Main thread.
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
    // A form of its own for each group, so that fields of the same name can be told apart.
    Form* addForm(QLayout& layout, const QString& title);
    // Has all forms edit the object, whose key "hasUnits" says whether they can.
    void edit(std::shared_ptr<Observable> settings);
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    void updateEnabled();

    std::shared_ptr<Observable> m_settings;
    Observation m_observation;
};
