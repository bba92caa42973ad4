/*
 * Measures how long it takes to find 100 content packs below a temporary machine folder and to
 * list those with channel strips.
 */
#include "pelionloopbrowser/Packs/DfVelvoManager.h"
#include "pelionloopbrowser/tests/LoopLibrary.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/testing/Benchmark.h"

// Both hold up the main thread: the one at the start of the program, the other when a channel strip is selected.
TEST(SpeedOfPacks, With100OfThem)
{
    const LoopLibrary loops;
    QVariantMap registry;
    for (int pack = 0; pack < 100; ++pack) {
        const auto library = loops.home.machine()
            + QString("/Brimble Content/Maker %1/Pack %2/Instrument Library").arg(pack % 10).arg(pack);
        for (const char* strip : {"Keys/Soft", "Keys/Hard", "Pads/Warm", "Pads/Cold", "Bass/Deep"})
            OwnHome::write(library + "/Track Settings/Software/" + strip + ".cst");
        // Every second pack is in the registry as well as in the folders; the count of 100 below
        // shows that none is listed twice.
        if (pack % 2)
            registry[QString("Pack %1").arg(pack)] = QVariantMap {{"Instrument Library", library}};
    }
    OwnHome::write(
        loops.home.machine() + "/Brimble/Package Registry.plist", writePropertyList(registry, PropertyListFormat::Xml));

    // LoopLibrary has dropped the shared manager, so this call builds it. Any earlier use would
    // take the search out of the measured time.
    reportTime("Finding 100 content packs", timeOf([] { DfVelvoManager::sharedVelvoManager(); }), Milliseconds(100));
    auto& packs = DfVelvoManager::sharedVelvoManager();
    reportTime("Listing those with channel strips",
        timeOf([&] { EXPECT_EQ(packs.sortedInstrumentLibrariesForTrackType("Software").size(), 100); }),
        Milliseconds(20));
}
