// The inspector's tabs for the selected channel strip. The controller of the mixer derives from this, and says what is
// selected there:
//
//     class WsMixerViewController : public QWidget, public ChannelInspectors { ... };
//
// Which tabs there are depends on the type of the channel, and for each type the one chosen last comes back. Main
// thread only.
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
    // The tab with the graphs is the chosen one.
    bool hasGraph() const override;
    void inspectorWillLoseFocus() override;
    void tabWasSelectedAtIndex(WsTabbedViewObject& tab, int index) override;

protected:
    // ---- What the mixer says, and does ----

    virtual WsChannels selectedChannels() const = 0;
    // The one that the selected strip's library indicator points at; null when it points at the strip itself.
    virtual std::shared_ptr<DfPlugIn> selectedPlugIn() const { return nullptr; }
    // Channels without a strip in the mixer cannot be selected.
    virtual void selectChannel(const std::shared_ptr<WsAbstractChannel>& channel) = 0;
    virtual void deselectAll() = 0;
    // Posts WsDocument::selectionChangedNotification, unless selectionUpdateIsBlocked().
    virtual void announceSelection() = 0;

    // ---- What the mixer calls ----

    // After each change of the selection, before it is announced.
    void selectedStripsWereSet();
    // While the Layer Editor's bars are dragged; it announces the selection then.
    bool selectionUpdateIsBlocked() const;
    // After the library indicator of the selected strip has moved.
    void updateLibraryTitle();

private:
    using Tab = std::shared_ptr<WsTabbedViewObject>;
    // The main window's.
    WsBrowserController& browserController() const;
    void loadInspectors();
    void updateLayersTab();
    Tabs tabsForType(WsChannelType type) const;
    // That of all selected channels, or none when they differ.
    std::optional<WsChannelType> selectedType() const;

    QPointer<WsDocument> m_mixerDocument;
    const std::shared_ptr<WsChannelController> m_channelController;
    WsSplitPointView* m_splitPointView = nullptr;  // lives with its tab
    Tab m_libraryTab;
    Tab m_attributesTab;
    Tab m_midiInputTab;
    Tab m_layersTab;
    Tab m_midiOutputTab;
    QMap<WsChannelType, int> m_tabSelection;
    std::vector<Observation> m_inspectorObservations;
};
