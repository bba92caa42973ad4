// What the patch list's inspector shows and changes of the selected nodes: tempo and time signature, how a patch is
// chosen, and what concerns the whole concert. If several nodes are selected, it shows the values of the first. Main
// thread only.
//
//     m_attributes.reloadValues();
//     form.setObject(&m_attributes);
//
// A key that does not apply to this kind of node reads as 0 or false, and writes are ignored.
#pragma once

#include <QCoreApplication>
#include <QHash>
#include <QStringList>
#include <functional>
#include <memory>

#include "platform/midi/WsMIDIPortReference.h"
#include "platform/model/observing/Observable.h"

class WsAbstractNode;
class WsConcert;
class WsPatch;
class WsPatchListController;

class NodeAttributes : public Observable {
    Q_GADGET
    Q_PROPERTY(QString silenceNote READ silenceNote)
    Q_PROPERTY(QString effectsNote READ effectsNote)
    Q_PROPERTY(float tempo READ tempo WRITE setTempo)
    Q_PROPERTY(bool hasTempo READ hasTempo WRITE setHasTempo)
    Q_PROPERTY(bool followMIDITempo READ followMIDITempo WRITE setFollowMIDITempo)
    Q_PROPERTY(bool hasTimeSignature READ hasTimeSignature WRITE setHasTimeSignature)
    Q_PROPERTY(int timeSignatureNumerator READ timeSignatureNumerator WRITE setTimeSignatureNumerator)
    Q_PROPERTY(int timeSignatureDenominator READ timeSignatureDenominator WRITE setTimeSignatureDenominator)
    Q_PROPERTY(bool hasDeferredPatchChange READ hasDeferredPatchChange WRITE setHasDeferredPatchChange)
    Q_PROPERTY(bool canDeferPatchChange READ canDeferPatchChange)
    Q_PROPERTY(bool hasInstantlyKillsPatches READ hasInstantlyKillsPatches WRITE setHasInstantlyKillsPatches)
    Q_PROPERTY(float programChange READ programChange WRITE setProgramChange)
    Q_PROPERTY(bool hasProgramChange READ hasProgramChange WRITE setHasProgramChange)
    Q_PROPERTY(bool duplicateProgramChange READ duplicateProgramChange)
    Q_PROPERTY(QString duplicateProgramChangeWarning READ duplicateProgramChangeWarning)
    Q_PROPERTY(int panLaw READ panLaw WRITE setPanLaw)
    Q_PROPERTY(QStringList deviceList READ deviceList)
    Q_PROPERTY(int programChangePortIndex READ programChangePortIndex WRITE setProgramChangePortIndex)
    Q_PROPERTY(int programChangeChannel READ programChangeChannel WRITE setProgramChangeChannel)
    Q_PROPERTY(int midiClockPortIndex READ midiClockPortIndex WRITE setMidiClockPortIndex)
    Q_PROPERTY(QString imagePath READ imagePath WRITE setImagePath)
    Q_DECLARE_TR_FUNCTIONS(NodeAttributes)

public:
    explicit NodeAttributes(const WsPatchListController& patchList) : m_patchList(&patchList) {}
    const QMetaObject& keys() const override { return staticMetaObject; }

    // To be called when the patch list is destroyed: from then on nothing is selected.
    void forgetPatchList() { m_patchList = nullptr; }
    // Notifies observers of all keys, because other nodes are selected or the nodes have changed elsewhere.
    void reloadValues();

    // Says that no key plays, as in a concert or set whose sounds are all in its patches; otherwise empty.
    QString silenceNote() const;
    // Tells where the concert's effects are.
    QString effectsNote() const;

    // The effective tempo in beats per minute, own or inherited.
    float tempo() const;
    void setTempo(float tempo);
    bool hasTempo() const;
    void setHasTempo(bool hasTempo);
    // In musical notation: 6 and 8 for 6/8.
    int timeSignatureNumerator() const;
    void setTimeSignatureNumerator(int numerator);
    int timeSignatureDenominator() const;
    void setTimeSignatureDenominator(int denominator);
    bool hasTimeSignature() const;
    void setHasTimeSignature(bool hasTimeSignature);

    // ---- Of a patch ------------------------------------------------------------------------------------------------

    bool hasDeferredPatchChange() const;
    void setHasDeferredPatchChange(bool isDeferred);
    // True if the patch has a channel with notes to wait for.
    bool canDeferPatchChange() const;
    bool hasInstantlyKillsPatches() const;
    void setHasInstantlyKillsPatches(bool kills);
    float programChange() const;
    void setProgramChange(float number);
    bool hasProgramChange() const;
    void setHasProgramChange(bool hasProgramChange);
    // True if another patch has the same program change number; and the warning to show.
    bool duplicateProgramChange() const;
    QString duplicateProgramChangeWarning() const;
    QString imagePath() const;
    void setImagePath(const QString& path);

    // ---- Of the concert --------------------------------------------------------------------------------------------

    bool followMIDITempo() const;
    void setFollowMIDITempo(bool follows);
    int panLaw() const;
    void setPanLaw(int panLaw);
    // The MIDI inputs as a menu lists them. Ports are indexes into the list that was returned last.
    QStringList deviceList();
    WsMIDIPortReference programChangePort() const;
    int programChangePortIndex() const;
    void setProgramChangePortIndex(int index);
    int programChangeChannel() const;
    void setProgramChangeChannel(int channel);
    int midiClockPortIndex() const;
    void setMidiClockPortIndex(int index);

    // The first selected node. Null if there is none.
    std::shared_ptr<WsAbstractNode> node() const { return nodes().value(0); }

private:
    QList<std::shared_ptr<WsAbstractNode>> nodes() const;
    // Null if the first node is not a patch.
    std::shared_ptr<WsPatch> patch() const;
    std::shared_ptr<WsConcert> concert() const;
    void updateConfiguration();
    void changeProgram(const std::function<void(WsPatch&)>& change);

    const WsPatchListController* m_patchList;
    QHash<int, int> m_deviceMap;  // the ports' own indexes, by their indexes in the menu
};
