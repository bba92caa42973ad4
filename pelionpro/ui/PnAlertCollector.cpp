#include "pelionpro/ui/PnAlertCollector.h"

#include <algorithm>
#include <utility>

#include "pelionpro/ui/EnginePanels.h"
#include "platform/ui/Alert.h"

namespace {

bool show(const PnAlert& alert)
{
    Alert shown(Alert::Warning, QString::fromStdString(alert.text));
    shown.setButtons(QString::fromStdString(alert.defaultButton), QString::fromStdString(alert.otherButton));
    return shown.runModal() == Alert::Alternate;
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
        return show(alert);
    if (m_numCollecting == 0) {
        m_delayed.perform("show", 0, [alert] { show(alert); });
        return false;
    }
    if (std::ranges::find(m_collected, alert.text, &PnAlert::text) == m_collected.end())
        m_collected.push_back(alert);
    return false;
}

void PnAlertCollector::finishCollecting()
{
    if (m_numCollecting == 0 || --m_numCollecting > 0)
        return;
    for (const PnAlert& alert : std::exchange(m_collected, {}))
        show(alert);
}
