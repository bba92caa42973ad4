/*
 * Shows a task's progress in a dialog that the task itself opens, updates and closes. Cancel,
 * Escape and the close button merely set a flag, which the task has to poll through canceled().
 * The value and the flag are atomic so that other threads can read them; the widgets belong to the
 * main thread.
 */
#include "frameworks/KxCore/ui/DfProgressPanelController.h"

#include <QCoreApplication>
#include <QDialog>
#include <QLabel>
#include <QProgressBar>
#include <QPushButton>
#include <QVBoxLayout>

#include "platform/ui/ClearedScreen.h"
#include "platform/ui/stayAbove.h"

// Not a QProgressDialog, as that processes events whenever its value changes, and tasks are not prepared for this.
class DfProgressPanelController::Panel : public QDialog {
    Q_DECLARE_TR_FUNCTIONS(DfProgressPanelController)
public:
    explicit Panel(const QString& title)
    {
        setWindowTitle(title);
        setAttribute(Qt::WA_QuitOnClose, false);  // the program must not keep running only because of this panel
        setFixedWidth(380);
        bar->setRange(0, 100);
        // Otherwise Enter would press Cancel, as buttons in a dialog are auto-default.
        cancel->setAutoDefault(false);
        auto* layout = new QVBoxLayout(this);
        layout->addWidget(bar);
        layout->addWidget(lowerText);
        layout->addWidget(cancel, 0, Qt::AlignRight);
    }

    // Called for Escape and the window's close button. Only the task closes the panel.
    void reject() override
    {
        // The base class is not called, as it would hide the panel. If the button is hidden or
        // disabled, nothing happens.
        if (cancel->isVisible())
            cancel->click();
    }

    // Created without a parent; adding them to the layout makes the panel their owner.
    QProgressBar* const bar = new QProgressBar;
    QLabel* const lowerText = new QLabel;
    QPushButton* const cancel = new QPushButton(tr("Cancel"));
};

DfProgressPanelController::DfProgressPanelController(const QString& title) : m_panel(std::make_unique<Panel>(title))
{
    QObject::connect(m_panel->cancel, &QPushButton::clicked, m_panel.get(), [this] {
        m_isCanceled = true;
        m_panel->cancel->setEnabled(false);
    });
}

// Defined here because deleting m_panel needs the complete Panel class.
DfProgressPanelController::~DfProgressPanelController() = default;

void DfProgressPanelController::open(QWidget* window, bool isSheet)
{
    // If the panel is already open, only the progress starts again; the flag, the window and the
    // modality stay. The modality has to be set before showing, since Qt does not apply it to a
    // visible window.
    if (!m_panel->isVisible()) {
        m_isCanceled = false;
        stayAbove(*m_panel, window);
        m_panel->setWindowModality(isSheet ? Qt::WindowModal : Qt::NonModal);
        ClearedScreen::show(*m_panel);
    }
    m_value = 0;
    m_panel->bar->setValue(0);
}

void DfProgressPanelController::closeProgressSheet() { ClearedScreen::hide(*m_panel); }

bool DfProgressPanelController::isVisible() const { return m_panel->isVisible(); }

void DfProgressPanelController::setLowerText(const QString& text)
{
    m_panel->lowerText->setText(text);
}

void DfProgressPanelController::setIncreasedValueForNumber(int value)
{
    if (value <= m_value)
        return;
    m_value = value;
    m_panel->bar->setValue(value);
}

void DfProgressPanelController::startAnimation()
{
    // An empty range makes QProgressBar show a busy indicator.
    m_panel->bar->setRange(0, 0);
}

void DfProgressPanelController::stopAnimation()
{
    m_panel->bar->setRange(0, 100);
    // m_value also holds increases that arrived during the animation.
    m_panel->bar->setValue(m_value);
}

void DfProgressPanelController::setCancelButtonDisabled(bool isDisabled)
{
    m_panel->cancel->setDisabled(isDisabled);
}

void DfProgressPanelController::setCancelButtonHidden(bool isHidden)
{
    m_panel->cancel->setHidden(isHidden);
}
