/*
 * Provides what the setup panels share: a dialog window, titled forms, and the connection of all
 * forms to one settings object. A subclass first adds its forms and then calls edit(), which finds
 * them by searching the window. From then on the key "hasUnits" switches forms and buttons on and
 * off.
 */
#include "kxapogeesupport/ui/ApogeePanel.h"

#include <QComboBox>
#include <QEvent>
#include <QLayout>
#include <QPushButton>
#include <QShortcut>

#include "platform/ui/Form.h"

ApogeePanel::ApogeePanel(const QString& title) : WindowController(std::make_unique<QWidget>(nullptr, Qt::Dialog))
{
    // Closing a panel must not end the program, even if it is the last window.
    window()->setAttribute(Qt::WA_QuitOnClose, false);
    window()->setWindowTitle(title);
    // A plain QWidget does not close on Escape as a QDialog does, so both keys are set up here.
    for (const auto& keys : {QKeySequence(QKeySequence::Close), QKeySequence(Qt::Key_Escape)})
        connect(new QShortcut(keys, window()), &QShortcut::activated, window(), &QWidget::close);
}

Form* ApogeePanel::addForm(QLayout& layout, const QString& title)
{
    auto* form = new Form;
    form->setAccessibleName(title);
    if (!title.isEmpty())
        form->title(title);
    // The layout gives the form to the widget that it manages, which then deletes it.
    layout.addWidget(form);
    return form;
}

void ApogeePanel::edit(std::shared_ptr<Observable> settings)
{
    m_settings = std::move(settings);
    for (auto* box : window()->findChildren<QComboBox*>())
        box->setPlaceholderText("-");  // a unit can be set to what the panel does not offer
    for (auto* form : window()->findChildren<Form*>())
        form->setObject(m_settings);
    // Reports later changes; the call after it applies the present state.
    m_observation = m_settings->observe("hasUnits", [this](const auto&) { updateEnabled(); });
    updateEnabled();
}

void ApogeePanel::updateEnabled()
{
    const bool isEnabled = m_settings->valueForKey("hasUnits").toBool();
    for (auto* form : window()->findChildren<Form*>())
        form->setEnabled(isEnabled);
    for (auto* button : window()->findChildren<QPushButton*>())
        button->setEnabled(isEnabled);
}

bool ApogeePanel::eventFilter(QObject* receiver, QEvent* event)
{
    // Sent before the window has handled the event, and this object is used again below. A
    // receiver must therefore not delete the panel directly, but can use deleteLater().
    if (receiver == window() && event->type() == QEvent::Close)
        emit closed();
    return WindowController::eventFilter(receiver, event);
}
