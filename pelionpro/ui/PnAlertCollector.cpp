#include "pelionpro/ui/PnAlertCollector.h"

#include <algorithm>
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
    collect({QString::fromStdString(alert.text), alert.subject});
    return false;
}

void PnAlertCollector::add(const QString& message, const std::function<bool()>& isTrue)
{
    collect({message, {}, isTrue});
}

void PnAlertCollector::collect(Message message)
{
    m_collected.push_back(std::move(message));
    if (m_numCollecting == 0)
        m_delayed.perform("show", 0, [this] { showCollected(); });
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
    m_areTrue.clear();
    for (const auto& [text, subject, isTrue] : std::exchange(m_collected, {})) {
        m_areTrue.push_back(isTrue);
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
    while (!m_collected.empty()) {
        m_alert.emplace(Alert::Warning, shortList(takeTexts(), mostOnScreen).join('\n'));
        show(*m_alert);
    }
    m_isShowing = false;
}

void PnAlertCollector::checkAgain()
{
    if (m_alert && std::ranges::none_of(m_areTrue, [](const auto& isTrue) { return isTrue(); }))
        m_alert->close();
}
