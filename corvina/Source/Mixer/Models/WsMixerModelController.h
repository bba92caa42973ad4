// Has the channels play that the current node needs. There is one for each open concert. Main thread only.
#pragma once

#include <QPointer>

#include "platform/model/Observation.h"

class WsDocument;

class WsMixerModelController {
public:
    // Follows the document's current node, also when it moves. Nothing is loaded or freed for that: its channels, those
    // of the folders around it and those behind their aliases play at once, and all others ring out.
    explicit WsMixerModelController(WsDocument& document);

    // The same on demand.
    void updateActiveChannels();

private:
    QPointer<WsDocument> m_document;
    Observation m_currentNodeObservation;
    Observation m_treeObservation;
};
