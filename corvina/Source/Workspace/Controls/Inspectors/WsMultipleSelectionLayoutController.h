// The inspector of several selected screen controls in layout mode. It represents their own inspectors: a key reads as
// the value that they share, and a change is passed to each of them that has the key. The keys that it offers depend on
// the kinds of controls, because some settings apply only to one kind.
//
//     const auto inspector = make<WsMultipleSelectionLayoutController>(document, selectedObjects());
//     auto view = inspector->newView();
//
// Main thread.
#pragma once

#include <QHash>
#include <QVariantMap>
#include <vector>

#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"

class WsDocument;
class WsPBackgroundController;
class WsPTextController;

class WsMultipleSelectionLayoutController : public Object, public Observable {
    Q_DECLARE_TR_FUNCTIONS(WsMultipleSelectionLayoutController)
public:
    using Inspectors = std::vector<std::shared_ptr<WsPluginController>>;
    enum Group : unsigned {
        TextLabel = 1 << 0,
        MessageType = 1 << 1,
        MessageNumber = 1 << 2,
        PassThrough = 1 << 3,
        HardwareOutput = 1 << 4,
        Color = 1 << 5,
        ControlType = 1 << 6,
    };

    // The controls are given as descriptions from WsPluginFactory::extendedObjectType().
    WsMultipleSelectionLayoutController(WsDocument& document, const QList<QVariantMap>& selection);
    // The features that the selected controls have in common, as bits of Group.
    static unsigned groupsOfSelection(const QList<QVariantMap>& selection);

    // Null when none of the controls can be edited together with others.
    std::unique_ptr<QWidget> newView();
    // Releases the controls. Call this before the view is destroyed.
    void clear();

    bool hasKey(const QString& key) const override;
    QVariant valueForKey(const QString& key) const override;
    bool setValueForKey(const QVariant& value, const QString& key) override;

private:
    bool isOffered(const QString& key) const;
    const Inspectors& inspectorsWithKey(const QString& key) const;
    QVariant mostFrequentColor(const QString& key) const;
    int firstChannel() const;
    WsMIDIPortReference midiPort() const;
    void observe(WsDocument& document);

    unsigned m_groups;
    Inspectors m_inspectors;
    std::vector<std::shared_ptr<WsPBackgroundController>> m_plates;
    std::vector<std::shared_ptr<WsPTextController>> m_texts;
    mutable QHash<QString, Inspectors> m_inspectorsByKey;
    std::vector<Observation> m_observations;
};
