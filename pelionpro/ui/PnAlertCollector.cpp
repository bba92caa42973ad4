#include "pelionpro/ui/PnAlertCollector.h"

#include <utility>

#include "pelionpro/ui/EnginePanels.h"

namespace {

bool ask(const PnAlert& alert)
{
    Alert question(Alert::Warning, QString::fromStdString(alert.text));
    question.setButtons(QString::fromStdString(alert.defaultButton), QString::fromStdString(alert.otherButton));
    return question.runModal() == Alert::Alternate;
}

}  // namespace

PnAlertCollector::PnAlertCollector()
{
    PnApplicationSetAlertHandler([this](const PnAlert& alert) { return hear(alert); });
    installEnginePanels();
}

PnAlertCollector::~PnAlertCollector()
{
    removeEnginePanels();
    PnApplicationSetAlertHandler(nullptr);
}

bool PnAlertCollector::hear(const PnAlert& alert)
{
    if (!alert.otherButton.empty())
        return ask(alert);
    m_collected.push_back({QString::fromStdString(alert.text), alert.subject});
    if (m_numCollecting == 0)
        m_delayed.perform("show", 0, [this] { showCollected(); });
    return false;
}

void PnAlertCollector::finishCollecting()
{
    if (m_numCollecting > 0 && --m_numCollecting == 0)
        showCollected();
}

// The patches are looked up only now: a concert has none yet while its plug-ins are loaded.
QStringList PnAlertCollector::takeTexts()
{
    QStringList texts;
    for (const auto& [text, subject] : std::exchange(m_collected, {})) {
        const auto patches = subject.empty() ? QString() : patchesThatUse(subject);
        texts << (patches.isEmpty() ? text : tr("%1 Used in: %2.").arg(text, patches));
    }
    texts.removeDuplicates();
    return texts;
}

// Messages that arrive while the alert is open are shown in the next one.
void PnAlertCollector::showCollected()
{
    constexpr qsizetype mostOnScreen = 12;
    if (m_numCollecting > 0 || std::exchange(m_isShowing, true))
        return;
    while (!m_collected.empty())
        show(Alert(Alert::Warning, shortList(takeTexts(), mostOnScreen).join('\n')));
    m_isShowing = false;
}
