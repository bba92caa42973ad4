/*
 * Shows one setup panel at a time for the connected interface and moves the settings of an
 * Ensemble between its panel and the active project, where they are stored as a binary property
 * list. Opening, closing and the keeper's callbacks share `panel` and `panelModel`.
 */
#include "pelionpro/ui/PnApogeeDialog.h"

#include <QPointer>

#include "kxapogeesupport/ui/ApogeeDuetSetupController.h"
#include "kxapogeesupport/ui/ApogeeOneSetupController.h"
#include "kxapogeesupport/ui/ApogeeSetupController.h"
#include "pelionpro/core/Engine/PnApogee.h"
#include "pelionpro/core/PnRuntime.h"
#include "platform/model/archives/PropertyList.h"

namespace {

QPointer<ApogeePanel> panel;
apogee::Model panelModel = apogee::Model::None;

PNDOCUMENT activeProject() { return PnRuntime::shared().activeProject; }

// Null if no panel is open or if it belongs to another model; callers use this to decide whether
// there are settings to store.
ApogeeSetupController* ensemblePanel() { return qobject_cast<ApogeeSetupController*>(panel.data()); }

std::vector<uint8_t> bytesOf(const QVariantMap& settings)
{
    const auto data = writePropertyList(settings, PropertyListFormat::Binary);
    return {data.begin(), data.end()};
}

QVariantMap settingsIn(std::span<const uint8_t> bytes)
{
    return readPropertyList({reinterpret_cast<const char*>(bytes.data()), qsizetype(bytes.size())}).toMap();
}

// Keeps the concert's settings for interfaces that are not connected.
std::vector<uint8_t> settingsToKeep()
{
    auto all = settingsIn(PnDocumentGetApogeeSettings(activeProject()));
    // Values from the panel replace stored ones with the same key, and other keys stay. If A and B
    // are stored and the panel gives B, the result has the old A and the new B.
    all.insert(ensemblePanel()->saveApogeeSettingsIntoSong());
    return bytesOf(all);
}

void recall()
{
    const auto kept = PnDocumentGetApogeeSettings(activeProject());
    ensemblePanel()->loadApogeeSettingsFromSong(kept.empty() ? std::nullopt : std::optional(settingsIn(kept)));
}

ApogeePanel* makePanel(apogee::Model model)
{
    switch (model) {
    case apogee::Model::Ensemble: {
        auto* ensemble = new ApogeeSetupController;
        ensemble->setRefCon(recall);
        return ensemble;
    }
    case apogee::Model::Duet: return new ApogeeDuetSetupController;
    case apogee::Model::One: return new ApogeeOneSetupController;
    case apogee::Model::GiO: return new ApogeeGiOSetupController;
    case apogee::Model::None:
    case apogee::Model::Symphony: break;
    }
    return nullptr;
}

// The settings must be read before `panel` is cleared. The panel is still emitting its signal
// here, so it is deleted later, but the pointer is cleared at once so that a new panel can be made
// before that.
void panelHasClosed()
{
    if (ensemblePanel())
        PnDocumentSetApogeeSettings(activeProject(), settingsToKeep());
    panel->deleteLater();
    panel.clear();
}

}  // namespace

void PnApplicationOpenApogeeDialog()
{
    const auto model = PnApogeeModel();
    if (model == apogee::Model::None)
        return;
    // The next check makes a panel for the new model only because closing runs panelHasClosed(),
    // which clears `panel`.
    if (panel && panelModel != model)
        panel->window()->close();
    if (!panel) {
        panel = makePanel(model);
        panelModel = model;
        QObject::connect(panel, &ApogeePanel::closed, panel, panelHasClosed);
    }
    panel->showWindow();
}

void installApogeeKeeper()
{
    PnApplicationRegisterApogeeKeeper({
        .settings = [] { return ensemblePanel() ? settingsToKeep() : std::vector<uint8_t>(); },
        .send =
            [](std::span<const uint8_t> settings) {
                // An open panel takes the settings itself; without one they are loaded directly.
                if (auto* ensemble = ensemblePanel())
                    ensemble->loadApogeeSettingsFromSong(settingsIn(settings));
                else
                    EnsembleSettings().load(settingsIn(settings));
            },
    });
}

void removeApogeeKeeper() { PnApplicationRegisterApogeeKeeper({}); }
