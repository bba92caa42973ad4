/*
 * Puts images, lamps, loopers, off-screen pictures, selectors, keyboards, plates and shelves on a
 * small stage, draws it and checks the pixels that come out. A test builds an item, changes its
 * fields, hands it to the stage with put or add, and then looks up colours in the picture that
 * draw returns. An item changed after that is put again before the next frame is checked. Places
 * are given in blocks with y upwards, and the default stage shows ten pixels to a block.
 */
#include <QBuffer>

#include "corvina/Offered/Workspace/WsRPBufferItem.h"
#include "corvina/Offered/Workspace/WsRenderPBuffer.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsStageResources.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTImageItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTShelfItem.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTexture.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureMipmap.h"
#include "corvina/tests/Workspace/Renderers/ControlStage.h"

using namespace controls;
using testing::Not;

namespace {

// The middle is (70, 44), where the pictures of the tests below are centred, so many probes are
// best read as offsets from it: (70, 47) is three blocks above the middle.
const QRectF place {55, 34, 30, 20};
// A block is 0.005 units long here. Centred on (70, 44), the picture therefore covers 60 to 80
// across and 39 to 49 upwards, which leaves a margin of five blocks inside the place.
constexpr float halfWidth = 0.05F, halfHeight = 0.025F;  // 20 by 10 blocks
// The corners run from bottom right over top right and top left to bottom left, as x, y, s and t.
// The texture coordinates count the pixels of an 8 by 8 image, so a picture of another size, or a
// texture addressed from 0 to 1, needs them rescaled.
constexpr WsQuad wholePicture {{{halfWidth, -halfHeight, 8, 0}, {halfWidth, halfHeight, 8, 8},
    {-halfWidth, halfHeight, 0, 8}, {-halfWidth, -halfHeight, 0, 0}}};
const WsCross cross = WsCross::over(-halfWidth, -halfHeight, halfWidth, halfHeight);

// The format stores colours multiplied by their alpha: {1, 0, 0, 0.5} becomes a red of about 128
// with an alpha of about 128. The test of the off-screen picture relies on this.
QImage filled(const glColor& color)
{
    QImage image(8, 8, QImage::Format_ARGB32_Premultiplied);
    image.fill(QColor::fromRgbF(color.r, color.g, color.b, color.a));
    return image;
}

// A picture file, red above green.
std::shared_ptr<WsGLTexture> flag(const ControlStage& stage)
{
    QImage image = filled(green);
    // Drawn four rows too high, the red square covers rows 0 to 3 and leaves rows 4 to 7 green.
    // The painter is a temporary that ends with this statement, so the drawing is finished before
    // the image is saved.
    QPainter(&image).drawImage(0, -4, filled(red));
    QBuffer file;
    image.save(&file, "PNG");
    return WsGLTexture::delayedLoadTextureForDataWithKey(file.data(), stage.contextKey());
}

WsRTImageItem imageItem(const ControlStage& stage)
{
    WsRTImageItem item;
    item.setPieces(stage.frame(place, measures::textFrame));
    item.contentMatrix = stage.matrixAt(place.center());
    // A visible frame would fill the place around the picture and spoil the pixel counts, so a
    // test that wants it has to turn it on again.
    item.hideBackground = true;
    item.vertArray = {wholePicture, cross};
    return item;
}

int shownPixels(const QImage& picture) { return countPixels(picture, Not(IsBlack())); }

}  // namespace

// The place of 30 by 20 blocks makes 300 by 200 pixels, and the 30 pixels of tolerance are for the
// corners.
TEST(Displays, frameFillsItsPlaceAndKeepsItsOutlineWhenHidden)
{
    ControlStage stage;
    stage.renderer().renderMode = WsWindowMode::Edit;
    auto item = imageItem(stage);
    item.hideBackground = false;
    stage.put<WsRenderImage>(item);
    EXPECT_NEAR(shownPixels(stage.draw()), 300 * 200, 30) << "but for the round corners";

    // Hidden and selected at once, the frame is missing from the normal pass but still covers its
    // 60000 pixels in the outline pass, so a selection stays visible on an item that shows nothing
    // itself.
    item.hideBackground = item.isSelected = true;
    stage.put<WsRenderImage>(item);
    EXPECT_EQ(shownPixels(stage.draw()), 0);
    EXPECT_NEAR(shownPixels(stage.drawOutlines()), 300 * 200, 30);
}

TEST(Displays, imageShowsUprightOrAsACrossInLayoutMode)
{
    ControlStage stage;
    auto item = imageItem(stage);
    stage.put<WsRenderImage>(item);
    EXPECT_EQ(shownPixels(stage.draw()), 0);

    item.isInLayoutMode = true;
    stage.put<WsRenderImage>(item);
    // The picture's area is 200 by 100 pixels, so one diagonal is about 224 pixels long and the
    // cross about 450. The range allows for lines up to three pixels thick, yet excludes a filled
    // area of 20000 pixels.
    EXPECT_THAT(shownPixels(stage.draw()), testing::AllOf(testing::Gt(300), testing::Lt(1500)));

    item.setTexture(flag(stage));
    stage.put<WsRenderImage>(item);
    const QImage picture = stage.draw();
    // Three blocks above or below the middle, the diagonals of the cross are six blocks away to
    // the left and right, so these colours can come from the picture alone. Red at the higher
    // point shows that it is not upside down.
    EXPECT_THAT(stage.colorAt(picture, {70, 47}), IsAbout(red));
    EXPECT_THAT(stage.colorAt(picture, {70, 41}), IsAbout(green));
}

// The image is 2000 pixels wide but gets 200 on the stage, so ten of its pixels, or two and a half
// stripes, fall on one. Reading a single one of them would give 0 or 255; the mean of the equally
// wide black and white stripes is about 128.
TEST(Displays, muchLargerPictureShowsTheMeanOfItsPixels)
{
    ControlStage stage;
    QImage stripes(2000, 2000, QImage::Format_ARGB32_Premultiplied);
    stripes.fill(Qt::black);
    QPainter painter(&stripes);
    for (int x = 0; x < stripes.width(); x += 4)
        painter.fillRect(x, 0, 2, stripes.height(), Qt::white);
    // This painter has a name and would stay active on the image until the end of the test, so it
    // is ended before the texture takes the image.
    painter.end();
    auto item = imageItem(stage);
    // The coordinates count pixels, so 8 * 250 = 2000 makes the quad span the whole image instead
    // of its first 8 pixels.
    for (auto& vertex : item.vertArray.picture) {
        vertex.s *= 250;
        vertex.t *= 250;
    }
    item.setTexture(WsGLTexture::delayedLoadTextureForDataSizeTextureTarget(stripes, GL_TEXTURE_RECTANGLE));
    stage.put<WsRenderImage>(item);
    const QImage picture = stage.draw();
    // A tenth of a block is one pixel, so the loop visits about 80 neighbouring pixels and would
    // notice stripes that survive in a few of them.
    for (double x = 66; x < 74; x += 0.1)
        EXPECT_NEAR(stage.colorAt(picture, {x, 44}).red(), 128, 40) << x;
}

// The item is put twice with no frame in between. The new texture and the new corners have to
// survive the second put although nothing was drawn from the first.
TEST(Displays, changesOfAnImageCountAlsoWhenALaterCloneArrivesBeforeTheFrame)
{
    ControlStage stage;
    auto item = imageItem(stage);
    stage.put<WsRenderImage>(item);
    stage.draw();

    item.setTexture(flag(stage));
    // Corners 0 and 1 are the right-hand ones. Moved to the middle, they leave a picture from 60
    // to 70, so the probe at 65 hits it and the one at 75 misses.
    item.vertArray.picture[0].x = item.vertArray.picture[1].x = 0;
    item.updateVBO = true;
    stage.put<WsRenderImage>(item);
    stage.put<WsRenderImage>(item);
    const QImage picture = stage.draw();
    EXPECT_THAT(stage.colorAt(picture, {65, 47}), IsAbout(red));
    EXPECT_THAT(stage.colorAt(picture, {75, 47}), IsBlack());
}

// Both items lie at the same place with one texture, so the stage looks the same as long as either
// of them still shows it.
TEST(Displays, sharedPictureStaysUntilItsLastControlLetsGo)
{
    ControlStage stage;
    const auto texture = flag(stage);
    auto first = imageItem(stage), second = imageItem(stage);
    for (auto* item : {&first, &second}) {
        item->setTexture(texture);
        stage.put<WsRenderImage>(*item);
    }
    stage.draw();
    stage.delete_(first);
    // A frame passes between the deletion and the one that is checked, so a texture released too
    // early would be missing by then.
    stage.draw();
    EXPECT_THAT(stage.colorAt(stage.draw(), {70, 47}), IsAbout(red));

    second.setTexture(nullptr);
    stage.put<WsRenderImage>(second);
    EXPECT_EQ(shownPixels(stage.draw()), 0);
    // The test still holds a pointer to the texture here, so the unloading cannot depend on the
    // last pointer going away; it has to follow from no control on the stage using the texture any
    // more.
    EXPECT_FALSE(texture->isLoaded());
}

TEST(Displays, activityLampHasItsColourAndIsUnlitWhenBlack)
{
    ControlStage stage;
    stage.put<WsRenderActivity>(stage.activity({52, 34, 16, 16}, green));
    stage.put<WsRenderActivity>(stage.activity({72, 34, 16, 16}, {0, 0, 0, 1}));
    const QImage picture = stage.draw();
    EXPECT_THAT(stage.colorAt(picture, {60, 42}), IsAbout(green));
    EXPECT_THAT(stage.colorAt(picture, {80, 42}), IsDark());
    // The lamp's middle is (60, 42) and its radius 8 blocks. This point near the corner of its
    // square is about 10.6 blocks away, hence outside the circle.
    EXPECT_THAT(stage.colorAt(picture, {52.5, 34.5}), IsBlack()) << "it is round";
}

TEST(Displays, looperDrawsItsTapesInOrderAndFollowsNewPages)
{
    ControlStage stage;
    // On white, a black probe proves that the looper itself covers the spot; on a black stage it
    // could just as well mean that nothing was drawn.
    stage.background = {1, 1, 1, 1};
    auto looper = stage.looper({52, 40, 36, 9}, filled(red), filled(green), 0.25F);
    // Putting the looper twice before the frame checks in every step that a change is not lost
    // when another put follows it at once.
    const auto tapes = [&] {
        stage.put<WsRenderLooper>(looper);
        stage.put<WsRenderLooper>(looper);
        const QImage picture = stage.draw();
        return std::array {stage.colorAt(picture, {60, 44}), stage.colorAt(picture, {84, 44})};
    };
    EXPECT_THAT(tapes(), testing::ElementsAre(IsAbout(red), IsAbout(green)));
    looper.setRetainedObject(1, nullptr);
    EXPECT_THAT(tapes(), testing::ElementsAre(IsAbout(red), IsBlack()));

    looper.setRetainedObject(
        1, WsGLTexture::delayedLoadTextureForDataSizeTextureTarget(filled(blue), GL_TEXTURE_RECTANGLE));
    // Both tapes now have the same corners, so the one drawn last hides the other and the second
    // spot is left empty. With the order 0, 1 that is the blue tape 1; with {1, 0} it is the red
    // tape 0.
    looper.looperArrayType.tape[1] = looper.looperArrayType.tape[0];
    looper.verticesChanged = true;
    EXPECT_THAT(tapes(), testing::ElementsAre(IsAbout(blue), IsBlack()));
    looper.tapeOrder = {1, 0};
    EXPECT_THAT(tapes(), testing::ElementsAre(IsAbout(red), IsBlack()));
}

// Without a texture the white background has to stay as it is, rather than be covered by an
// untextured quad.
TEST(Displays, offScreenPictureReplacesWhatIsBehindItAndIsNotDrawnWithoutATexture)
{
    ControlStage stage;
    stage.background = {1, 1, 1, 1};
    WsRPBufferItem item;
    item.displayMatrix = stage.matrixAt(place.center());
    item.vertArray = wholePicture;
    stage.put<WsRenderPBuffer>(item);
    EXPECT_THAT(stage.colorAt(stage.draw(), place.center()), IsAbout({1, 1, 1}));

    const auto texture =
        WsGLTexture::delayedLoadTextureForDataSizeTextureTarget(filled({1, 0, 0, 0.5F}), GL_TEXTURE_RECTANGLE);
    // The item carries the bare OpenGL name of its texture, which exists only after loading, so
    // the test loads the texture itself before it reads texID.
    texture->loadTextureInContextObj(stage.cgl_ctx());
    item.textureName = texture->texID();
    item.pbuffer = texture;
    item.textureLock = std::make_shared<std::mutex>();
    stage.put<WsRenderPBuffer>(item);
    // Blending the half-transparent red over white would give (1, 0.5, 0.5). The expected (0.5, 0,
    // 0) is the stored, premultiplied colour, written over the background unchanged.
    EXPECT_THAT(stage.colorAt(stage.draw(), place.center()), IsAbout({0.5F, 0, 0}));
    // Loaded by hand, the texture is also handed over by hand to the helper that releases it.
    stage.glDeallocHelper()->addAndReleaseObject(texture);
}

TEST(Displays, selectorShowsNamesOnlyWithItsFrameAndASecondColumnOnlyForPatchesAndSets)
{
    ControlStage stage;
    auto selector = stage.selector({52, 34, 36, 17}, {"First Set", " Overture", " Slow Tide"}, -1);
    // An entry without any text is added to check that it draws nothing and does not disturb the
    // others.
    selector.names.emplace_back();
    for (auto& name : selector.names)
        stage.put<WsRenderSelector>(name);
    EXPECT_EQ(shownPixels(stage.draw()), 0);
    stage.put(selector);
    stage.remove(selector.names[1]);
    // The names bring their own leading spaces, so the text reads as one line once the middle name
    // has been removed.
    EXPECT_EQ(readText(stage.draw()), "First Set Slow Tide");

    auto& frame = selector.frame;
    frame.secondColumn.setPieces(stage.frame({60, 26, 10, 4}, measures::selectorHighlight));
    frame.columnMatrix = stage.matrixAt({80, 28}, 3);
    // The column needs mode 1 and patchesOnly 0. The second case drops the highlight but keeps the
    // column; the last two leave the highlight selected and still expect it to vanish along with
    // the column.
    for (const auto& [mode, patchesOnly, hasHighlight, showsColumn] :
        {std::tuple {1, 0, true, true}, {1, 0, false, true}, {0, 0, true, false}, {1, 1, true, false}}) {
        frame.songDisplayMode = mode;
        frame.displayPatchesAndSets = patchesOnly;
        frame.secondColumn.isSelected = hasHighlight;
        stage.put<WsRenderSelector>(frame);
        const QImage picture = stage.draw();
        EXPECT_EQ(stage.colorAt(picture, {65, 28}) != Qt::black, showsColumn && hasHighlight) << mode << patchesOnly;
        EXPECT_EQ(stage.colorAt(picture, {80, 28}) != Qt::black, showsColumn) << mode << patchesOnly;
    }
}

// ---- Keyboards -----------------------------------------------------------------------------------------------------

TEST(KeyboardRenderer, onlyThePressedKeyShowsItsShadeAndRemovedKeysAreGone)
{
    ControlStage stage;
    auto keyboard = stage.keyboard({53, 30, 34, 20}, 60, 72);
    // The copy is taken before the keys are pressed, so the probes use the matrices of keys at
    // rest, whatever a press does to them.
    const Keyboard atRest = keyboard;
    keyboard.press(64);
    keyboard.press(70);
    stage.put(keyboard);
    stage.remove(keyboard.key(69));
    stage.remove(keyboard.key(61));
    const QImage picture = stage.draw();
    // Probes lie in the key's own space. White keys are read at a height of 0.03 near the front,
    // black ones higher, at 0.041, and further back. Keys are stored from note 60 on, so note 64
    // is at index 4.
    const auto colorOf = [&](int note, float y, float z) {
        return stage.colorAt(picture, atRest.keys[size_t(note - 60)].keyMatrix, {0, y, z});
    };
    const auto isIvory = IsAbout({0.93F, 0.92F, 0.89F}, 12);
    for (const int note : {60, 62, 65, 67, 71})
        EXPECT_THAT(colorOf(note, 0.03F, 0.125F), isIvory) << note;
    EXPECT_GT(colorOf(64, 0.03F, 0.125F).saturation(), 100);
    EXPECT_THAT(colorOf(69, 0.03F, 0.125F), Not(isIvory));
    EXPECT_THAT(colorOf(63, 0.041F, 0.08F), IsDark());
    EXPECT_GT(colorOf(70, 0.041F, 0.08F).blue(), 120) << "a black one lights up";
    EXPECT_THAT(colorOf(61, 0.041F, 0.08F), Not(IsDark()));
}

TEST(KeyboardRenderer, zoneIsFilledAndGlowsOnlyAsFarAsItsVelocity)
{
    ControlStage stage({30, 14, 80, 60}, 8);
    const auto keyboard = stage.keyboard({35, 20, 70, 20}, 48, 84);
    auto zone = keyboard.zone(48, 84, "Strings", blue, 0);
    const auto overlays = stage.overlays();
    // A share of 0 is at z = 0.14 and a share of 1 at z = 0. For a velocity of 0.5 the edge of the
    // filling is at 0.07, so share 0.4 (z = 0.084) has to brighten and share 0.6 (z = 0.056) has
    // to stay exactly the same.
    const auto onGlass = [&](const QImage& picture, float share) {
        return stage.colorAt(picture, keyboard.zoneMatrix, {0.24F, 0.03F, 0.14F * (1 - share)}).blue();
    };
    stage.put<WsRenderKeyboard>(zone);
    const QImage atRest = stage.drawWith(*overlays);
    EXPECT_GT(onGlass(atRest, 0.8F), 0);

    auto played = keyboard.zone(48, 84, "Strings", blue, 0.5F);
    // With the first zone's creatorPtr the played zone takes its place instead of lying on top of
    // it.
    played.creatorPtr = zone.creatorPtr;
    stage.put<WsRenderKeyboard>(played);
    stage.renderer().glowChanged = true;
    const QImage filled = stage.drawWith(*overlays);
    EXPECT_GT(onGlass(filled, 0.4F), onGlass(atRest, 0.4F) + 40);
    EXPECT_EQ(onGlass(filled, 0.6F), onGlass(atRest, 0.6F));

    const auto besideGlass = [&](float share) {
        return stage.colorAt(filled, keyboard.zoneMatrix, {0.002F, 0.03F, 0.14F * (1 - share)}).blue();
    };
    EXPECT_GT(besideGlass(0.25F), 5);
    EXPECT_EQ(besideGlass(0.85F), 0);
}

// The result of blending depends on the order of drawing. Equal pictures for both orders of
// putting therefore mean that the rows decide what is drawn first, not the age of the zones.
TEST(KeyboardRenderer, lowerZoneShinesThroughTheOneAboveAlsoIfItIsNewer)
{
    const auto pictureWith = [](bool isLowerNewer) {
        ControlStage stage({30, 14, 80, 60}, 8);
        auto keyboard = stage.keyboard({35, 20, 70, 20}, 48, 84);
        std::vector zones {keyboard.zone(48, 84, "Bass", amber, 0)};
        keyboard.zoneMatrix = keyboard.zoneMatrix * WsMatrix::translation(0, 0.08F);
        zones.push_back(keyboard.zone(48, 84, "Strings", blue, 0));
        zones[1].rowOffset = 0.08F;
        if (isLowerNewer)
            std::swap(zones[0], zones[1]);
        for (auto& zone : zones)
            stage.put<WsRenderKeyboard>(zone);
        return stage.draw();
    };
    EXPECT_EQ(pictureWith(true), pictureWith(false));
}

// Neither the hidden zone nor the key whose shape has no mesh may leave a pixel. A zone that loses
// its text renderer loses its white lettering but keeps its glass.
TEST(KeyboardRenderer, zoneThatIsInvisibleOrHasNoLabelAndKeyOfAnUnknownShapeDoNoHarm)
{
    ControlStage stage;
    auto keyboard = stage.keyboard({53, 26, 34, 10}, 60, 72);
    auto invisible = keyboard.zone(60, 72, "Hidden", blue, 1);
    invisible.isVisible = false;
    WsRKeyTypeItem key("PianoKeyWhiteH", false);
    key.keyMatrix = keyboard.key(60).keyMatrix;
    stage.put<WsRenderKeyboard>(invisible);
    stage.put<WsRenderKeyboard>(key);
    EXPECT_EQ(shownPixels(stage.draw()), 0);

    auto nameless = keyboard.zone(60, 72, "Strings", blue);
    stage.put<WsRenderKeyboard>(nameless);
    EXPECT_GT(countPixels(stage.draw(), IsAbout({1, 1, 1})), 100);
    nameless.setTextRenderer(nullptr);
    stage.put<WsRenderKeyboard>(nameless);
    const QImage picture = stage.draw();
    EXPECT_EQ(countPixels(picture, IsAbout({1, 1, 1})), 0);
    EXPECT_GT(shownPixels(picture), 1000);
}

// ---- Plates and shelves --------------------------------------------------------------------------------------------

TEST(ShelfRenderer, glassPlateHasItsPaintAndTheShippedMediumPlateMatchesItsBrightness)
{
    ControlStage stage;
    auto plate = stage.plate(place);
    stage.add(plate, WsRenderClass::shelf());
    EXPECT_THAT(stage.colorAt(stage.draw(), place.center()), IsAbout({0x16 / 255.F, 0x1A / 255.F, 0x22 / 255.F}, 1));
    // The brighter glass is measured first and then serves as the yardstick for the picture of the
    // medium plate.
    plate.panel.brightness = 1.75F;
    stage.add(plate, WsRenderClass::shelf());
    const auto medium = glColor::from(stage.colorAt(stage.draw(), place.center()));

    plate.isImage = true;
    plate.setTexture(WsGLTextureMipmap::textureMipMapChainPath(
        WsStageResourcePath("Corvina Plates", "PanelBackgroundMedium.rbx/Plate.png"), {64, 64}, WsGLAlpha::Straight,
        nullptr, stage.contextKey()));
    plate.image.displayMatrix = stage.matrixAt(place.center());
    auto& middle = plate.image.vertArray.quads[8] = wholePicture;
    // This texture is addressed from 0 to 1, so the coordinates of 0 to 8 are divided by 8.
    for (auto& corner : middle)
        corner.s /= 8, corner.t /= 8;
    plate.image.updateVBO = true;
    stage.add(plate, WsRenderClass::shelf());
    const QImage picture = stage.draw();
    EXPECT_THAT(stage.colorAt(picture, place.center()), IsAbout(medium, 2));
    // This point is inside the plate, which starts at 55, but left of the middle quad, which
    // starts at 60. Black means that no glass is drawn underneath once the plate is an image.
    EXPECT_THAT(stage.colorAt(picture, {57, 44}), IsBlack());
}

TEST(ShelfRenderer, plateWithAPictureIsDrawnAndOutlinedAsOneQuad)
{
    ControlStage stage;
    stage.renderer().renderMode = WsWindowMode::Edit;
    WsRTBackgroundItem plate;
    plate.isImage = plate.isSelected = plate.image.isInLayoutMode = true;
    plate.image.displayMatrix = stage.matrixAt(place.center());
    plate.image.vertArray = {cross, {wholePicture}};
    stage.add(plate, WsRenderClass::shelf());
    EXPECT_THAT(shownPixels(stage.draw()), testing::AllOf(testing::Gt(300), testing::Lt(1500)));

    plate.setTexture(flag(stage));
    stage.add(plate, WsRenderClass::shelf());
    EXPECT_THAT(stage.colorAt(stage.draw(), {70, 47}), IsAbout(red));
    // A quad with sharp corners gives an exact count: 20 by 10 blocks are 200 by 100 pixels.
    EXPECT_EQ(countPixels(stage.drawOutlines(), IsAbout({0, 0.5F, 1})), 200 * 100);
}

TEST(ShelfRenderer, linesShowByTheShelfsState)
{
    struct Case {
        bool isBackground, showsLines, isHidden;
        WsShelfManipulation manipulation;
        float guide, firstEdge, secondEdge;
    };
    using enum WsShelfManipulation;
    ControlStage stage;
    WsRTShelfItem shelf;
    // The extra 0.05 is half a pixel, which puts the lines on the middles of pixel rows. The grid
    // line is ten blocks above this height, at 54.05, the first edge on it and the second ten
    // blocks below, at 34.05.
    shelf.transformMatrix = stage.matrixAt({70, 44.05});
    shelf.gridVertices = {-0.05F, 0.05F, 0.05F, 0.05F};
    shelf.edgeVertices = {-0.05F, 0, 0.05F, 0, -0.05F, -0.05F, 0.05F, -0.05F};
    // A hidden shelf shows its lines again while it is manipulated, with edges whose brightness
    // depends on the kind of manipulation. A background shelf has the guide but no edges.
    for (const Case& c : {Case {false, true, false, None, 0.5F, 1, 1}, {false, false, false, None, 0, 0, 0},
             {false, true, true, None, 0, 0, 0}, {false, true, true, Moving, 0.5F, 1, 0.25F},
             {false, true, true, Rotating, 0.5F, 0.25F, 0}, {true, true, false, None, 0.5F, 0, 0}}) {
        shelf.onBackgroundShelf = c.isBackground;
        shelf.showsLines = c.showsLines;
        shelf.isHidden = c.isHidden;
        shelf.manipulation = c.manipulation;
        shelf.isManipulated = c.manipulation != None;
        shelf.linesChanged = true;
        stage.add(shelf, WsRenderClass::shelf());
        const QImage picture = stage.draw();
        for (const auto& [y, level] : {std::pair {54.05, c.guide}, {44.05, c.firstEdge}, {34.05, c.secondEdge}})
            EXPECT_THAT(stage.colorAt(picture, {70, y}), IsAbout({level, level, level}))
                << c.isBackground << c.showsLines << c.isHidden << int(c.manipulation) << " at " << y;
    }
    // The last case has left its guide line on the stage, so an empty picture here is due to this
    // switch.
    stage.renderer().drawsHelperVisuals = false;
    EXPECT_EQ(shownPixels(stage.draw()), 0) << "in a snapshot";
}
