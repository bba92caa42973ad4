/*
 * Checks which tuning is heard when a patch is chosen, and what happens with missing presets and
 * unknown modes. Tunings are set on the engine nodes of a set and its patches; changeTo chooses a
 * node, and the resulting cents are read from the project's song. The tuning of the whole band is
 * separate: a global detune that is taken from the preferences when the document becomes main.
 */
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Engine/WsTuningEngine.h"
#include "corvina/Source/Patchlist/Inspectors/NodeTuning.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/Source/registerClasses.h"
#include "corvina/tests/Engine/MappedConcert.h"
#include "pelionpro/core/Tuning/PnTuning.h"
#include "platform/base/Log.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/model/archives/KeyedUnarchiver.h"

namespace {

struct Tuning : testing::Test, MappedConcert {
    // The detune is not part of the document, so it has to go back to 0 for the tests that follow.
    ~Tuning() override { PnAudioSetGlobalDetune(0); }
    float centsOf(size_t key) const { return PnSong_GetTuning(document.pelionDocument())->cents[key]; }
};

}  // namespace

TEST_F(Tuning, isThatOfTheNearestNodeWithOne)
{
    const auto set = make<WsSet>(&document);
    document.concert()->addPatch(set);
    const auto own = WsPatch::patchWithNameAndDocument("Own", &document);
    const auto same = WsPatch::patchWithNameAndDocument("Same", &document);
    set->addPatch(own);
    set->addPatch(same);
    auto& ofSet = *set->engineNode()->tuning();
    ofSet.setTuningMode(WsTuningEngine::Preset);
    ofSet.setPresetFilename("Quarter-Comma Meantone");
    // Keys count from C, so 2 is D. A pure third has 386.31 cents, 13.69 less than the equal 400,
    // which is what F sharp (66) is checked for.
    ofSet.setPresetRootKey(2);
    auto& ofPatch = *own->engineNode()->tuning();
    ofPatch.setTuningMode(WsTuningEngine::User);
    // Each key gets its own number as cents, so 62 has 62 % 12 = 2 and 71 has 11.
    for (size_t key = 0; key < 12; ++key)
        ofPatch.setUserForKey(float(key), key);

    changeTo(same);
    EXPECT_NEAR(centsOf(62), 0, 0.01);
    EXPECT_NEAR(centsOf(66), -13.69, 0.01) << "a pure third above D";
    changeTo(own);
    EXPECT_EQ(centsOf(62), 2);
    EXPECT_EQ(centsOf(71), 11);
    changeTo(patch);
    EXPECT_EQ(centsOf(66), 0) << "a concert without a tuning is equal tempered";

    // The inspector makes the table that is heard the patch's own.
    changeTo(same);
    NodeTuning inspector(&document, [this] { return document.currentNode(); });
    inspector.copyPresetTuningToUserTuning();
    EXPECT_NEAR(same->engineNode()->tuning()->user(6), -13.69, 0.01);

    LogCapture log;
    // A preset that is not found sounds equal, but its name is kept. The 0 also shows that the
    // copy above filled the patch's own table without switching the patch to it.
    ofSet.setPresetFilename("Lost");
    changeTo(same);
    EXPECT_EQ(centsOf(66), 0);
    EXPECT_NE(log.take().find("\"Lost\""), std::string::npos);
    EXPECT_EQ(ofSet.presetFilename(), "Lost");
}

TEST_F(Tuning, isEqualUntilAPresetIsChosen)
{
    LogCapture log;
    NodeTuning inspector(&document, [this] { return document.currentNode(); });
    inspector.setTuningMode(WsTuningEngine::Preset);
    changeTo(patch);
    EXPECT_EQ(inspector.presetFilename(), "Equal Temperament");
    EXPECT_EQ(log.take(), "");
}

TEST_F(Tuning, isEqualWhenAFileHasAnUnknownMode)
{
    registerClasses();
    const auto record = make<WsTuningEngine>();
    record->setTuningMode(9);
    LogCapture log;
    const auto data = KeyedArchiver::archivedData(variantOf(record));
    const auto again = objectIn<WsTuningEngine>(KeyedUnarchiver::unarchivedObject(data));
    ASSERT_TRUE(again);
    EXPECT_EQ(again->tuningMode(), WsTuningEngine::EqualTempered);
    EXPECT_NE(log.take(), "");
}

TEST_F(Tuning, ofTheBandIsThatOfThePreferences)
{
    UserSettings::standard().setValue(37, "globalTuning");
    document.documentDidBecomeMain();
    EXPECT_EQ(configuration.globalTuning(), 37);
    EXPECT_EQ(PnAudioGetGlobalDetune(), 37);
    // This lasts until the document becomes main again, when the preference of 37 is read anew.
    configuration.setGlobalTuning(-100);
    EXPECT_EQ(PnAudioGetGlobalDetune(), -100);
    document.documentDidResignMain();
    document.documentDidBecomeMain();
    EXPECT_EQ(PnAudioGetGlobalDetune(), 37);
    UserSettings::standard().remove("globalTuning");
    document.documentDidResignMain();
}
