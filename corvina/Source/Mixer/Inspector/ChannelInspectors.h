// The inspector's tabs for the selected channel strip. The controller of the mixer derives from this class and tells it
// what is selected:
//
//     class WsMixerViewController : public QWidget, public ChannelInspectors { ... };
//
// The tabs depend on the type of the channel. For each type, the last selected tab is restored. Main thread only.
#pragma once

#include <QCoreApplication>
#include <QMap>
#include <QPointer>
#include <memory>
#include <vector>

#include "corvina/Source/Controllers/Focus/WsInspectorOwner.h"
#include "corvina/Source/Controllers/Focus/WsTabDelegate.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "platform/model/observing/Observation.h"

class DfPlugIn;
class WsBrowserController;
class WsChannelController;
class WsDocument;
class WsSplitPointView;

class ChannelInspectors : public WsInspectorOwner, public WsTabDelegate {
    Q_DECLARE_TR_FUNCTIONS(ChannelInspectors)
public:
    explicit ChannelInspectors(WsDocument* document);
    virtual ~ChannelInspectors();

    qsizetype numberOfSelectedObjects() const override { return selectedChannels().size(); }
    QString headerTitle() const override;
    Tabs inspectors() override;
    int selectedTabIndex() const override;
    WsTabDelegate* tabViewDelegate() override { return this; }
    QMenu* inspectorMenu() override;
    // True if the tab with the graphs is selected.
    bool hasGraph() const override;
    void inspectorWillLoseFocus() override;
    void tabWasSelectedAtIndex(WsTabbedViewObject& tab, int index) override;

protected:
    // ---- Implemented by the mixer ----

    virtual WsChannels selectedChannels() const = 0;
    // The plug-in that the selected strip's library indicator points at; null if it points at the strip itself.
    virtual std::shared_ptr<DfPlugIn> selectedPlugIn() const { return nullptr; }
    // Has no effect for channels without a strip in the mixer.
    virtual void selectChannel(const std::shared_ptr<WsAbstractChannel>& channel) = 0;
    virtual void deselectAll() = 0;
    // Posts WsDocument::selectionChangedNotification, unless selectionUpdateIsBlocked().
    virtual void announceSelection() = 0;

    // ---- Called by the mixer ----

    // Call after each change of the selection, before announcing it.
    void selectedStripsWereSet();
    // True while the bars of the Layer Editor are dragged; it announces the selection itself afterwards.
    bool selectionUpdateIsBlocked() const;
    // Selects the channel, and its Layer Editor.
    void showLayersOf(const std::shared_ptr<WsAbstractChannel>& channel);
    // Call after the library indicator of the selected strip has moved.
    void updateLibraryTitle();

private:
    using Tab = std::shared_ptr<WsTabbedViewObject>;
    // That of the main window.
    WsBrowserController& browserController() const;
    void loadInspectors();
    void updateLayersTab();
    Tabs tabsForType(WsChannelType type) const;
    // The type of all selected channels, or nullopt if they differ.
    std::optional<WsChannelType> selectedType() const;

    QPointer<WsDocument> m_mixerDocument;
    const std::shared_ptr<WsChannelController> m_channelController;
    WsSplitPointView* m_splitPointView = nullptr;  // owned by its tab
    Tab m_libraryTab;
    Tab m_multipleTab;  // for several selected strips
    Tab m_attributesTab;
    Tab m_midiInputTab;
    Tab m_layersTab;
    Tab m_midiOutputTab;
    QMap<WsChannelType, int> m_tabSelection;
    std::vector<Observation> m_inspectorObservations;
};
