// What a concert costs grows at most in proportion to its patches: 120 more of them add no more to a large one than to
// a small one. Times are processor time of the main thread, as waiting for disks and instruments would hide a part of
// them.
#include <gtest/gtest.h>

#include <QProcess>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/registerClasses.h"
#include "platform/base/Clock.h"
#include "platform/model/application/EngineServices.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Screen.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

const bool isBenchmark = std::getenv("CORVINA_BENCHMARKS");

struct Costs {
    double opening = 1e9, saving = 1e9, patchChange = 1e9;  // milliseconds
    double memory = 1e9;                                    // megabytes
};

double processorTimeOf(const auto& work)
{
    const uint64_t start = threadNanoseconds();
    work();
    return double(threadNanoseconds() - start) / 1e6;
}

struct LargerConcerts : testing::Test {
    LargerConcerts()
    {
        installEngineServices();
        WsPreferences::initialize();
        registerClasses();
    }

    QString write(int numPatches) const
    {
        const auto path = QString::fromStdString(folder.path() / "Large.concert");
        const auto templates = QCoreApplication::applicationDirPath() + "/templates";
        const EnvironmentVariable effects("LV2_PATH", "/usr/lib/lv2:/usr/local/lib/lv2");
        EXPECT_EQ(QProcess::execute(templates, {"--large", path, QString::number(numPatches)}), 0);
        return path;
    }

    // The least of several rounds: the first one also pays for what is kept for the next concert.
    Costs costsOf(int numPatches)
    {
        const auto path = write(numPatches);
        Costs costs;
        const auto take = [](double& least, double cost) { least = std::min(least, cost); };
        for (int round = 0; round < (isBenchmark ? 4 : 1); ++round) {
            const AlertAnswer missingEffects("OK");  // tests know no plug-ins
            const double before = megabytesAllocated();
            WsDocument* concert = nullptr;
            take(costs.opening,
                processorTimeOf([&] { concert = documents.openDocumentWithContentsOfURLDisplay(path, true); }));
            if (!concert)
                throw std::runtime_error("The concert cannot be opened");
            take(costs.memory, megabytesAllocated() - before);
            for (int save = 0; save < 5; ++save) {
                take(costs.saving, processorTimeOf([&] {
                    EXPECT_TRUE(concert->saveToURLForSaveOperation(path, WsDocument::SaveOperation::Save));
                }));
            }
            settle();  // what follows a save is no part of a patch change
            for (int patch = 1; patch < 10; ++patch) {
                take(costs.patchChange, processorTimeOf([&] {
                    concert->setCurrentNode(concert->concert()->getPatchAtIndex(patch));
                    QCoreApplication::processEvents();
                }));
            }
            concert->close();
        }
        return costs;
    }

    const TemporaryFolder folder;
    WsDocumentController documents;
};

}  // namespace

TEST_F(LargerConcerts, costNoMoreForEachFurtherPatch)
{
    const int few = 10, step = isBenchmark ? 120 : 10, some = few + step;
    const auto ofFew = costsOf(few), ofSome = costsOf(some), ofMany = costsOf(some + step);
    const auto report = [&](const std::string& what, double Costs::*cost, const char* unit) {
        // For errors of measuring, and as the processor's caches hold less of a large concert.
        constexpr double allowance = 0.25;
        const auto text = what + ": what " + std::to_string(step) + " patches add to " + std::to_string(some)
            + ", at most as to " + std::to_string(few);
        reportFigure(
            text.c_str(), ofMany.*cost - ofSome.*cost, unit, ofSome.*cost - ofFew.*cost + allowance * ofSome.*cost);
    };
    report("Opening", &Costs::opening, "ms");
    report("Saving", &Costs::saving, "ms");
    report("A patch change", &Costs::patchChange, "ms");
    report("Memory", &Costs::memory, "MB");
}
