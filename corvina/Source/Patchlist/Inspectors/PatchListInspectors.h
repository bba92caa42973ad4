// The tabs that the inspector pane shows for what is selected in the patch list: the library of a patch, its attributes
// or those of a set or the concert, and the tuning. Main thread only.
#pragma once

#include <QObject>
#include <array>

#include "corvina/Source/Controllers/Focus/WsInspectorOwner.h"
#include "corvina/Source/Controllers/Focus/WsTabDelegate.h"
#include "corvina/Source/Patchlist/Inspectors/NodeAttributes.h"
#include "corvina/Source/Patchlist/Inspectors/NodeTuning.h"

class Form;
class WsDocument;

class PatchListInspectors : public QObject, public WsTabDelegate {
    Q_OBJECT
public:
    PatchListInspectors(WsPatchListController& patchList, WsDocument* document);
    ~PatchListInspectors() override;

    // To be called when the selection, or something in it, has changed. This is cheap: the fields are filled later.
    void showInspector();
    void tempoChanged() { m_attributes.didChange("tempo"); }
    // To be called when the list of MIDI inputs has changed.
    void devicesUpdated();

    // Selects the library's tab and gives it the keyboard focus. Returns false if the inspector is not visible.
    bool showLibrary();
    // To be called when a patch is loaded from the library, which may only be shown because the chosen tab is disabled.
    // The new patch would enable that tab, and so take the library away.
    void keepLibrary() { m_selectedInspectorTitle.clear(); }

    QString headerTitle() const;
    WsInspectorOwner::Tabs inspectors();
    // The tab with the title that the user chose last, if the present selection has such a tab.
    int selectedTabIndex() const;
    void inspectorWillReload();
    void tabWasSelectedAtIndex(WsTabbedViewObject& tab, int index) override;

    NodeAttributes& attributes() { return m_attributes; }
    NodeTuning& tuning() { return m_tuning; }

private:
    using Tab = std::shared_ptr<WsTabbedViewObject>;

    void makeTabs();
    // Only a patch with something to tune can be tuned.
    void updateTuningTab();
    // Creates a tab with the forms side by side.
    Tab tabWithForms(const QList<Form*>& forms, Observable& object, const QString& title);

    WsPatchListController& m_patchList;
    QPointer<WsDocument> m_document;
    NodeAttributes m_attributes;
    NodeTuning m_tuning;
    QList<QPointer<Form>> m_forms;  // they can outlive this object for a short time
    Tab m_libraryTab;
    Tab m_patchTab;
    Tab m_setTab;
    Tab m_concertTab;
    Tab m_multipleTab;
    Tab m_tuningTab;
    WsInspectorOwner::Tabs m_inspectors;
    QString m_selectedInspectorTitle;
};
