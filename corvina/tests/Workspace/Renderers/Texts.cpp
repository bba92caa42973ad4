/*
 * Renders texts into textures, draws these offscreen and judges the pictures by the extent of
 * their ink, their colours and the words that can be read from them. A text is given its area and
 * then its string; the draw thread takes over the waiting picture in updateInContextObj() and
 * shows it with bindAndDrawInContextObj(). The fixture does both in draw() and owns the texts
 * until it hands them to the stage's helper for GL objects. The tests of sizes need no stage, as
 * they look at the texture's measures alone.
 */
#include <thread>

#include "corvina/Source/Workspace/Controls/Decoration/WsMonoFontTextView.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGraphicsLevel.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextAutoFit.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextBlockRenderer.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextMixerLabel.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextSingleNoteRender.h"
#include "corvina/tests/Workspace/Renderers/ControlStage.h"

using namespace controls;
using enum TextureTarget;

namespace {

// A picture of 400 by 400 pixels, in which the units of texts are pixels from the lower left corner.
class Texts : public testing::Test {
protected:
    template <typename Text>
    Text& make(const QSizeF& size, TextureTarget target = Rectangle)
    {
        const auto text = std::make_shared<Text>(target, size);
        // Units count from the lower left, so 400 minus the height puts the text at the top of the
        // picture, where its pixels begin at row 0.
        text->setTargetRectTextureSize({{0, 400 - size.height()}, size}, size);
        // Holding the text here keeps the returned reference valid until TearDown().
        m_texts.push_back(text);
        return *text;
    }
    QImage draw(WsCoreTextRenderer& text, TextureTarget target = Rectangle, bool updates = true)
    {
        return stage.capture([&] {
            auto& gl = stage.cgl_ctx();
            const auto& shaders = stage.renderer().shaders;
            // The program has to match the kind of texture: rectangle textures are addressed in
            // pixels, 2D textures from 0 to 1.
            gl.glUseProgram(target == Rectangle ? shaders.TextureRect.program : shaders.PureTexture.program);
            drawing::loadMatrix(gl, stage.matrixAt({50, 24}, measures::block / 10));
            if (updates)
                text.updateInContextObj(gl);
            text.bindAndDrawInContextObj(gl);
        });
    }
    // Runs while the stage still exists, as members are destroyed after TearDown().
    void TearDown() override { stage.glDeallocHelper()->addObjectsFromSet(m_texts); }

    ControlStage stage;

private:
    std::vector<std::shared_ptr<WsCoreTextRenderer>> m_texts;
};

QRect inkOf(const QImage& picture)
{
    // Starts as a null rectangle, which adds nothing to a union, so a picture without ink gives
    // back a null rectangle.
    QRect ink;
    for (int y = 0; y < picture.height(); ++y)
        for (int x = 0; x < picture.width(); ++x)
            if (qGray(picture.pixel(x, y)) > 60)
                ink |= QRect(x, y, 1, 1);
    return ink;
}

int brightestIn(const QImage& picture, const QRect& part)
{
    int brightest = 0;
    // The bounds are inclusive, because bottom() and right() of a QRect are its last row and
    // column. The part must lie within the picture.
    for (int y = part.top(); y <= part.bottom(); ++y)
        for (int x = part.left(); x <= part.right(); ++x)
            brightest = std::max(brightest, qGray(picture.pixel(x, y)));
    return brightest;
}

}  // namespace

TEST(TextSizes, textureIsLargeEnoughForTheAreaAndNeverBeyondTheLimit)
{
    const WsForcedGraphics graphics({.maxTextureSize = 1024});
    struct Case {
        TextureTarget target;
        QSizeF area, texture;
        QRectF coordinates;
    };
    // A 2D texture grows to powers of two: 300 by 20 becomes 512 by 32, and the text takes the
    // upper 20 rows, from 12/32. A rectangle texture just rounds up, so 300.5 becomes 301.
    // Negative, infinite or undefined sides count as 1. Beyond the limit the proportions are kept:
    // 4096 by 400 shrinks to 1024 by 100, in a texture 128 high.
    for (const Case& c : {Case {Texture2D, {300, 20}, {512, 32}, {0, 12 / 32., 300 / 512., 20 / 32.}},
             {Rectangle, {300.5, 20}, {301, 20}, {0, 0, 300.5, 20}}, {Texture2D, {0.2, 0.5}, {1, 1}, {0, 0, 1, 1}},
             {Rectangle, {-4, qQNaN()}, {1, 1}, {0, 0, 1, 1}}, {Rectangle, {qInf(), 8}, {1, 8}, {0, 0, 1, 8}},
             {Texture2D, {4096, 400}, {1024, 128}, {0, 28 / 128., 1, 100 / 128.}},
             {Rectangle, {1e12, 1}, {1024, 1}, {0, 0, 1024, 1}}}) {
        WsTextAutoSizing text(c.target, {64, 64});
        text.setString("Cutoff");
        EXPECT_TRUE(text.setSize(c.area));
        EXPECT_EQ(text.size(), c.texture) << c.area.width();
        EXPECT_EQ(text.textureRect(), c.coordinates) << c.area.width();
    }
}

// As in a stranger's concert of a few kilobytes, in which each covers the stage.
TEST(TextSizes, thousandsOfLargeTextsShareTheRoomThatThereIsForAll)
{
    const QSizeF large(4096, 4096);
    std::vector<std::unique_ptr<WsCoreTextRenderer>> texts;
    double megabytes = 0;
    for (int i = 0; i < 2000; ++i) {
        texts.push_back(std::make_unique<WsCoreTextRenderer>(Texture2D, large));
        // At 4 bytes a pixel a full texture takes 64 megabytes, so 16 of them would use up the
        // 1024 that all 2000 texts may take together. The first gets its full size, and later ones
        // have to make do with less.
        megabytes += 4 * texts.back()->size().width() * texts.back()->size().height() / (1 << 20);
    }
    EXPECT_EQ(texts.front()->size(), large);
    EXPECT_LE(megabytes, 1024);
    texts.clear();
    EXPECT_EQ(WsCoreTextRenderer(Texture2D, large).size(), large) << "there is room again";
}

TEST(TextSizes, zoneNameGetsATextureOfItsOwnWidth)
{
    const WsForcedGraphics graphics({.maxTextureSize = 2048});
    WsTextAutoFit text(Texture2D, {1024, 64}, true);
    text.setString("Bass\nignored");
    const QSizeF line = text.calculatedTexSize();
    EXPECT_NEAR(line.width(), 120, 8);
    EXPECT_NEAR(line.height(), 64, 1);
    // The measured width of about 120 is rounded up to 128; the width of 1024 given at first is
    // not kept. The second line of the string does not count.
    EXPECT_EQ(text.size(), QSizeF(128, 64));

    text.setShowTextOnTop(true);
    text.setString("Bass\nignored");
    EXPECT_EQ(text.calculatedTexSize(), 2 * line);
    EXPECT_EQ(text.size().height(), 128);

    text.setString(QString(100'000, 'W'));
    EXPECT_EQ(text.size(), QSizeF(2048, 128));
    text.setString("");
    EXPECT_EQ(text.size().width(), 1);
}

TEST_F(Texts, textIsUprightInItsColourWithBothKindsOfTexture)
{
    for (const auto target : {Rectangle, Texture2D}) {
        auto& text = make<WsCoreTextRenderer>({300, 100}, target);
        text.setColor(QColor::fromRgbF(amber.r, amber.g, amber.b));
        text.setString("Slow Tide\nUndertow");
        EXPECT_TRUE(inkOf(draw(text, target, false)).isNull()) << "before the first update";
        const QImage picture = draw(text, target);
        EXPECT_EQ(readText(picture), "Slow Tide Undertow");
        EXPECT_GT(countPixels(picture, IsAbout(amber)), 500);
        // The area of 300 by 100 lies in the upper left corner, so its middle is at (150, 50). A
        // text drawn upside down or elsewhere would miss it.
        EXPECT_LT((inkOf(picture).center() - QPoint(150, 50)).manhattanLength(), 5);
    }
}

TEST_F(Texts, alignmentAndColourShowWithTheNextTextEvenIfItIsTheSame)
{
    auto& text = make<WsTextAutoSizing>({400, 50});
    text.setString("Lead");
    const QImage centred = draw(text);
    text.setAlignment(TextAlignment::Right);
    text.setColor(Qt::green);
    // New alignment and colour wait for the next setString(), so the picture is unchanged here.
    // Setting the same string again is enough to apply them.
    EXPECT_EQ(draw(text), centred);
    text.setString("Lead");
    EXPECT_GT(inkOf(draw(text)).right(), 392);
    EXPECT_GT(countPixels(draw(text), IsAbout({0, 1, 0})), 100);

    text.setString("Lead");
    EXPECT_FALSE(text.updateInContextObj(stage.cgl_ctx())) << "nothing has changed";
    text.setAlignment(TextAlignment::Left);
    // No setString() follows: the new background brings about a new picture by itself, and the
    // waiting alignment comes with it.
    text.setBackgroundColor(Qt::blue);
    EXPECT_LT(inkOf(draw(text)).left(), 8);
    EXPECT_THAT(draw(text).pixelColor(390, 25), IsAbout({0, 0, 1}));
}

TEST_F(Texts, textMovesWithItsRectangleAlsoWhenANewerPictureReplacesTheWaitingOne)
{
    auto& text = make<WsTextAutoSizing>({200, 50});
    text.setString("Pan");
    const QRect before = inkOf(draw(text));
    text.setTargetRectTextureSize({100, 150, 200, 50}, {200, 50});
    // The rectangle went from (0, 350) to (100, 150) in units that count upwards, so the ink moves
    // 100 to the right and 200 down, without a new string.
    EXPECT_EQ(inkOf(draw(text)), before.translated(100, 200));

    text.setTargetRectTextureSize({0, 0, 200, 50}, {200, 50});
    text.setString("Other");
    // Replaces "Other" before any update has fetched it. The draw thread must get the newer
    // picture, at the place that was set before both.
    text.setString("Pan");
    EXPECT_EQ(inkOf(draw(text)), before.translated(0, 350));
}

TEST_F(Texts, drawThreadEndsWithTheLastOfManyTextsFromAnotherThread)
{
    auto& text = make<WsTextAutoSizing>({200, 50});
    std::atomic<bool> isDone = false;
    // Only strings are set on this thread; the GL calls stay on the test's own thread, which has
    // the context.
    std::jthread calculate([&] {
        for (int value = 0; value <= 300; ++value)
            text.setString(QString::number(value));
        isDone = true;
    });
    while (!isDone) {
        text.updateInContextObj(stage.cgl_ctx());
        std::this_thread::yield();
    }
    // The last string was set before isDone, so the update in this draw has to end with it,
    // however many values were skipped on the way.
    EXPECT_EQ(readText(draw(text)), "300");
}

TEST_F(Texts, fontFollowsTheAreaAndALineThatIsTooWideBecomesSmallerBeforeItIsCut)
{
    auto& text = make<WsTextAutoSizing>({400, 80});
    // Two lines share the 80 pixels, so they are 40 apart, and the ink reaches from the top of one
    // H to the foot of the next.
    text.setTextLines(2);
    text.setString("H\nH");
    // Capitals are 71 % of the font, which is 34 pixels.
    EXPECT_NEAR(inkOf(draw(text)).height(), 40 + 24, 2);

    text.setString("Electric Piano\nBass");
    EXPECT_EQ(readText(draw(text)), "Electric Piano Bass");
    // Looks at the upper 40 rows, which hold the first line alone.
    const auto lineHeight = [&] { return inkOf(draw(text).copy(0, 0, 400, 40)).height(); };
    const int full = lineHeight();
    // At 170 pixels the first line no longer fits at full size, so it gets smaller but stays
    // whole. The longer name below would fall under the smallest size, and loses its end instead.
    text.setTargetRectTextureSize({0, 320, 170, 80}, {170, 80});
    EXPECT_EQ(readText(draw(text)), "Electric Piano Bass");
    EXPECT_LT(lineHeight(), full);
    text.setString("Electric Piano of the Harbour\nLead");
    const auto shown = readText(draw(text));
    EXPECT_TRUE(shown.startsWith("Electric Pia")) << shown.toStdString();
    EXPECT_FALSE(shown.contains("Harbour")) << shown.toStdString();
}

TEST_F(Texts, nameInATallRowBecomesAsSmallAsOtherLabelsBeforeItIsCut)
{
    auto& text = make<WsTextAutoSizing>({200, 80});
    text.setSmallestName(26);
    text.setString("Warm Strings");
    EXPECT_EQ(readText(draw(text)), "Warm Strings");
    text.setString("Harbour Lights, Second Verse");
    EXPECT_FALSE(readText(draw(text)).contains("Verse"));
    // The 17 characters reach just past "Harbour Lights, " to the S, the first letter that differs
    // from the other name, so the text has to shrink further until that letter shows.
    text.setSmallestName(26, 17);  // beside "Harbour Lights, First Verse"
    text.setString("Harbour Lights, Second Verse");
    const auto shown = readText(draw(text));
    EXPECT_TRUE(shown.startsWith("Harbour Lights, S")) << shown.toStdString();
}

TEST_F(Texts, valueThatIsTooWideCannotBeTakenForAnother)
{
    auto& text = make<WsTextAutoSizing>({40, 50});
    const auto pictureOf = [&](const char* value) {
        text.setString(value);
        return draw(text);
    };
    // Each pair would look alike if the text were simply cut: "100 %" without its end could pass
    // for 10 %, and "2.4 kHz" for another unit.
    const std::pair<const char*, const char*> pairs[] {
        {"100 %", "10 %"}, {"-18.1 dB", "-18.2 dB"}, {"R 18", "R 1"}, {"-\u221E", "-"}, {"2.4 kHz", "2.4 Hz"}};
    for (const auto& [one, other] : pairs)
        EXPECT_NE(pictureOf(one), pictureOf(other)) << one;
    // A unit that does not fit is left out whole, and the number stays complete.
    EXPECT_EQ(pictureOf("-18.1 dB"), pictureOf("-18.1")) << "and not -18.1d";
    text.setSize({55, 50});
    EXPECT_NE(pictureOf("14H"), pictureOf("14J")) << "names that begin with a number";
}

TEST_F(Texts, letterThatIsTooWideIsDrawnSmaller)
{
    auto& text = make<WsTextAutoSizing>({30, 60});
    text.setString("Warm Pad");
    const QRect letter = inkOf(draw(text));
    EXPECT_GT(letter.left(), 0);
    // The area's last column is 29, so ink that stops before it has not been cut off at the edge.
    EXPECT_LT(letter.right(), 29);
}

TEST_F(Texts, plainLineLosesItsMiddleAndEndlessOrUnprintableTextsAreCut)
{
    auto& text = make<WsCoreTextRenderer>({300, 50});
    text.setString("Begin " + QString(40, 'm') + " End");
    EXPECT_THAT(readText(draw(text)).toStdString(), testing::MatchesRegex("Begin.*End"));

    // The null, the bell and the line separator each turn into one space, which makes the picture
    // equal to that of "A   B".
    text.setString(QString("A") + QChar(0) + QChar(7) + QChar(0x2028) + 'B');
    const QImage unprintable = draw(text);
    text.setString("A   B");
    EXPECT_EQ(draw(text), unprintable);

    text.setString(QString(1'000'000, '\n'));
    // A million line breaks must not make the text a million lines high.
    EXPECT_LT(text.textHeight(), 5000);
}

TEST_F(Texts, mixerLabelHasOnlyItsValueInTheFullColour)
{
    auto& label = make<WsTextMixerLabel>({400, 160});
    const auto brightness = [&](int lines, bool hasValue, const QString& string) {
        label.setTextLines(lines);
        label.setHasValueString(hasValue);
        label.setString(string);
        const QImage picture = draw(label);
        // The two lines share the 160 pixels, so the name is in the upper 80 rows and the value in
        // the lower 80.
        return std::pair(brightestIn(picture, {0, 0, 400, 80}), brightestIn(picture, {0, 80, 400, 80}));
    };
    // About 70 % of the full 255. A label of a single line is not dimmed, even without a value.
    const auto dimmer = testing::AllOf(testing::Ge(177), testing::Le(180));
    EXPECT_THAT(brightness(2, true, "Gain\n12"), testing::Pair(dimmer, 255));
    EXPECT_THAT(brightness(2, false, "Gain\n12"), testing::Pair(dimmer, dimmer));
    EXPECT_THAT(brightness(1, false, "Gain"), testing::Pair(255, 255));
}

TEST_F(Texts, sharpStandsSmallerBesideItsNoteInTheMiddle)
{
    auto& note = make<WsTextSingleNoteRender>({400, 200});
    note.setString("F");
    const QRect alone = inkOf(draw(note));
    // A second F takes the place of the sharp, so that both heights can be compared directly: the
    // second should be two thirds of the first.
    note.setString("F\nF");
    const QImage picture = draw(note);
    // The last 40 columns of the ink hold the second letter alone; `both` must be known before
    // they can be cut out.
    const QRect both = inkOf(picture), second = inkOf(picture.copy(both.right() - 40, 0, 100, 400));
    EXPECT_NEAR(both.center().x(), 200, 12);
    EXPECT_EQ(both.bottom(), alone.bottom());
    EXPECT_NEAR(second.height(), alone.height() * 2 / 3, 2);
    EXPECT_LT(second.top(), alone.top());
}

TEST_F(Texts, blockPutsEachWordWhereTheEditorHasIt)
{
    auto& block = make<WsTextBlockRenderer>({400, 400});
    QFont font = stageFont();
    font.setPointSize(16);
    // The editor is the reference for tabs and for the direction of writing: the block must put
    // the word where the editor's cursor stands.
    WsMonoFontTextView editor;
    editor.resize(600, 200);
    editor.show();
    const QString shalom = QStringLiteral("\u05E9\u05DC\u05D5\u05DD");
    for (const auto& [before, word] :
        {std::pair<QString, QString> {"\t", "I"}, {"Am7\t", "I"}, {"F\tC\t", "I"}, {"", shalom}, {shalom, "!"}}) {
        // What comes before the word is black on black, so the ink begins with the word itself.
        const AttributedString string {{before, font, Qt::black}, {word, font, Qt::white}};
        block.setAttributedString(string);
        editor.showText(string, {font, Qt::white});
        auto cursor = editor.textCursor();
        const bool isHebrew = (before + word).isRightToLeft();
        // Hebrew runs from right to left, so the left end of the word is the position after its
        // last letter.
        cursor.setPosition(int(before.size() + (isHebrew ? word.size() : 0)));  // its left end
        // The cursor is in screen pixels and includes the document's margin. Without the margin
        // and converted to points, it can be compared with the block, which has 1.5 pixels to a
        // point.
        const double points =
            (editor.cursorRect(cursor).center().x() - editor.document()->documentMargin()) * 72 / editor.logicalDpiX();
        EXPECT_NEAR(inkOf(draw(block)).left(), 1.5 * points, 5) << before.toStdString() << word.toStdString();
    }
}

TEST_F(Texts, anArrowTellsThatABlockHasMoreLinesThanItsAreaShows)
{
    auto& block = make<WsTextBlockRenderer>({400, 100});
    QFont font = stageFont();
    font.setPointSize(24);
    // Empty lines at the end are no reason for an arrow, but they count as soon as a letter
    // follows them below the area.
    for (const auto& [text, isCut] :
        {std::pair("A\nB", false), {"A\nB\n\n", false}, {"A\nB\nC", true}, {"A\nB\n\n\nC", true}}) {
        block.setAttributedString({{text, font, Qt::white}});
        // The arrow is looked for in the lower right corner of the area, which these short lines
        // do not reach.
        EXPECT_EQ(countPixels(draw(block).copy(360, 60, 40, 40), IsAbout({1, 1, 1})) > 20, isCut) << text;
    }
}

TEST_F(Texts, blockWrapsStyledParagraphsFromTheTopAndGrowsWithTheZoom)
{
    auto& block = make<WsTextBlockRenderer>({400, 400});
    QFont font = stageFont();
    font.setPointSize(24);
    block.setAttributedString({{"The harbour lights are ", font}, {"going out\n", font, Qt::green},
        {"Chorus", font, Qt::white, TextAlignment::Right}});
    const QImage picture = draw(block);
    EXPECT_EQ(readText(picture), "The harbour lights are going out Chorus");
    EXPECT_LT(inkOf(picture).top(), 15);
    // The first paragraph wraps, and its green words are looked for in the second row of 42
    // pixels. The right-aligned paragraph comes below, with its ink in the right part of the
    // picture.
    EXPECT_GT(countPixels(picture.copy(0, 42, 200, 42), IsAbout({0, 1, 0})), 300);
    EXPECT_GT(inkOf(picture.copy(0, 100, 400, 42)).left(), 250);

    block.setAttributedString({{"H", font}});
    const int height = inkOf(draw(block)).height();
    // Half the scaling factor makes the letters twice as high, without setting the string again.
    block.setTargetRectTextureSizeScalingFactor({0, 0, 400, 400}, {400, 400}, 0.5);
    EXPECT_NEAR(inkOf(draw(block)).height(), 2 * height, 2);

    // An empty area with a factor of 0, followed by an endless word, just has to be survived:
    // nothing is drawn or compared afterwards.
    block.setTargetRectTextureSizeScalingFactor({}, {0, 0}, 0);
    block.setAttributedString({{QString(1'000'000, 'x'), font}});
}
