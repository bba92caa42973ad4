// A concert whose project is open in the engine framework, for tests of channels. It has a patch, which is played.
#pragma once

#include <gtest/gtest.h>

#include <QEventLoop>
#include <QTimer>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mixer/Models/WsChannelAlias.h"
#include "corvina/Source/Mixer/Models/WsConcreteChannel.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/registerClasses.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/model/application/UserSettings.h"

// Builds a document in memory with one patch that is current in the engine, so that a test can add
// channels and look at how the mixer treats them. The members create the document and its patch
// first, then the constructor opens an empty project in it and selects the patch. Channels are
// made by the mixer model and then handed to a node.
inline namespace corvina_tests {

struct OpenConcert {
    OpenConcert()
    {
        registerClasses();
        UserSettings::standard().registerDefaults(
            {{"fadeOutInactivePatches", 5}, {"FactoryDefaultCST_Inst", "Electric Piano.cst"}});
        // The document opens a project from bytes, so an empty one is made only to be written out,
        // and is deleted before its data is opened.
        const auto project = PnDocumentCreate();
        const auto empty = PnDocumentGetData(project);
        PnDocumentDelete(project);
        const QByteArray data(reinterpret_cast<const char*>(empty.data()), qsizetype(empty.size()));
        EXPECT_TRUE(document.openPelionDocument(data, {}));
        mixer()->concertDidChange();
        select(patch);
    }

    std::shared_ptr<WsMixerModel> mixer() const { return document.mixerModel(); }
    std::shared_ptr<WsPatch> addPatch(const QString& name)
    {
        const auto patch = WsPatch::patchWithNameAndDocument(name, &document);
        document.concert()->addPatch(patch);
        return patch;
    }
    void select(const std::shared_ptr<WsAbstractNode>& node)
    {
        document.corvinaEngine()->setCurrentNode(node->engineNode());
    }
    std::shared_ptr<WsAbstractChannel> add(WsChannelType type, const std::shared_ptr<WsAbstractNode>& node) const
    {
        const auto channel = mixer()->createChannelWithType(type);
        node->addChannelInteractively(channel, false);
        return channel;
    }
    std::shared_ptr<WsAbstractChannel> addAux(const std::shared_ptr<WsAbstractNode>& node, int bus) const
    {
        const auto aux = add(WsChannelType::Aux, node);
        aux->setInputIndexIsBus(bus, true);
        return aux;
    }
    // What comes now is another action of the user, for undo.
    static void endAction()
    {
        // The second timer is started from within the first, so events that were already waiting
        // get their turn before the loop quits.
        QEventLoop loop;
        QTimer::singleShot(0, &loop, [&] { QTimer::singleShot(0, &loop, &QEventLoop::quit); });
        loop.exec();
    }

    // The order matters: undo and patch are initialised from document, and all three before the
    // constructor's body runs.
    WsDocument document;
    UndoManager& undo = *document.undoManager();
    std::shared_ptr<WsPatch> patch = addPatch("Piano");
};

}  // namespace corvina_tests
