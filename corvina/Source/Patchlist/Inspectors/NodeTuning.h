// How the selected node is tuned, for the inspector "Tuning". Each change registers undo for that node, and can be
// heard as soon as it is played. Main thread only.
//
// The offsets of an octave's keys, counted from the root key, are "user0" to "user11", and their names "user0Label" to
// "user11Label".
#pragma once

#include <QCoreApplication>
#include <QPointer>
#include <QStringList>
#include <functional>
#include <memory>

#include "corvina/Source/Patchlist/Inspectors/WsTuning.h"
#include "platform/model/observing/Observable.h"

class WsAbstractNode;
class WsDocument;
class WsTuningEngine;

class NodeTuning : public Observable {
    Q_GADGET
    Q_PROPERTY(int tuningMode READ tuningMode WRITE setTuningMode)
    Q_PROPERTY(QStringList tuningModeList READ tuningModeList)
    Q_PROPERTY(int tuningModeIndex READ tuningModeIndex WRITE setTuningModeIndex)
    Q_PROPERTY(bool tuningModeIsUseParent READ tuningModeIsUseParent)
    Q_PROPERTY(bool tuningModeIsEqualTempered READ tuningModeIsEqualTempered)
    Q_PROPERTY(bool tuningModeIsPreset READ tuningModeIsPreset)
    Q_PROPERTY(bool tuningModeIsHermode READ tuningModeIsHermode)
    Q_PROPERTY(bool tuningModeIsUser READ tuningModeIsUser)
    Q_PROPERTY(QStringList presetList READ presetList)
    Q_PROPERTY(QString presetFilename READ presetFilename WRITE setPresetFilename)
    Q_PROPERTY(bool hasAvailblePresets READ hasAvailblePresets)
    Q_PROPERTY(int presetRootKey READ presetRootKey WRITE setPresetRootKey)
    Q_PROPERTY(int userRootKey READ userRootKey WRITE setUserRootKey)
    Q_PROPERTY(float userStretchUpper READ userStretchUpper WRITE setUserStretchUpper)
    Q_PROPERTY(float userStretchLower READ userStretchLower WRITE setUserStretchLower)
    Q_PROPERTY(float userStretchLowerInverted READ userStretchLowerInverted WRITE setUserStretchLowerInverted)
    Q_PROPERTY(bool hasHermodeTuning READ hasHermodeTuning)
    Q_PROPERTY(int hermodeType READ hermodeType WRITE setHermodeType)
    Q_PROPERTY(float hermodeDepth READ hermodeDepth WRITE setHermodeDepth)
    Q_DECLARE_TR_FUNCTIONS(NodeTuning)

public:
    static constexpr int octave = 12;
    static QStringList keyNames();  // from C to B

    using SelectedNode = std::function<std::shared_ptr<WsAbstractNode>()>;

    NodeTuning(WsDocument* document, SelectedNode selected)
        : m_document(document), m_selectedNode(std::move(selected)), m_tuning(document)
    {
    }
    const QMetaObject& keys() const override { return staticMetaObject; }
    bool hasKey(const QString& key) const override;
    QVariant valueForKey(const QString& key) const override;
    bool setValueForKey(const QVariant& value, const QString& key) override;

    // Notifies observers of all keys, because another node is played or its tuning has changed elsewhere.
    void reloadTuningValues();

    // See WsTuningEngine::Mode. The concert has no parent from which to inherit a tuning, so its list hides that
    // choice.
    int tuningMode() const;
    void setTuningMode(int mode);
    QStringList tuningModeList() const;
    int tuningModeIndex() const { return tuningMode() + 1; }
    void setTuningModeIndex(int index) { setTuningMode(index - 1); }
    bool tuningModeIsUseParent() const { return tuningMode() == -1; }
    bool tuningModeIsEqualTempered() const { return tuningMode() == 0; }
    bool tuningModeIsPreset() const { return tuningMode() == 1; }
    bool tuningModeIsHermode() const { return tuningMode() == 2; }
    bool tuningModeIsUser() const { return tuningMode() == 3; }

    // Includes the preset that the node names, even if it does not exist.
    QStringList presetList() const;
    bool hasAvailblePresets() const { return !WsTuning::availablePresets().isEmpty(); }
    QString presetFilename() const;
    void setPresetFilename(const QString& name);
    int presetRootKey() const;
    void setPresetRootKey(int key);

    int userRootKey() const;
    void setUserRootKey(int key);
    float userStretchUpper() const;
    void setUserStretchUpper(float stretch);
    float userStretchLower() const;
    void setUserStretchLower(float stretch);
    // 200 minus the value, for a control that runs the other way. Writing does not register undo.
    float userStretchLowerInverted() const { return 200 - userStretchLower(); }
    void setUserStretchLowerInverted(float stretch);
    float user(int key) const;
    void setUserForKey(float offset, int key);

    bool hasHermodeTuning() const { return true; }
    int hermodeType() const;
    void setHermodeType(int type);
    float hermodeDepth() const;
    void setHermodeDepth(float depth);

    // Sets all offsets to 0.
    void resetUserTuning();
    // Sets the offsets to those of the tuning that is being played, counted from C. Does nothing if there is none.
    void copyPresetTuningToUserTuning();

private:
    using Record = std::shared_ptr<WsTuningEngine>;
    using Store = std::function<void(WsTuningEngine&)>;

    // The tuning of the selected node, or a dummy without effect if there is no node. The patch that is played can be
    // another one, as a patch change can wait until all keys are released.
    Record record() const;
    void change(const Store& store, const Store& restore);
    static void change(const QPointer<WsDocument>& document, const Record& record, const Store& store, const Store& restore);

    QPointer<WsDocument> m_document;
    SelectedNode m_selectedNode;
    WsTuning m_tuning;
};
