// When one layout replaces another, its controls take over the identities of the previous controls, so that the
// mappings and settings of the concert's patches keep working.
#pragma once

#include <QHash>

#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"

// Top row first, and each row from left to right. Controls that are only slightly out of line count as one row.
void sortInReadingOrder(QList<WsTypeAndPosition>& controls);

// Maps the present identity of each new control to the one that it is to get. A control that existed before keeps its
// identity, as when a layout is restored; the others are paired by kind: the new ones in reading order, the old ones as
// they are listed. A control without a partner keeps its identity, unless another control takes that.
QHash<Key, Key> transformDictionaryForTypesAndPositionsWithNewTypesAndPositions(
    QList<WsTypeAndPosition> oldControls, QList<WsTypeAndPosition> newControls);
