/*
 * Draws controls offscreen, with and without the layers laid over them, and compares single pixels
 * or counts them. The glow tests run with both ways of setting up the buffers, and read the glow
 * as the difference between two pictures. The fade gets its clock readings from the test, so its
 * course is checked without waiting. The heads-up display is given a factory for its tuner, and is
 * then calculated before it is drawn, since drawing uses the matrix and note that the calculation
 * left behind.
 */
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMeshLoad.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLShaderUtility.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGraphicsLevel.h"
#include "corvina/Source/Workspace/Standard/Render/Overlays/WsFullScreenFade.h"
#include "corvina/Source/Workspace/Standard/Render/Overlays/WsLDHUD.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextSingleNoteRender.h"
#include "corvina/tests/Workspace/Renderers/ControlStage.h"

using namespace controls;
using namespace std::chrono_literals;

constexpr WsOverlays::Setup bothSetups[] = {WsOverlays::Setup::DrawBuffers, WsOverlays::Setup::MultiFBO};

namespace {

const QRectF square {55, 29, 30, 30};
// Just outside the knob's ring at nine o'clock, and just outside its well.
constexpr glPoint3f besideRing {-0.0085F, 0, 0}, besideWell {-0.0093F, 0, 0};

}  // namespace

TEST(GlowAndHalo, layersAre256PixelsHighInTheViewsProportions)
{
    // The width is 256 * 1680 / 1050 = 409.6, cut to 409. An empty view gets a square layer, and
    // an extremely wide one is held to the largest texture width.
    EXPECT_EQ(WsOverlays::glowSize({1680, 1050}), QSize(409, 256));
    EXPECT_EQ(WsOverlays::glowSize({0, 0}), QSize(256, 256));
    EXPECT_EQ(WsOverlays::glowSize({1e9, 1}), QSize(WsMaxTextureSize(), 256));
}

TEST(GlowAndHalo, glowIsReusedUntilItChangesWithEitherSetUpAndAfterAReload)
{
    for (const auto setup : bothSetups) {
        SCOPED_TRACE(int(setup));
        ControlStage stage;
        const auto overlays = stage.overlays(setup);
        auto knob = stage.knob(square, 1);
        // Subtracting the picture without overlays leaves just what the overlay adds at this spot,
        // so the knob's own light there does not count.
        const auto glow = [&] {
            stage.put<WsRenderCHKnob>(knob);
            return stage.colorAt(stage.drawWith(*overlays), knob.baseMatrix, besideRing).blue()
                - stage.colorAt(stage.draw(), knob.baseMatrix, besideRing).blue();
        };
        EXPECT_GT(glow(), 5);
        // The lights go out but the glow stays, because the layer drawn earlier is used again
        // until glowChanged is set.
        knob.litLights = {};
        EXPECT_GT(glow(), 5) << "nobody has said that it changed";
        stage.renderer().glowChanged = true;
        EXPECT_EQ(glow(), 0);

        // The lights are on again and the test does not set glowChanged a second time: after a
        // reload the glow has to be drawn afresh, in the same setup as before.
        knob.litLights = WsLightSet::range(0, 33);
        overlays->reloadBlurImages(stage.cgl_ctx(), {1024, 768});
        EXPECT_EQ(overlays->setup(), setup);
        EXPECT_GT(glow(), 5);
    }
}

TEST(GlowAndHalo, haloLiesAroundTheSelectionInEditModeOnly)
{
    for (const auto setup : bothSetups) {
        ControlStage stage;
        const auto overlays = stage.overlays(setup);
        auto knob = stage.knob(square, 0);
        knob.isSelected = true;
        stage.put<WsRenderCHKnob>(knob);
        const QImage performing = stage.drawWith(*overlays);
        EXPECT_THAT(stage.colorAt(performing, knob.baseMatrix, besideWell), IsBlack());

        stage.renderer().renderMode = WsWindowMode::Edit;
        const QImage editing = stage.drawWith(*overlays);
        const QColor halo = stage.colorAt(editing, knob.baseMatrix, besideWell);
        EXPECT_GT(halo.blue(), 30);
        EXPECT_EQ(halo.red(), 0);
        // The halo must stay outside the well: nearer to the ring, editing and performing give the
        // same colour.
        EXPECT_EQ(stage.colorAt(editing, knob.baseMatrix, besideRing),
            stage.colorAt(performing, knob.baseMatrix, besideRing));
    }
}

TEST(GlowAndHalo, weakGraphicsHaveNone)
{
    // Made before the stage and kept to the end of the test, so that the overlays are created,
    // reloaded and drawn under the forced level. The reload must not switch them on.
    const WsForcedGraphics graphics({.level = 2});
    ControlStage stage;
    const auto overlays = stage.overlays();
    overlays->reloadBlurImages(stage.cgl_ctx(), {1024, 768});
    EXPECT_FALSE(overlays->isEnabled());
    stage.put<WsRenderCHKnob>(stage.knob(square, 1));
    EXPECT_EQ(stage.drawWith(*overlays), stage.draw());
}

TEST(FullScreenFade, pictureFadesOutOnTheWayInAndInOnTheWayOutInHalfASecond)
{
    ControlStage stage;
    auto& gl = stage.cgl_ctx();
    const auto fade = std::make_shared<WsFullScreenFade>();
    const uint32_t white = 0xFFFFFFFF;
    gl.glBindTexture(GL_TEXTURE_RECTANGLE, fade->fullScreenTex(gl));
    // One white pixel serves as the picture of the screen, so the red value that is read back
    // equals the opacity of the fade.
    gl.glTexImage2D(GL_TEXTURE_RECTANGLE, 0, GL_RGBA, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, &white);
    WsFullScreenFade::Screen screen {{1, 1}, true, stage.camera.glViewSize, stage.camera.projection()};
    const auto coverAt = [&](std::chrono::milliseconds time) {
        // Cleared before each frame, so that afterwards it tells whether this very frame asked for
        // another one.
        stage.renderer().needsDraw = false;
        const auto draw = [&] {
            fade->drawFade(gl, stage.renderer(), screen, WsFullScreenFade::Clock::time_point(time));
        };
        return stage.capture(draw).pixelColor(200, 200).redF();
    };
    EXPECT_EQ(coverAt(0ms), 0);

    // No time is given here: the first frame drawn afterwards starts the clock, at 1000 ms. At
    // 1125 ms a quarter of the half second is over, and the cover is 0.85 where a linear fade
    // would give 0.75, so it starts gently. Half way it is 0.5.
    fade->setDrawOverlayScreenMode(true);
    EXPECT_EQ(coverAt(1000ms), 1);
    EXPECT_NEAR(coverAt(1125ms), 0.85, 0.01);
    EXPECT_NEAR(coverAt(1250ms), 0.5, 0.01);
    // Half way through, the fade has to ask for the next frame itself, or it would stand still.
    // Once it has ended it must stop asking.
    EXPECT_TRUE(stage.renderer().needsDraw && fade->isDue());
    EXPECT_EQ(coverAt(1500ms), 0);
    EXPECT_FALSE(stage.renderer().needsDraw || fade->isDue());

    // On the way out the same picture runs from clear to opaque. The frame at 2600 ms comes after
    // the half second and still shows it in full.
    screen.animEnterFullScreen = false;
    fade->setDrawOverlayScreenMode(true);
    EXPECT_EQ(coverAt(2000ms), 0);
    EXPECT_EQ(coverAt(2600ms), 1);

    screen.fullScreenSize = {0, 0};
    fade->setDrawOverlayScreenMode(true);
    coverAt(3000ms);
    // With a picture, the fade would be well on its way to opaque after 400 of its 500 ms. An
    // empty screen size leaves nothing to draw.
    EXPECT_EQ(coverAt(3400ms), 0) << "there is no picture";
    // The fade has a texture in this context, so it is handed to the stage's helper for GL objects
    // instead of just going out of scope.
    stage.glDeallocHelper()->addAndReleaseObject(fade);
}

namespace {

// Draws the tuner's mesh with its middle light on, and a note.
class TunerFace : public WsHUDObject {
public:
    explicit TunerFace(ControlStage& stage) : m_stage(stage) {}
    ~TunerFace() override { m_stage.glDeallocHelper()->addAndReleaseObject(m_note); }

    void calculateDynamicsWithIntervalTransformMatrixRegenerate(double, const WsMatrix& transform, bool) override
    {
        m_matrix = transform;
        // The rectangle and the texture are both twice as wide as high, so the note is not
        // distorted. Starting at -0.056 with a width of 0.112 puts it in the middle horizontally.
        m_note->setTargetRectTextureSize({-0.056, -0.013, 0.112, 0.056}, {300, 150});
        m_note->setString("F\n♯");
    }
    void draw(GLContext& gl, WsGLRenderer& renderer) override
    {
        const auto mesh = WsGLMeshLoad::meshForNameWithKey("Tuner", m_stage.contextKey());
        const auto drawObject = [&](const std::string& name) {
            // A part that the mesh lacks is reported by its name.
            EXPECT_TRUE(mesh->mesh()->dictionaryForName(name)) << name;
            mesh->fastDrawObjectInCGLContextObj(name, gl);
        };
        drawing::loadMatrix(gl, m_matrix);
        gl.glUseProgram(WsGLShaderUtility::shaderUtilityForCGLContextObjWithKey(gl, m_stage.contextKey())
                            ->programForVertProgramNameAndFragProgramName("LambTop", "Lambert"));
        mesh->bindMeshInContext(gl);
        drawObject("Back Plate");
        drawObject("Display");
        drawing::useProgram(gl, renderer.shaders.PureColor);
        // Of the 33 lights from -16 to 16, number 0 in the middle is teal and the others are dark
        // grey.
        for (int light = -16; light <= 16; ++light) {
            drawing::setPureColor(gl, renderer, light == 0 ? teal : drawing::grey(0.153F));
            drawObject("Light " + std::to_string(light));
        }
        // Lasts to the end of the function, so the readout and then the note are drawn over the
        // parts before them, whatever their depth.
        const drawing::Disabled onTop(gl, GL_DEPTH_TEST);
        drawObject("Readout");
        mesh->unbindMeshInContext(gl);
        drawing::useProgram(gl, renderer.shaders.PureTexture);
        // The update has to come before the drawing, since a text shows nothing until its first
        // update.
        m_note->updateInContextObj(gl);
        m_note->bindAndDrawInContextObj(gl);
    }

private:
    // The destructor still uses the stage, so the stage must outlive the face. The test declares
    // it before the display, which is therefore destroyed first.
    ControlStage& m_stage;
    WsMatrix m_matrix;
    std::shared_ptr<WsTextSingleNoteRender> m_note =
        std::make_shared<WsTextSingleNoteRender>(TextureTarget::Texture2D, QSizeF(1024, 512), true);
};

}  // namespace

TEST(HeadsUpDisplay, tunerIsMadeOnceThenCalculatedAndDrawn)
{
    ControlStage stage({26, 0, 88, 87.5}, 6, 4);
    int made = 0;
    const auto makeTuner = [&] { return ++made, std::make_shared<TunerFace>(stage); };
    WsLDHUD display;
    const WsMatrix matrix = stage.matrixAt({70, 43.75}, 1.63F);
    const auto frame = [&] {
        display.calculateWithIntervalTransformMatrixRegenerate(0.03, matrix, true);
        return stage.capture([&] { display.drawInContext(stage.cgl_ctx(), stage.renderer()); });
    };
    // Without a tuner, calculating and drawing are both allowed and leave the picture black.
    EXPECT_THAT(stage.colorAt(frame(), matrix, {}), IsBlack());

    display.initHUD(makeTuner);
    // The second call must keep the tuner there is and not run the factory again.
    display.initHUD(makeTuner);
    EXPECT_EQ(made, 1);
    const QImage picture = frame();
    keep(picture, "tuner");
    EXPECT_THAT(stage.colorAt(picture, matrix, {0, 0.084F, 0}), IsAbout(teal));
    EXPECT_GT(countPixels(picture, IsAbout({1, 1, 1})), 500);
    display.teardown();
}

TEST(HeadsUpDisplay, tunerThatCannotBeMadeIsLoggedOnce)
{
    LogCapture log;
    const auto makeTuner = [] { return nullptr; };
    WsLDHUD display;
    display.initHUD(makeTuner);
    display.initHUD(makeTuner);
    // Calculating after the failure must neither need a tuner nor add to the log, which holds one
    // line after two attempts.
    display.calculateWithIntervalTransformMatrixRegenerate(0.03, {}, true);
    EXPECT_EQ(log.take(), "Error: Could not create Tuner plugin.\n");
}
