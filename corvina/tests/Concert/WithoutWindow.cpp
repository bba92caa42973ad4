// A concert whose document has neither files nor windows. This test links only the concert's own library.
#if defined(QT_WIDGETS_LIB)
#error "The concert's library links widgets, which belong to corvina_source."
#endif

#include <gtest/gtest.h>

#include <unordered_map>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Engine/WsLayoutProxyEngine.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mixer/Models/WsConcreteChannel.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "corvina/Source/Models/registerConcertClasses.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "pelionpro/core/Strips/PnStrip.h"

namespace {

// The least that a concert needs of its document: a project, an engine, a mixer, a hardware setup,
// a layout node and the table from engine nodes to nodes. Members that need no finished document
// are made by their initializers, and the constructor's body connects them. Functions that concern
// windows, files or the state of being changed do nothing or return an empty value.
class ConcertAlone : public ConcertDocument {
public:
    ConcertAlone()
    {
        registerConcertClasses();
        // Opens the new project with its own data, so no file is needed.
        PnDocumentOpen(PnDocumentGetData(m_project), {}, m_project);
        m_engine->corvinaConfiguration().setPelionDocument(m_project);
        m_engine->setDefaultsNode(make<WsLayoutProxyEngine>());
        m_layout = make<WsLayoutProxy>(this);
        m_mixer->setDocument(this);
        // The concert is made after the project, the engine's defaults node, the layout and the
        // mixer's document are in place, since it can ask this document for them.
        m_concert = make<WsConcert>(this);
        // concert() returns null until the line above has run, so the mixer is told only now.
        m_mixer->concertDidChange();
        // The cast is not checked: it relies on a concert's engine node being a WsFolderEngine.
        m_engine->setConcertNode(std::static_pointer_cast<WsFolderEngine>(m_concert->engineNode()));
    }
    ~ConcertAlone() override
    {
        // The engine stops first, while everything that it may use still exists. The mixer, the
        // concert and the layout then lose their pointer to this document, because others can
        // share them and they may outlive it.
        m_engine->exit();
        m_mixer->setDocument(nullptr);
        m_concert->setDocument(nullptr);
        m_layout->setDocument(nullptr);
        // Gives up the concert before its project is closed and deleted. The remaining members go
        // after this body, in reverse order of declaration.
        m_concert.reset();
        PnDocumentClose(m_project);
        PnDocumentDelete(m_project);
    }

    std::shared_ptr<WsPatch> addPatch(const QString& name)
    {
        const auto patch = WsPatch::patchWithNameAndDocument(name, this);
        m_concert->addPatch(patch);
        return patch;
    }

    const std::shared_ptr<WsConcert>& concert() const override { return m_concert; }
    const std::shared_ptr<WsMixerModel>& mixerModel() const override { return m_mixer; }
    const std::shared_ptr<WsCorvinaEngine>& corvinaEngine() const override { return m_engine; }
    const std::shared_ptr<WsHardwareSetup>& hardwareSetup() const override { return m_setup; }
    const std::shared_ptr<WsLayoutProxy>& layoutProxyNode() const override { return m_layout; }
    QList<Key> screenControls() const override { return {}; }
    PNDOCUMENT pelionDocument() const override { return m_project; }
    void setPanLaw(int) override {}
    QObject* commandTarget() const override { return nullptr; }
    // The engine decides which node is current, and the table translates it. The result is null if
    // the engine's node has no entry.
    std::shared_ptr<WsAbstractNode> currentNode() const override { return nodeFromEngineNode(m_engine->currentNode()); }
    void nodesWillBeAdded(const QList<std::shared_ptr<WsAbstractNode>>&) override {}
    void nodesWillBeDeleted(const QList<std::shared_ptr<WsAbstractNode>>&) override {}
    void setNodeForEngineNode(
        const std::shared_ptr<WsAbstractNode>& node, const std::shared_ptr<WsNodeEngine>& twin) override
    {
        // A second call for the same twin replaces the node. The table shares ownership of both,
        // so an entry keeps them alive until removeEngineNode() is called or the document goes.
        m_nodes[twin] = node;
    }
    void removeEngineNode(const std::shared_ptr<WsNodeEngine>& twin) override { m_nodes.erase(twin); }
    std::shared_ptr<WsAbstractNode> nodeFromEngineNode(const std::shared_ptr<WsNodeEngine>& twin) const override
    {
        const auto found = m_nodes.find(twin);
        return found == m_nodes.end() ? nullptr : found->second;
    }
    void setDirty(bool) override {}
    void setHalfDirty(bool) override {}
    bool willPostNotifications() const override { return true; }

private:
    PNDOCUMENT m_project = PnDocumentCreate();
    std::unordered_map<std::shared_ptr<WsNodeEngine>, std::shared_ptr<WsAbstractNode>> m_nodes;
    std::shared_ptr<WsCorvinaEngine> m_engine = make<WsCorvinaEngine>();
    // Gets `this` while the mixer, the layout and the concert are not constructed yet, so its
    // constructor must not ask the document for them.
    std::shared_ptr<WsHardwareSetup> m_setup = make<WsHardwareSetup>(this);
    std::shared_ptr<WsMixerModel> m_mixer = make<WsMixerModel>();
    std::shared_ptr<WsLayoutProxy> m_layout;
    std::shared_ptr<WsConcert> m_concert;
};

// The choice is made in the engine and read back through the document's table. With two patches, a
// document that gave the same answer each time would fail in one of the rounds.
TEST(ConcertWithoutWindow, playsThePatchThatIsChosen)
{
    ConcertAlone document;
    const auto piano = document.addPatch("Piano");
    const auto organ = document.addPatch("Organ");
    for (const auto& patch : {piano, organ}) {
        document.corvinaEngine()->setCurrentNode(patch->engineNode());
        EXPECT_EQ(document.currentNode(), patch);
    }
}

TEST(ConcertWithoutWindow, givesANewChannelAStripAndUndoesChangesOfIt)
{
    ConcertAlone document;
    const auto patch = document.addPatch("Piano");
    const auto channel = document.mixerModel()->createChannelWithType(WsChannelType::Instrument);
    patch->addChannelInteractively(channel, false);
    // The strip is looked up in the project itself, by the number that the channel has after it
    // was added.
    EXPECT_TRUE(PnStripExists(document.pelionDocument(), channel->instID()));

    patch->setName("Grand");
    // One undo takes back the renaming alone, as the name from before it shows.
    document.undoManager()->undo();
    EXPECT_EQ(patch->name(), "Piano");
}

}  // namespace
