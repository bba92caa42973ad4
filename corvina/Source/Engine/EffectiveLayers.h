// Which layers sound on a keyboard while a node is played, and on which keys.
#pragma once

#include <QList>
#include <QString>
#include <memory>

class WsKeyboardLayer;

using WsKeyboardLayers = QList<std::shared_ptr<WsKeyboardLayer>>;

// `levels` holds the layers of each node on the way from the concert to the node that is played. The layers of further
// nodes stand behind those of their folders. One that overrides the folders' key zones silences them on its keys: of a
// layer that goes on to both sides of these, the lower part stays. A channel that a folder has, too, sounds once.
//
// The answer consists of copies. Their smart note ranges have grown into keys that no layer covers, as far as the
// layers want to; two that would meet share the keys between them.
WsKeyboardLayers effectiveLayers(const QList<WsKeyboardLayers>& levels);

// The keys that no layer covers, such as "0-35, 60, 97-127".
QString unusedKeyRanges(const WsKeyboardLayers& layers);
