/*
 * Draws knobs, faders, meters, pads, pedals, labels and other mixer controls and checks their
 * lights, moving parts and states by the colour of single pixels. One test runs a table of control
 * kinds through the normal, glow and outline passes; the others look at what is special to one
 * control. Probes are mostly points in a part's own space, carried to the picture by that part's
 * matrix. Items that share a creatorPtr count as the same control, so a later one replaces the
 * earlier.
 */
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextMixerLabel.h"
#include "corvina/tests/Workspace/Renderers/ControlStage.h"

using namespace controls;
using testing::Not;

namespace {

// Both places have their middle at (70, 44), so a control can be exchanged for another without
// moving the probes.
const QRectF square {55, 29, 30, 30};
const QRectF upright {66, 26, 8, 36};

// Angles start at twelve o'clock, which is why sine gives x and cosine gives y: 0 degrees is (0,
// radius) and 90 degrees is (radius, 0). The small default z lifts the point just above the dial.
glPoint3f onDial(float radius, float clockwiseDegrees, float z = 0.0001F)
{
    const float angle = clockwiseDegrees * measures::degrees;
    return {radius * std::sin(angle), radius * std::cos(angle), z};
}

// The ring spans 291 degrees in 32 steps with light 16 at the top. Light 0 is at -145.5 degrees,
// light 8 at -72.75 and light 32 at 145.5.
QColor ringLight(const ControlStage& stage, const QImage& picture, const WsRTCHKnob& knob, int light)
{
    return stage.colorAt(picture, knob.baseMatrix, onDial(0.00765F, float(light - 16) * 291 / 32));
}

// Each kind of mixer control, put on the stage after `change` has seen it.
using Change = std::function<void(WsRTMixerItem&)>;
struct Kind {
    const char* name;
    bool dims;
    bool glows;
    std::function<void(ControlStage&, const Change&)> put;
};

// The lambda keeps the concrete item type to itself, so controls of different types fit into one
// table. The change sees just the common base, and it runs before the put so that the stage gets
// the altered item.
template <typename Node>
Kind kind(const char* name, bool dims, bool glows, auto make)
{
    return {name, dims, glows, [=](ControlStage& stage, const Change& change) {
                auto item = make(stage);
                change(item);
                stage.put<Node>(item);
            }};
}

// The lambdas that use `narrow` capture it by value because they outlive this function; the places
// outside it need no capture.
std::vector<Kind> kinds()
{
    const QRectF narrow {62, 29, 16, 30};
    return {
        kind<WsRenderCHKnob>("Knob", true, true, [](auto& stage) { return stage.knob(square, 0.6F); }),
        kind<WsRenderRegularKnob>("RoundKnob", true, true, [](auto& stage) { return stage.knob(square, 0.6F); }),
        kind<WsRenderFader>("Fader", true, true, [](auto& stage) { return stage.fader(upright, 0.6F); }),
        kind<WsRenderLevelMeter>("Meter", true, false, [](auto& stage) { return stage.meter(upright, 0.6F, 0.3F); }),
        kind<WsRenderButton>("Button", true, false, [](auto& stage) { return stage.button(square, true); }),
        kind<WsRenderDrumPad>("DrumPad", true, false, [](auto& stage) { return stage.drumPad(square, 1); }),
        kind<WsRenderDrawbar>("Drawbar", false, false, [](auto& stage) { return stage.drawbar(upright, 0.4F); }),
        kind<WsRenderVUMeter>("VUMeter", false, false, [](auto& stage) { return stage.vuMeter(square, 0.6F); }),
        kind<WsRenderProgressIndicator>(
            "Progress", false, false, [](auto& stage) { return stage.progress(square, 0.6F); }),
        kind<WsRenderSModWheel>("Wheel", true, true, [=](auto& stage) { return stage.wheel(narrow, 0.6F); }),
        kind<WsRenderSExpressionPedal>(
            "FootPedal", true, true, [](auto& stage) { return stage.footPedal(square, 0.6F); }),
        kind<WsRenderSSustainPedal>("Sustain", true, true, [=](auto& stage) { return stage.sustain(narrow, 1); }),
        kind<WsRenderSStompBox>("FootSwitch", true, true, [=](auto& stage) { return stage.footSwitch(narrow, 1); }),
    };
}

double lightOf(const QImage& picture)
{
    double sum = 0;
    for (int y = 0; y < picture.height(); ++y)
        for (int x = 0; x < picture.width(); ++x)
            sum += qGray(picture.pixel(x, y));
    return sum;
}

}  // namespace

TEST(MixerRenderers, eachKindDimsGlowsAndIsOutlinedAsItShould)
{
    ControlStage stage({50, 24, 40, 40}, 4);
    // This knob is never drawn. It lends its creatorPtr to every item made in the loop, so each
    // put replaces the one before, and a single delete_ at the end clears the stage for the next
    // kind.
    const WsRTCHKnob identity;
    for (const Kind& kind : kinds()) {
        SCOPED_TRACE(kind.name);
        const auto put = [&](bool isDimmed, bool isSelected) {
            kind.put(stage, [&](WsRTMixerItem& item) {
                item.creatorPtr = identity.creatorPtr;
                item.drawDimmed = isDimmed;
                item.isSelected = isSelected;
            });
        };
        stage.renderer().renderMode = WsWindowMode::Edit;
        put(false, false);
        const QImage normal = stage.draw();
        EXPECT_GT(countPixels(normal, Not(IsBlack())), 1000);
        EXPECT_EQ(lightOf(stage.drawGlow()) > 0, kind.glows);
        EXPECT_EQ(lightOf(stage.drawOutlines()), 0);

        put(false, true);
        EXPECT_GT(countPixels(stage.drawOutlines(), IsAbout({0, 0.5F, 1})), 1000);
        // The outline changes its colour with the renderer's setting alone; the item is not put
        // again.
        stage.renderer().learnModeOutline = true;
        EXPECT_GT(countPixels(stage.drawOutlines(), IsAbout({1, 0.25F, 0.4F})), 1000);
        stage.renderer().learnModeOutline = false;

        put(true, false);
        const double dimmed = lightOf(stage.draw()) / lightOf(normal);
        // A kind that ignores dimming has to give exactly the same light as before. The lower
        // bound for the others makes sure that a dimmed control does not simply vanish.
        EXPECT_THAT(dimmed,
            kind.dims ? testing::Matcher<double>(testing::AllOf(testing::Gt(0.01), testing::Lt(0.6))) : testing::Eq(1));

        put(false, false);
        // The glow and outline passes have run since the first picture was taken, so any
        // difference would come from something they left behind.
        EXPECT_EQ(stage.draw(), normal) << "a pass has left OpenGL's state changed";
        stage.delete_(identity);
    }
}

TEST(MixerRenderers, knobTurnsItsPointerAndLightsItsRingClockwise)
{
    ControlStage stage;
    auto knob = stage.knob(square, 0.25F);
    stage.put<WsRenderCHKnob>(knob);
    const QImage before = stage.draw();
    // A value of 0.25 reaches light 0.25 * 32 = 8, so 8 is the last one lit and 9 the first unlit.
    // The pointer stands at the same angle, -72.75 degrees.
    EXPECT_THAT(ringLight(stage, before, knob, 8), IsAbout(blue));
    EXPECT_THAT(ringLight(stage, before, knob, 9), IsAbout({0x2C / 255.F, 0x33 / 255.F, 0x40 / 255.F}));
    EXPECT_THAT(stage.colorAt(before, knob.baseMatrix, onDial(0.0035F, -72.75F, 0.00245F)), IsAbout(blue));

    auto turned = stage.knob(square, 0.75F);
    turned.creatorPtr = knob.creatorPtr;
    // The ring's count ends at 32, so light 40 does not exist. Asking for it must not disturb the
    // real ones.
    turned.litLights.add(40);
    stage.put<WsRenderCHKnob>(turned);
    const QImage after = stage.draw();
    EXPECT_THAT(ringLight(stage, after, knob, 24), IsAbout(blue));
    EXPECT_THAT(ringLight(stage, after, knob, 25), IsDark());
    EXPECT_THAT(stage.colorAt(after, knob.baseMatrix, onDial(0.0035F, -72.75F, 0.00245F)), IsDark());
    EXPECT_THAT(stage.colorAt(after, knob.baseMatrix, onDial(0.0035F, 72.75F, 0.00245F)), IsAbout(blue));
}

TEST(MixerRenderers, dimmedKnobShowsOnlyItsFrontSurfacesAndNoLitLight)
{
    ControlStage stage;
    stage.background = {1, 1, 1, 1};
    // A value of 1 would light the whole ring, so the missing colour at light 8 below is due to
    // the dimming.
    auto knob = stage.knob(square, 1);
    knob.drawDimmed = true;
    stage.put<WsRenderCHKnob>(knob);
    const QImage picture = stage.draw();
    // Blended twice, the cap over its well would let only 49 % of the white through.
    EXPECT_GT(stage.colorAt(picture, knob.baseMatrix, {-0.002F, 0.002F, 0.002F}).red(), 0.7 * 255);
    EXPECT_LT(ringLight(stage, picture, knob, 8).saturation(), 20);
}

TEST(MixerRenderers, faderLightsFormOneBarThroughTheMiddleUpToTheCap)
{
    ControlStage stage;
    auto fader = stage.fader(upright, 0.8F);
    // This index is one past the last light and has to be ignored.
    fader.litLights.add(fader.lightCount());
    stage.put<WsRenderFader>(fader);
    const QImage picture = stage.draw();
    const WsMatrix& middle = fader.lightMatrices[size_t(fader.lightCount() / 2)];
    // Steps of 0.0005 through the space of the middle light run over several lights, so a gap
    // between two neighbours would show up as a dark probe.
    for (float y = -0.016F; y < 0.006F; y += 0.0005F)
        EXPECT_THAT(stage.colorAt(picture, middle, {0.00095F, y, 0}), IsAbout(blue)) << y;
    EXPECT_THAT(stage.colorAt(picture, middle, {0.00095F, 0.017F, 0}), IsDark());
    EXPECT_THAT(stage.colorAt(picture, fader.knobMatrix, {0.003F, 0, 0.00245F}), IsAbout(blue));
}

TEST(MixerRenderers, meterColumnsLightApartAndTheTopTwoSegmentsAreRed)
{
    ControlStage stage;
    auto meter = stage.meter(upright, 0.3F, 1);
    // With green in all segments, the red of the top two cannot come from this array.
    std::ranges::fill(meter.segmentColors, green);
    stage.put<WsRenderLevelMeter>(meter);
    const QImage picture = stage.draw();
    const auto light = [&](int segment, float x) {
        return stage.colorAt(picture, meter.segmentMatrices[size_t(segment)], {x, 0, 0});
    };
    const int top = meter.segmentCount() - 1;
    EXPECT_THAT(light(1, -0.002F), IsAbout(green));
    EXPECT_THAT(light(top - 2, -0.002F), IsDark());
    EXPECT_THAT(light(top - 2, 0.002F), IsAbout(green));
    EXPECT_THAT(light(top - 1, 0.002F), IsAbout({1, 0.03F, 0.03F}));
    EXPECT_THAT(light(top, 0.002F), IsAbout({1, 0.03F, 0.03F}));
    EXPECT_THAT(light(3, 0), IsDark()) << "the gap between the columns";

    meter.isStereo = false;
    stage.put<WsRenderLevelMeter>(meter);
    // In mono the middle of a segment is lit, exactly where stereo leaves the gap between its
    // columns.
    EXPECT_THAT(stage.colorAt(stage.draw(), meter.segmentMatrices[3], {}), IsAbout(green));
}

// Press and release both arrive before a frame is drawn. The first frame still shows the press and
// sets needsDraw, and the second shows the release and leaves it unset. A pad that is held lights
// up without asking for more frames.
TEST(MixerRenderers, pressShorterThanAFrameShowsOnceAndAsksForAnotherFrame)
{
    ControlStage stage;
    // The type_identity argument carries the node type, because the template parameter of a lambda
    // is awkward to name in a call.
    const auto tap = [&]<typename Node>(std::type_identity<Node>, auto down, auto up) {
        up.creatorPtr = down.creatorPtr;
        const auto frame = [&] {
            // Cleared just before drawing, the flag tells afterwards whether this very frame has
            // asked for another.
            stage.renderer().needsDraw = false;
            return stage.colorAt(stage.draw(), square.center());
        };
        stage.put<Node>(down);
        stage.put<Node>(up);
        EXPECT_THAT(frame(), IsAbout(blue, 20));
        EXPECT_TRUE(stage.renderer().needsDraw);
        EXPECT_THAT(frame(), IsDark());
        EXPECT_FALSE(stage.renderer().needsDraw);

        stage.put<Node>(down);
        EXPECT_THAT(frame(), IsAbout(blue, 20));
        EXPECT_FALSE(stage.renderer().needsDraw) << "a pad that is held";
        stage.delete_(down);
    };
    tap(std::type_identity<WsRenderButton>(), stage.button(square, true), stage.button(square, false));
    tap(std::type_identity<WsRenderDrumPad>(), stage.drumPad(square, 1), stage.drumPad(square, 0));
}

TEST(MixerRenderers, drawbarAndVUNeedleStayInsideTheirPlaces)
{
    ControlStage stage;
    const QRectF bar {52, 26, 4, 20}, face {60, 40, 28, 14};
    stage.put<WsRenderDrawbar>(stage.drawbar(bar, 0.5F));
    stage.put<WsRenderVUMeter>(stage.vuMeter(face, 0.5F));
    const QImage picture = stage.draw();
    // The bar's place ends at 26 + 20 = 46, so the probes lie half a block inside and half a block
    // outside its upper end.
    EXPECT_THAT(stage.colorAt(picture, {54, 45.5}), Not(IsBlack()));
    EXPECT_THAT(stage.colorAt(picture, {54, 46.5}), IsBlack());
    EXPECT_THAT(stage.colorAt(picture, {54, 32}), IsBlack()) << "where the grip was";

    // The face's middle is 60 + 28 / 2 = 74, and the needle passes 0.03 * 28 / 6 = 0.14 blocks to
    // the left of it. The face begins at 40, so the needle has to show at 40.5 and be cut off at
    // 39.5.
    const double needle = 74 - 0.03 * 28 / 6;
    EXPECT_THAT(stage.colorAt(picture, {needle, 40.5}), IsAbout(amber));
    EXPECT_THAT(stage.colorAt(picture, {needle, 39.5}), IsBlack());
}

TEST(MixerRenderers, progressFillsClockwiseFromTheTop)
{
    ControlStage stage;
    const WsRTCHKnob identity;
    // A quarter of the circle ends at 90 degrees, so 87 is lit and 93 is not. The dark 357 shows
    // that the filling does not run the other way, and 3 at value 0 that an empty ring has no lit
    // start.
    for (const auto& [value, angle, isLit] : {std::tuple {0.F, 3.F, false}, {0.25F, 3, true}, {0.25F, 87, true},
             {0.25F, 93, false}, {0.25F, 357, false}, {0.75F, 265, true}, {1, 357, true}}) {
        auto progress = stage.progress(square, value);
        progress.creatorPtr = identity.creatorPtr;
        stage.put<WsRenderProgressIndicator>(progress);
        EXPECT_THAT(
            stage.colorAt(stage.draw(), progress.baseMatrix, onDial(0.0082F, angle)), isLit ? IsAbout(blue) : IsDark())
            << value << " at " << angle;
    }
}

TEST(MixerRenderers, lampOfAPedalIsLitFromHalfItsValueAlsoWhenDimmed)
{
    ControlStage stage;
    const WsRTCHKnob identity;
    for (const auto& [value, isDimmed, isLit] :
        {std::tuple {0.49F, false, false}, {0.5F, false, true}, {1, true, true}}) {
        auto pedal = stage.sustain({62, 29, 16, 30}, value);
        pedal.creatorPtr = identity.creatorPtr;
        pedal.drawDimmed = isDimmed;
        stage.put<WsRenderSSustainPedal>(pedal);
        const glPoint3f lamp {0, 0.0265F, -0.062F};
        EXPECT_THAT(stage.colorAt(stage.draw(), pedal.bodyMatrix, lamp), isLit ? IsAbout(blue) : IsDark()) << value;
        // In the normal pass an unlit lamp is still there as a dark surface; in the glow pass it
        // adds nothing, so black is expected.
        EXPECT_THAT(stage.colorAt(stage.drawGlow(), pedal.bodyMatrix, lamp), isLit ? IsAbout(blue) : IsBlack())
            << value;
    }
}

TEST(MixerRenderers, wheelDoesNotShowBelowItsHousing)
{
    ControlStage stage;
    auto wheel = stage.wheel({60, 29, 20, 30}, 0);
    const WsMatrix fromTheFront = WsMatrix::rotationX(-30 * measures::degrees);
    wheel.bodyMatrix = wheel.bodyMatrix * fromTheFront;
    // The part's matrix is built on the body's, so it has to be made anew after the body is
    // tilted. Moving to (0, -0.0135, 0.0168), turning and moving back keeps that point fixed as
    // the axle.
    wheel.partMatrix = wheel.bodyMatrix * WsMatrix::translation(0, -0.0135F, 0.0168F)
        * WsMatrix::rotationX(measures::wheel::startAngle) * WsMatrix::translation(0, 0.0135F, -0.0168F);
    stage.put<WsRenderSModWheel>(wheel);
    const QImage picture = stage.draw();
    EXPECT_THAT(stage.colorAt(picture, wheel.bodyMatrix, {-0.011F, 0.025F, 0.075F}), Not(IsBlack()));
    EXPECT_THAT(stage.colorAt(picture, wheel.bodyMatrix, {-0.011F, -0.036F, 0.083F}), IsBlack());
}

TEST(MixerRenderers, labelShowsWithAMappingTheObjectsNameOrInLayoutMode)
{
    struct Case {
        bool isShowing, isMapped, showsName;
        WsWindowMode mode;
        bool isDrawn;
    };
    using enum WsWindowMode;
    ControlStage stage;
    auto item = stage.parameterText(square, "Gain", false);
    // Showing is required in any case, and then a mapping, the object's name or layout mode is
    // enough. The first three cases have one of these reasons each, the fourth has none, and the
    // last has all three but is not showing.
    for (const Case& c :
        {Case {true, true, false, Perform, true}, {true, false, true, Edit, true}, {true, false, false, Layout, true},
            {true, false, false, Edit, false}, {false, true, true, Layout, false}}) {
        item.isLabelShowing = c.isShowing;
        item.isMappedToParameter = c.isMapped;
        item.showObjectName = c.showsName;
        stage.renderer().renderMode = c.mode;
        stage.put<WsRenderTextParam>(item);
        EXPECT_EQ(lightOf(stage.draw()) > 0, c.isDrawn) << c.isShowing << c.isMapped << c.showsName << int(c.mode);
    }
}

TEST(MixerRenderers, labelThatReplacesAnotherShowsAndTheOldOneLeavesTheContext)
{
    ControlStage stage;
    const QRectF line {52, 40, 36, 6};
    auto item = stage.parameterText(line, "Before", false);
    stage.put<WsRenderTextParam>(item);
    stage.draw();
    // The item stays the same and gets a new label, so the text read next must not contain remains
    // of the old one.
    stage.label(item, line, "After");
    stage.put<WsRenderTextParam>(item);
    EXPECT_EQ(readText(stage.draw()), "After");

    stage.remove(item);
    EXPECT_EQ(lightOf(stage.draw()), 0);
    // The label that has just been removed is used again, which checks that it can return with a
    // new text.
    item.textLabel->setString("Back");
    stage.put<WsRenderTextParam>(item);
    EXPECT_EQ(readText(stage.draw()), "Back");
}

TEST(MixerRenderers, badgeShowsInEditModeOnUnmappedControlsByTheirState)
{
    struct Case {
        WsWindowMode mode;
        bool hasBadge, isMapped, isSelected, isLearning;
        glColor color;
    };
    using enum WsWindowMode;
    ControlStage stage;
    auto button = stage.button({52, 26, 10, 5}, false);
    // The badge is moved to (70, 44), well clear of the button, which ends at 62, so the probe
    // cannot hit the button by mistake.
    button.badgeMatrix = stage.matrixAt(square.center());
    button.badgeVertices = {
        {{0.02F, -0.02F, 1, 0}, {0.02F, 0.02F, 1, 1}, {-0.02F, 0.02F, 0, 1}, {-0.02F, -0.02F, 0, 0}}};
    // The badge needs edit mode, hasBadge and no mapping. Learning alone does not change its
    // colour; it turns the blue of a selected control into red. An empty colour stands for no
    // badge.
    for (const Case& c : {Case {Edit, true, false, false, false, paleSteel},
             {Edit, true, false, false, true, paleSteel},
             {Edit, true, false, true, false, blue}, {Edit, true, false, true, true, red},
             {Edit, true, true, true, true, {}}, {Edit, false, false, false, false, {}},
             {Layout, true, false, false, false, {}}, {Perform, true, false, false, false, {}}}) {
        stage.renderer().renderMode = c.mode;
        stage.renderer().learnModeOutline = c.isLearning;
        button.hasBadge = c.hasBadge;
        button.isMappedToParameter = c.isMapped;
        button.isSelected = c.isSelected;
        stage.put<WsRenderButton>(button);
        EXPECT_THAT(stage.colorAt(stage.draw(), button.badgeMatrix, {0.009F, 0.009F, 0}), IsAbout(c.color))
            << int(c.mode) << c.hasBadge << c.isMapped << c.isSelected << c.isLearning;
    }
}
