// How long it takes to save a project that has not changed, and to let many strips fall asleep.
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/tests/SquareInstrument.h"
#include "pelionpro/core/tests/Stage.h"
#include "platform/testing/Benchmark.h"

// The first save runs before any timing, so the timed one finds the samples already stored and the
// project unchanged.
TEST(ProjectSpeed, threeThousandSamplesCostLittleWhenNothingHasChanged)
{
    Stage stage;
    const auto library = stage.folder.path() / "library";
    CSamplerInst instrument(false);
    for (int i = 0; i < 3000; ++i)
        addSample(instrument, writeSound(library / ("Sample " + std::to_string(i) + ".wav"), std::vector<float>(500, 0.1F)));
    const CFileRef file((library / "Large.ovt").c_str());
    ASSERT_EQ(instrument.Save(&file), 0);
    const int32_t piano = stage.addSampler(0);
    ASSERT_EQ(PnPlugInLoadFile(stage.document, piano, 0, std::string(file)), 0);
    PnApplicationWaitForInstruments();
    // With these flags the save has to deal with the instrument and its 3,000 samples as well as
    // the strips.
    for (const auto flag : {kPnIsProject, kPnCopiesInstruments, kPnCopiesSamples})
        PnDocumentSetFlag(stage.document, flag, true);
    const auto concert = stage.folder.path() / "Show/Show.concert";
    // Preparing fills the token that concluding needs, so the two calls belong together and in
    // this order.
    const auto save = [&] {
        PnSaveToken token;
        ASSERT_EQ(PnDocumentPrepareSave(stage.document, kPnSave, concert, token), 0);
        ASSERT_EQ(PnDocumentConcludeSave(stage.document, true, token), 0);
    };
    save();
    reportTime("Saving 3,000 samples that have not changed", timeOf(save), Milliseconds(500));
    // The bytes are taken before closing. Opening them at the same concert path rebuilds the
    // document, so the second measurement can't rely on what the first document still held in
    // memory.
    const auto data = PnDocumentGetData(stage.document);
    PnDocumentClose(stage.document);
    ASSERT_EQ(PnDocumentOpen(data, concert, stage.document), 0);
    PnApplicationWaitForInstruments();
    reportTime("The same when the project has been opened again", timeOf(save), Milliseconds(500));
}

TEST(ProjectSpeed, theStripsOfManyPatchesFallAsleepAtOnce)
{
    Stage stage;
    for (const int32_t type : {kPnInstStrip, kPnAudioStrip, kPnAuxStrip}) {
        for (int32_t index = 0; index < PnStripLimit(type); ++index)
            PnStripSetActive(stage.document, PnStripCreate(stage.document, type, index), false);
    }
    // The loop only marks the strips as inactive. The idle call is what gets timed, with the
    // strips of all three types waiting for it at once.
    reportTime("Putting 765 strips to sleep", timeOf([&] { PnApplicationIdle(stage.document); }), Milliseconds(100));
}
