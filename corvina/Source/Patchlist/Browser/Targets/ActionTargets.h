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

// The texts for an action in the path of a mapping, which are shorter than its row.
struct ActionDisplay {
    QString name;
    Picture image;
};
// Empty if no action has that number.
ActionDisplay displayOfAction(int action);
