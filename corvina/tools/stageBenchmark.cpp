// What an empty stage in a window costs: while nothing changes, for a frame, and to open and close. It needs a display.
//
//     cmake --build --preset release --target stageBenchmark && xvfb-run build/release/corvina/stageBenchmark
#include <QApplication>
#include <QElapsedTimer>
#include <QEventLoop>
#include <QTimer>
#include <cstdio>
#include <ctime>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Workspace/Standard/Workspace/Drawing/WsStageView.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/registerClasses.h"
#include "platform/model/application/UserSettings.h"

namespace {

void runEventLoop(int milliseconds)
{
    QEventLoop loop;
    QTimer::singleShot(milliseconds, &loop, &QEventLoop::quit);
    loop.exec();
}

// Of all threads, in per cent of a core.
double loadWhileIdle()
{
    constexpr int seconds = 5;
    const auto before = std::clock();
    runEventLoop(seconds * 1000);
    return 100.0 * double(std::clock() - before) / CLOCKS_PER_SEC / seconds;
}

template <typename Work>
double millisecondsEach(int rounds, Work work)
{
    QElapsedTimer timer;
    timer.start();
    for (int round = 0; round < rounds; ++round)
        work();
    return double(timer.elapsed()) / rounds;
}

}  // namespace

int main(int argc, char** argv)
{
    const QApplication application(argc, argv);
    registerClasses();
    UserSettings::standard().registerDefaults({{"WantsMultisample", true}, {"MultisampleSamples", 4}});
    WsDocument document;
    auto& manager = *document.workspaceManager();
    WsStageView view(&document);
    view.resize(1280, 800);
    view.show();
    if (!manager.loadData() || !view.prepareOpenGL())
        return 1;

    const auto stage = [&] { return manager.standardWorkspace(); };
    const auto open = [&] {
        manager.loadData();
        while (stage()->frameCount() == 0)
            runEventLoop(1);
    };
    std::printf("opening and closing: %.1f ms\n", millisecondsEach(10, open));
    std::printf("a frame: %.1f ms\n", millisecondsEach(10, [&] { stage()->drawFromResize(true); }));

    runEventLoop(3000);  // the view draws twice more after its window has changed
    const int frames = stage()->frameCount();
    const double running = loadWhileIdle();
    stage()->stopDrawing();
    std::printf("Benchmark: Frames of an idle stage: %d frames of 0\n", stage()->frameCount() - frames);
    std::printf("Benchmark: An idle stage, of a core: %.2f %% of 0.3\n", running - loadWhileIdle());
    document.close();
}
