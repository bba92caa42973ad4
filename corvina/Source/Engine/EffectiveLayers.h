// Which layers sound on a keyboard while a node is played, and on which keys.
#pragma once

#include <QList>
#include <QString>
#include <memory>

class WsKeyboardLayer;

using WsKeyboardLayers = QList<std::shared_ptr<WsKeyboardLayer>>;

// `levels` holds the layers of each node on the path from the concert down to the played node. In the result, outer
// nodes come first. A layer that overrides its folders' key zones silences their layers on its own keys; if such a
// layer extends beyond both ends of these keys, only its lower part remains. A channel that also belongs to a folder
// sounds once.
//
// Returns copies. Their smart note ranges are extended into keys that no layer covers, as far as each layer allows; two
// neighbours share the keys between them.
WsKeyboardLayers effectiveLayers(const QList<WsKeyboardLayers>& levels);

// The keys that no layer covers, such as "0-35, 60, 97-127".
QString unusedKeyRanges(const WsKeyboardLayers& layers);
