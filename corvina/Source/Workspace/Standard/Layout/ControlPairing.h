// When one layout replaces another, its controls take over the identities of those before, so that the mappings and
// settings of the concert's patches go on working.
#pragma once

#include <QHash>

#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"

// The highest row first, and each from left to right. Controls that are only a little out of line share a row.
void sortInReadingOrder(QList<WsTypeAndPosition>& controls);

// The identity that each new control is to get, by the one that it has. A control that was there before stays the same,
// as when a layout comes back; the others of a kind are paired in reading order. One that is left over keeps its
// identity, unless another takes that.
QHash<Key, Key> transformDictionaryForTypesAndPositionsWithNewTypesAndPositions(
    QList<WsTypeAndPosition> oldControls, QList<WsTypeAndPosition> newControls);
