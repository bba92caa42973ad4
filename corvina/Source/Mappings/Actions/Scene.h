// The state from which the value of an action is read.
#pragma once

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Mappings/Actions/WsActionParameterMapping.h"

struct WsActionParameterMapping::Scene {
    std::shared_ptr<WsCorvinaEngine> engine;
    std::shared_ptr<WsNodeEngine> current;  // or null
    std::shared_ptr<WsFolderEngine> concert;

    const WsCorvinaConfiguration& configuration() const { return engine->corvinaConfiguration(); }
    // Copies: the main thread may edit the concert meanwhile.
    NodeEngines patches() const { return concert ? concert->enabledChildren() : NodeEngines(); }
    NodeEngines sets() const { return concert ? concert->enabledChildFolders() : NodeEngines(); }
    // Counted from 1; 0 outside the enabled sets. A set itself can be current.
    int32_t numberOfCurrentSet() const
    {
        const auto all = sets();
        const auto place = current ? std::max(all.indexOf(current), all.indexOf(current->parent())) : -1;
        return int32_t(place + 1);
    }
};
