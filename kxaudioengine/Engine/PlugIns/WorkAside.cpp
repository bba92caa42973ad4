/*
 * Raises isLeaving and waits for the fade if the stream is planned, then raises isHeld and waits
 * for the players; without an engine, `work` runs at once.
 */
#include "kxaudioengine/Engine/PlugIns/WorkAside.h"

#include "kxaudioengine/Engine/MD.h"
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"
#include "kxaudioengine/Engine/Routing/PlanChange.h"

bool workAside(MDPlug& plug, const std::function<void()>& work)
{
    bool isFree = true;
    if (MD* engine = plug.GetMD()) {
        plug.isLeaving = true;
        if (plug.stream->isPlanned)
            waitForFade(engine->parts(), [&] { return plug.wet.now() <= 0 || !plug.stream->isHeard(); });
        plug.isHeld = true;
        isFree = engine->parts().plan.waitForPlayers();
    }
    if (isFree)
        work();
    // Both flags are cleared even if `work` was skipped.
    plug.isHeld = false;
    plug.isLeaving = false;
    return isFree;
}
