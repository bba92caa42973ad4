// A document with an empty layout whose stage shows in a window of its own. For tests of what the stage draws.
#pragma once

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Workspace/Standard/Workspace/Drawing/WsStageView.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "corvina/Source/registerClasses.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/Screen.h"

inline namespace corvina_tests {

class ShownStage : public testing::Test {
protected:
    ShownStage()
    {
        registerClasses();
        manager().loadData();
    }
    ~ShownStage() override { document.close(); }

    WsWorkspaceManager& manager() { return *document.workspaceManager(); }
    WsStandardWorkspace& stage() { return *manager().standardWorkspace(); }

    void show(const QSize& size = {560, 350})
    {
        view.resize(size);
        view.move(0, 0);
        view.show();
        ASSERT_TRUE(eventually([&] { return stage().frameCount() > 0 && stage().viewBoundsRect().size() == size; }));
        settle();
    }
    // Returns when all that was asked for so far has been calculated and drawn.
    void settle()
    {
        deliverEvents();
        stage().drawFromResize(false);
        stage().calculate();
        stage().drawFromResize(false);
    }
    void setMode(WsWindowMode mode)
    {
        stage().viewState()->setWindowMode(mode);
        stage().setViewSize(stage().trueViewSize());
        settle();
    }
    QImage screen() { return view.screen()->grabWindow(0, 0, 0, view.width(), view.height()).toImage(); }

    WsDocument document;
    WsStageView view {&document};
};

}  // namespace corvina_tests
