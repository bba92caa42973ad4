// Has the channels play that the current node needs, and the metronome. There is one for each open concert. Main thread
// only.
#pragma once

#include <QPointer>
#include <optional>
#include <vector>

#include "platform/model/Observation.h"

class WsDocument;

class WsMixerModelController {
public:
    // Follows the document's current node, also when it moves. Nothing is loaded or freed for that: its channels, those
    // of the folders around it and those behind their aliases play at once, and all others ring out.
    explicit WsMixerModelController(WsDocument& document);

    // The same on demand.
    void updateActiveChannels();

    // The metronome follows the preferences "metronomeEnabled" and "metronomeOutputIndex". The first of these holds it
    // on or off whatever they say, until the second is called.
    void enableMetronome(bool isOn);
    void updateMetronomeToPrefSetting();

private:
    void updateMetronome() const;

    QPointer<WsDocument> m_document;
    Observation m_currentNodeObservation;
    Observation m_treeObservation;
    std::vector<Observation> m_metronomeObservations;
    std::optional<bool> m_heldMetronome;
};
