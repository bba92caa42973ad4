// Has the channels play that the current node needs, and the metronome, and records what is heard. There is one for
// each open concert. Main thread only.
#pragma once

#include <QPointer>
#include <memory>
#include <optional>
#include <vector>

#include "platform/model/observing/Observable.h"

class ConcertDocument;
class WsParameterMapping;
struct DocumentError;

class WsMixerModelController : public Observable {
    Q_GADGET
    Q_PROPERTY(bool recording READ isRecording)
public:
    // Follows the document's current node, also when it moves. Nothing is loaded or freed for that: its channels, those
    // of the folders around it and those behind their aliases play at once, and all others ring out.
    explicit WsMixerModelController(ConcertDocument& document);
    // Ends a recording.
    ~WsMixerModelController() override;
    const QMetaObject& keys() const override { return staticMetaObject; }

    // The same on demand.
    void updateActiveChannels();

    // The metronome follows the preferences "metronomeEnabled" and "metronomeOutputIndex". The first of these holds it
    // on or off whatever they say, until the second is called.
    void enableMetronome(bool isOn);
    void updateMetronomeToPrefSetting();

    // Records the pair of outputs that the preference "recordingOutputIndex" names, into a new file in the folder of the
    // user's recordings. False, with an error to present, when that is not possible. `mapping` is the screen control
    // that asks for it, or null. A recording that ends by itself, as on a full disk, changes "recording" and tells the
    // user.
    bool isRecording() const { return m_isRecording; }
    bool startRecordingOutErrorFromMapping(DocumentError* error, const std::shared_ptr<WsParameterMapping>& mapping);
    // After an error the file has what could be written.
    bool stopRecordingOutErrorFromMapping(DocumentError* error, const std::shared_ptr<WsParameterMapping>& mapping);

private:
    void updateMetronome() const;
    void setRecording(bool isRecording, const std::shared_ptr<WsParameterMapping>& mapping);

    QPointer<ConcertDocument> m_document;
    Observation m_currentNodeObservation;
    Observation m_treeObservation;
    std::vector<Observation> m_metronomeObservations;
    std::optional<bool> m_heldMetronome;
    bool m_isRecording = false;
};
