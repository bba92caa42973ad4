// An open concert with a patch, for targets that add the input to it.
#pragma once

#include "corvina/fuzz/Application.h"
#include "corvina/tests/Mixer/OpenConcert.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/undo/AllOrNothing.h"

struct TriedConcert : OpenConcert {
    // There is no calculate thread: without this, its notifications would accumulate.
    TriedConcert() { document.corvinaEngine()->workspaceCenter().bindToCurrentThread(); }

    // Runs `work` and undoes its changes.
    void tryOut(const std::function<void()>& work)
    {
        allOrNothing(undo, [&] {
            try {
                work();
            } catch (const ArchiveError&) {
                // expected for damaged input
            }
            return false;
        });
        undo.removeAllActions();
    }
};
