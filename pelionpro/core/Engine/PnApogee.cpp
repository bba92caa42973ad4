#include "pelionpro/core/Engine/PnApogee.h"

#include <algorithm>
#include <array>
#include <utility>

#include "kxapogeesupport/core/ApogeeSetup.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnProject.h"

using apogee::Model;

namespace {

struct Interfaces {
    Model lastFound = Model::None;
    PnApogeeKeeper keeper;
    std::vector<AudioDeviceId> served;  // interfaces that have received the active project's settings
    bool mustSend = false;
};

Interfaces& interfaces()
{
    static auto& all = *new Interfaces;
    return all;
}

// Only the Ensemble has settings that concerts store.
std::vector<AudioDeviceId> keptInterfaces() { return ApogeeSetup(Model::Ensemble).deviceList(); }

}  // namespace

// The engine only checks a part of the name, and does not report disconnected interfaces; so search for connected ones.
Model PnApogeeModel()
{
    const std::array models {interfaces().lastFound, Model::Ensemble, Model::Duet, Model::One, Model::GiO};
    const auto present =
        std::ranges::find_if(models, [](Model model) { return ApogeeSetup(model).numberOfApogees() > 0; });
    return present == models.end() ? Model::None : *present;
}

void PnApplicationRegisterApogeeKeeper(PnApogeeKeeper keeper) { interfaces().keeper = std::move(keeper); }

std::vector<uint8_t> PnDocumentGetApogeeSettings(PNDOCUMENT document)
{
    return document ? document->interfaceSettings : std::vector<uint8_t>();
}

void PnDocumentSetApogeeSettings(PNDOCUMENT document, std::vector<uint8_t> settings)
{
    if (document)
        document->interfaceSettings = std::move(settings);
}

namespace pelion {

void apogeeDeviceFound(Model model) { interfaces().lastFound = model; }

// The engine requests the settings whenever it starts. This must not overwrite changes that the user has made since the
// last start.
void sendApogeeSettings()
{
    auto& state = interfaces();
    state.mustSend = state.mustSend || keptInterfaces() != state.served;
}

void apogeeProjectChanged() { interfaces().mustSend = true; }

void keepApogeeSettings(PnProject& project)
{
    const auto& keeper = interfaces().keeper;
    if (!keeper.settings || &project != PnRuntime::shared().activeProject)
        return;
    if (auto settings = keeper.settings(); !settings.empty())
        project.interfaceSettings = std::move(settings);
}

void apogeeIdle()
{
    auto& state = interfaces();
    const auto* project = PnRuntime::shared().activeProject;
    if (!project || !std::exchange(state.mustSend, false))
        return;
    state.served = keptInterfaces();
    if (state.keeper.send && !state.served.empty() && !project->interfaceSettings.empty())
        state.keeper.send(project->interfaceSettings);
}

}  // namespace pelion
