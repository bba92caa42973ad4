#include "kxaudioengine/Engine/PlugIns/WorkAside.h"

#include "kxaudioengine/Engine/MD.h"
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"
#include "kxaudioengine/Engine/Routing/PlanChange.h"

void workAside(MDPlug& plug, const std::function<void()>& work)
{
    if (MD* engine = plug.GetMD()) {
        plug.isLeaving = true;
        if (plug.stream->isPlanned)
            waitForFade(engine->parts(), [&] { return plug.wet.now() <= 0 || !plug.stream->isHeard(); });
        plug.isHeld = true;
        engine->parts().plan.waitForPlayers();
    }
    work();
    plug.isHeld = false;
    plug.isLeaving = false;
}
