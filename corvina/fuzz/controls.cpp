// Pastes the input as copied screen controls, adds it as a grouped control, and has the stage calculate them.
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Workspace/Palette/GroupedControl.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "corvina/fuzz/Application.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "platform/base/Log.h"
#include "platform/base/MainThread.h"
#include "platform/model/fuzz/PropertyListMutator.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// A concert without controls, in layout mode.
struct Stage {
    Stage()
    {
        // This project exists just to supply the bytes of an empty one, from which the document
        // opens its own.
        const auto project = PnDocumentCreate();
        const auto empty = PnDocumentGetData(project);
        PnDocumentDelete(project);
        document.openPelionDocument({reinterpret_cast<const char*>(empty.data()), qsizetype(empty.size())}, {});
        // workspace() dereferences what the manager returns without a check, so it is first used
        // after the data is loaded.
        document.workspaceManager()->loadData();
        workspace().viewState()->setWindowMode(WsWindowMode::Layout);
    }

    WsStandardWorkspace& workspace() { return *document.workspaceManager()->standardWorkspace(); }
    void calculateAndClear()
    {
        // The first calculation is the one under test. The second, after the removal, lets the
        // workspace catch up with being empty, so that the next controls meet the same stage.
        workspace().calculate();
        mainThread.run();
        workspace().removeItems(workspace().selectableViewItems());
        workspace().cleanupPlugins();
        workspace().calculate();
        // The stage lives as long as the process, so the undo history would otherwise grow with
        // each input.
        document.undoManager()->removeAllActions();
        mainThread.run();
    }

    // Declared before `document`, so that it is in place while the document is constructed. What
    // is sent to the main thread waits for run().
    ManualMainThread mainThread;
    WsDocument document;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    startApplication();
    const LogCapture quiet;
    static auto& stage = *new Stage;
    const QByteArray copy(reinterpret_cast<const char*>(data), qsizetype(size));
    // Pastes the same bytes twice, once with new identities and once with those in the data, so
    // the second pass can meet controls from the first.
    for (const bool retainIdentity : {false, true})
        stage.workspace().addObjectsFromEncodedDataRetainIdentity(copy, retainIdentity);
    stage.calculateAndClear();

    static const TemporaryFolder groups;
    // The file is written over for each input, while its folder and name stay the same.
    groups.write("Knobs.mob/Object.mobData", {reinterpret_cast<const char*>(data), size});
    for (const auto& group : GroupedControl::inFolder(QString::fromStdString(groups.path()), false)) {
        // The workspace takes the control from the dragged data, as with a drag from the palette.
        // The data is cleared afterwards, so that it does not remain for the next group or input.
        stage.workspace().setDraggingPlist(group.creation);
        stage.workspace().createItemAtLocationInShelf({300, 200});
        stage.workspace().setDraggingPlist({});
    }
    stage.calculateAndClear();
    return 0;
}
