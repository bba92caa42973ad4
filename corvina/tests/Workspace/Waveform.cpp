// The waveform: its pages, their painting, and the control on the stage.
#include <gmock/gmock.h>

#include "corvina/Source/Mappings/Lists/WsMarkerLookup.h"
#include "corvina/Source/Workspace/Controls/Waveform/WsPLooperController.h"
#include "corvina/Source/Workspace/Controls/Waveform/WsPLooperPlugin.h"
#include "corvina/tests/Workspace/ConcertWithLayout.h"
#include "platform/testing/Benchmark.h"

namespace {

using testing::ElementsAre;

struct Sound : KxDSPWaveformDrawingProtocol {
    // In seconds, or with `beatsPerBar` in beats.
    explicit Sound(float length, int beatsPerBar = 0) : m_length(length), m_beatsPerBar(beatsPerBar) {}
    float length() const override { return m_length; }
    bool isUsingBeats() const override { return m_beatsPerBar > 0; }
    int measureNumberForBeat(float beat) const override { return int(std::floor(beat / float(m_beatsPerBar))); }

private:
    const float m_length;
    const int m_beatsPerBar;
};

// The place of the first pixel in a row that `matches`, as a part of the width; -1 without one.
template <typename Matches>
double firstIn(const QImage& page, int row, Matches matches)
{
    for (int x = 0; x < page.width(); ++x)
        if (matches(page.pixel(x, row)))
            return double(x) / page.width();
    return -1;
}

}  // namespace

TEST(LoopPages, cutALoopSoThatItsEndMeetsItsStart)
{
    LoopPages pages;
    const auto starts = [&](double position, double length, bool isNew, bool isRecording = false) {
        std::vector<double> painted;
        for (const auto& page : pages.advance(position, length, isNew, isRecording))
            if (page)
                painted.push_back(page->start);
        return painted;
    };
    EXPECT_THAT(starts(22, 25, true), ElementsAre(15, 0)) << "behind 25 the loop begins anew";
    EXPECT_NEAR(pages.percent(), 0.2, 1e-9);
    EXPECT_THAT(starts(23, 25, false), ElementsAre()) << "it only scrolls";
    EXPECT_THAT(starts(1, 25, false), ElementsAre(-5, 5)) << "the loop has begun anew";
    EXPECT_THAT(starts(10, 25, false), ElementsAre(15)) << "the next page has become the current one";
    EXPECT_THAT(pages.order(), ElementsAre(1, 0));
    EXPECT_THAT(starts(21, 28, true), ElementsAre(15, -3));
    EXPECT_THAT(starts(1, 4, true), ElementsAre(-2, 2));
    EXPECT_EQ(pages.duration(), 4);
    EXPECT_THAT(starts(12, 12, true, true), ElementsAre(5, 15)) << "a first take has no start behind its end";
    EXPECT_THAT(starts(12.5, 12.5, false, true), ElementsAre(5, 15)) << "its end has moved in both pages";
    EXPECT_THAT(starts(17, 17, false, true), ElementsAre(5, 15));
}

TEST(TapeMachine, paintsThePeaksFromTheBottomUp)
{
    WsPLTapeMachine machine;
    machine.setColor(Qt::white);
    machine.setHideRuler(true);
    std::vector<KxDSPWaveViewData> points(100);
    points[25] = {-0.5F, 1};
    const Sound sound(20);
    machine.setWaveFormData(points, &sound);
    const auto page = machine.textureFromBeatToBeatOfSize(2, 12, {100, 200});
    const auto isWave = [&](int row) { return page.pixel(25, row) == machine.waveformColor().rgb(); };
    EXPECT_TRUE(isWave(195));
    EXPECT_TRUE(isWave(55)) << "the first row is the lowest";
    EXPECT_FALSE(isWave(45));
    EXPECT_EQ(page.pixelColor(50, 195), QColor(Qt::white));
}

TEST(TapeMachine, showsMarkersAtTheirOwnPlacesOnBothSidesOfTheSeam)
{
    WsPLTapeMachine machine;
    machine.setColor(QColor(0, 80, 160));
    const Sound sound(20);
    machine.setMarkerLookup(
        std::make_shared<WsMarkerLookup>(std::vector<KxDSPMarker> {{"Verse", 0, 2}, {"Chorus", 0, 12}}, false, 20.0F));
    const auto regionBegins = [&](double start) {
        machine.setWaveFormData({}, &sound);
        const auto page = machine.textureFromBeatToBeatOfSize(start, start + 10, {1000, 100});
        const int row = 10;  // the line runs across the tape
        return firstIn(page, row, [](QRgb pixel) { return pixel == qRgb(255, 255, 255); });
    };
    EXPECT_NEAR(regionBegins(1), 0.1, 0.002);
    EXPECT_NEAR(regionBegins(-1), 0.3, 0.002);
    EXPECT_NEAR(regionBegins(15), 0.7, 0.002) << "behind the seam";
}

TEST(TapeMachine, showsASectionBehindThousandsOfMarkersWithoutWaitingForTheirNames)
{
    WsPLTapeMachine machine;
    machine.setColor(QColor(0, 80, 160));
    const Sound sound(20);
    constexpr int count = 65'536;
    std::vector<KxDSPMarker> markers;
    for (int i = 0; i < count; ++i)
        markers.push_back({std::string(1000, 'a'), 0, double(i) / count});
    markers.push_back({"Chorus", 0, 5});
    machine.setMarkerLookup(std::make_shared<WsMarkerLookup>(markers, false, 20.0F));
    machine.setWaveFormData({}, &sound);
    QImage page;
    EXPECT_LT(timeOf([&] { page = machine.textureFromBeatToBeatOfSize(0, 10, {1000, 100}); }), std::chrono::seconds(5));
    EXPECT_EQ(page.pixelColor(500, 10), QColor(Qt::white));
}

TEST(TapeMachine, drawsALongTickWhereABarBegins)
{
    WsPLTapeMachine machine;
    machine.setColor(Qt::white);
    const auto longTicks = [&](const Sound& sound) {
        machine.setWaveFormData({}, &sound);
        const auto page = machine.textureFromBeatToBeatOfSize(0.5, 10.5, {1000, 200});
        std::vector<double> times;
        for (int x = 0; x < page.width(); ++x)
            if (page.pixelColor(x, page.height() - 1) == QColor(128, 128, 128))
                times.push_back(0.5 + x / 100.0);
        return times;
    };
    EXPECT_THAT(longTicks(Sound(24, 3)), ElementsAre(3, 6, 9));
    EXPECT_THAT(longTicks(Sound(24, 4)), ElementsAre(4, 8));
    EXPECT_THAT(longTicks(Sound(24)), ElementsAre(5, 10));
}

TEST(TapeMachine, aVeryShortLoopTakesNoLongerThanOthers)
{
    WsPLTapeMachine machine;
    machine.setColor(Qt::white);
    const std::vector<KxDSPWaveViewData> points(1600, {-0.3F, 0.4F});
    for (const float length : {0.00002F, 0.5F, 20.0F}) {
        const Sound sound(length);
        const double duration = std::min(double(length), LoopPages::longestPage);
        const auto time = timeOf([&] {
            for (int i = 0; i < 30; ++i) {
                machine.setWaveFormData(points, &sound);
                machine.textureFromBeatToBeatOfSize(duration / 2, duration * 1.5, {1600, 300});
            }
        });
        reportTime("A second of recording on a large waveform", time, std::chrono::milliseconds(300));
    }
}

struct Waveform : testing::Test, ConcertWithLayout {
    const std::shared_ptr<WsPLooperPlugin> control = addControl<WsPLooperPlugin>({20, 40, 48, 12});
};

TEST_F(Waveform, withoutAPlugInTheTapeIsEmpty)
{
    stage().reshapeWithSize({1280, 800});
    document.corvinaEngine()->corvinaConfiguration().update(WsCorvinaConfiguration::PatchChange);
    stage().calculate();
    const auto& item = control->looperItem();
    EXPECT_TRUE(item.tapeTextures[0] && item.tapeTextures[1]);
    EXPECT_THAT(item.tapeOrder, ElementsAre(0, 1));
}

TEST_F(Waveform, keepsItsRulerWithTheLayoutAndTakesItBack)
{
    const auto inspector = std::static_pointer_cast<WsPLooperController>(control->controller());
    endAction();
    inspector->setHideRuler(true);
    EXPECT_EQ(undo.undoActionName(), "Hide Ruler");
    EXPECT_TRUE(manager.loadData(manager.saveData()));
    const auto read = std::dynamic_pointer_cast<WsPLooperPlugin>(stage().selectableViewItems().front());
    ASSERT_TRUE(read);
    EXPECT_TRUE(read->hideRuler());
    endAction();
    read->setHideRuler(false);
    EXPECT_EQ(undo.undoActionName(), "Show Ruler");
    undo.undo();
    EXPECT_TRUE(read->hideRuler());
}
