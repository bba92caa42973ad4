// An open concert with a patch, for targets that add the input to it.
#pragma once

#include "corvina/fuzz/Application.h"
#include "corvina/tests/Mixer/OpenConcert.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/undo/AllOrNothing.h"

struct TriedConcert : OpenConcert {
    // What is told to the stage would wait for its thread, and pile up.
    TriedConcert() { document.corvinaEngine()->workspaceCenter().bindToCurrentThread(); }

    // Does something with the concert, and takes it back.
    void tryOut(const std::function<void()>& work)
    {
        allOrNothing(undo, [&] {
            try {
                work();
            } catch (const ArchiveError&) {
                // a message, as it should be
            }
            return false;
        });
        undo.removeAllActions();
    }
};
