// The program's actions that a screen control can trigger. Main thread only.
#pragma once

#include <QCoreApplication>

#include "corvina/Source/Patchlist/Browser/Targets/TargetFolder.h"

class WsBrowserActionsParentItem : public TargetFolder {
public:
    using TargetFolder::TargetFolder;
    WsBrowserItems childrenAtIndex(int index) override;

protected:
    bool mayHoldTagAtIndex(int tag, int index) override;
};

// How the way to an action is shown, which is shorter than its row.
struct ActionDisplay {
    QString name;
    Picture image;
};
// None for a number that is no action's.
ActionDisplay displayOfAction(int action);
