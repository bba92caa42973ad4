// Activates the channels that the current node needs, controls the metronome, and records the output. There is one for
// each open concert. Main thread only.
#pragma once

#include <QPointer>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "platform/base/HeldFolder.h"
#include "platform/model/application/DelayedCalls.h"
#include "platform/model/observing/Observable.h"

class ConcertDocument;
class WsAbstractNode;
class WsParameterMapping;
enum class PnRecordError;
struct DocumentError;

class WsMixerModelController : public Observable {
    Q_GADGET
    Q_PROPERTY(bool recording READ isRecording)
public:
    // Follows the document's current node, also when it moves. Activates at once the node's channels, those of its
    // folders, the originals of their aliases and what they play into; all others ring out. This neither loads nor
    // frees anything.
    explicit WsMixerModelController(ConcertDocument& document);
    // Also ends a recording.
    ~WsMixerModelController() override;
    const QMetaObject& keys() const override { return staticMetaObject; }

    // Does the same on demand. Only at a patch change, the patch can silence the others at once.
    void updateActiveChannels(bool isPatchChange = false);
    // What is heard while the node is played: its strips and those of its folders, and all that they play into. If none
    // of its auxes receives a signal of a shared strip, those of another patch do; both would be twice as loud.
    static WsChannels channelsPlayingIn(const WsAbstractNode& node);

    // The metronome follows the preferences "metronomeEnabled" and "metronomeOutputIndex". enableMetronome() overrides
    // them until updateMetronomeToPrefSetting() is called.
    void enableMetronome(bool isOn);
    void updateMetronomeToPrefSetting();

    // Records the pair of outputs in the preference "recordingOutputIndex" into a new file in the user's folder for
    // recordings. On failure, returns false with an error to present. `mapping` is the screen control that has
    // requested it, or null. If a recording ends by itself, for example because the disk is too slow, "recording"
    // changes and showProblem() is called. If the disk is full, it stays on, and continues when there is room.
    bool isRecording() const { return m_isRecording; }
    bool startRecordingOutErrorFromMapping(DocumentError* error, const std::shared_ptr<WsParameterMapping>& mapping);
    // On an error, the file contains what could be written.
    bool stopRecordingOutErrorFromMapping(DocumentError* error, const std::shared_ptr<WsParameterMapping>& mapping);
    // Call when outputs have changed: shows a problem if all channels play on other outputs than those that are
    // recorded.
    void warnOfSilentRecording() const;
    // Shows an error of a recording. Set by WsDocument.
    std::function<void(const DocumentError&)> showProblem = [](const DocumentError&) {};

private:
    void updateMetronome() const;
    void setRecording(bool isRecording, const std::shared_ptr<WsParameterMapping>& mapping);
    PnRecordError beginFile();
    PnRecordError beginFileInFolder();
    bool openFolder(const QString& path);
    bool openFolderAtHome();
    bool continuesOnOtherDisk();
    void recordingHasEnded(PnRecordError reason);
    void continueWhenThereIsRoom();

    QPointer<ConcertDocument> m_document;
    Observation m_currentNodeObservation;
    Observation m_treeObservation;
    Observation m_channelsObservation;
    std::vector<Observation> m_metronomeObservations;
    std::optional<bool> m_heldMetronome;
    bool m_isRecording = false;
    bool m_waitsForRoom = false;  // the recording, on a full disk
    QString m_recordingsPath;  // of the last recording
    // Held while it is recorded: by the time the next file begins, another folder can have its name.
    HeldFolder m_recordingsFolder;
    DelayedCalls m_delayed;
};
