// When one layout replaces another, its controls take over the identities of those before, so that the mappings and
// settings of the concert's patches go on working.
#pragma once

#include <QHash>

#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"

// The identity that each new control is to get, by the one that it has. Controls of a kind are paired in reading order,
// in which both lists are. One that is left over keeps its identity, unless another takes that.
QHash<Key, Key> transformDictionaryForTypesAndPositionsWithNewTypesAndPositions(
    QList<WsTypeAndPosition> oldControls, const QList<WsTypeAndPosition>& newControls);
