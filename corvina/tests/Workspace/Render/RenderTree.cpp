/*
 * Checks in which order the render tree draws its items, what it keeps of removed ones and when it
 * marks the scene as changed. Most tests add items to an offscreen stage under recording render
 * nodes, let it draw, and compare the strings that nodes and GL items appended to one shared list.
 * Taking the list empties it, so an expectation covers what happened since the one before. The
 * others look at fields of the renderer, at pixels of a real mesh or at linked shaders.
 */
#include <gmock/gmock.h>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMesh.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGraphicsLevel.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsDimmedBlending.h"
#include "corvina/tests/Workspace/Render/OffscreenStage.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

std::vector<std::string> calls;

std::vector<std::string> takeCalls() { return std::exchange(calls, {}); }

struct BufferedGLItem : WsGLItem {
    using WsGLItem::WsGLItem;
    void prepareGL(GLContext& gl) override
    {
        WsGLItem::prepareGL(gl);
        gl.glGenBuffers(1, &buffer);
        // glGenBuffers only reserves a name; the buffer itself comes into being when the name is
        // first bound.
        gl.glBindBuffer(GL_ARRAY_BUFFER, buffer);
        calls.emplace_back("prepare");
    }
    void freeGL(WsGLDeallocHelper& helper) override
    {
        // Nothing is deleted here: the helper queues the name until it is told to free in a
        // context.
        helper.addVBO(buffer);
        calls.emplace_back("free");
    }
    GLuint buffer = 0;
};

struct NamedItem : WsRTItem {
    explicit NamedItem(std::string itemName) : name(std::move(itemName)) {}
    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<NamedItem>(*this); }
    std::string name;
};

struct BufferedItem : NamedItem {
    using NamedItem::NamedItem;
    // Overridden again, because the inherited clone() would return a plain NamedItem, which has no
    // createGLItem() of its own.
    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<BufferedItem>(*this); }
    // shared_from_this() needs an item that a shared_ptr owns. Clones have one; the items on the
    // tests' stacks do not.
    std::shared_ptr<WsGLItem> createGLItem() override { return std::make_shared<BufferedGLItem>(shared_from_this()); }
};

// Writes down what it is asked to draw: "draw A: first second".
template <char letter, int outlineLayer = 0>
struct Recorder : WsRenderNode {
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace)
    {
        return std::make_unique<Recorder>(workspace);
    }
    explicit Recorder(WsRenderHost& workspace) : WsRenderNode(workspace)
    {
        // The letter also chooses the behaviour: 'T' puts the node into the layer of texts, 'G'
        // makes it take part in the glow pass.
        m_layer = letter == 'T' ? WsStageLayer::Texts : WsStageLayer::Controls;
        m_outlineLayer = outlineLayer;
        m_drawsGlow = letter == 'G';
    }
    void record(const std::string& pass) const
    {
        auto call = pass + ' ' + letter + ':';
        // Names are joined in the order in which the node holds its items, so comparing the string
        // also checks their order.
        for (const auto& item : glItems().template rtItems<NamedItem>())
            call += ' ' + item.name;
        calls.push_back(call);
    }
    void update(GLContext&) override { calls.push_back(std::string("update ") + letter); }
    void drawItems(GLContext&, WsGLRenderer&) override { record("draw"); }
    void drawGlowItems(GLContext&, WsGLRenderer&) override { record("glow"); }
    void drawOutlineItems(GLContext&, WsGLRenderer&) override { record("outline"); }
};

const auto classA = WsRenderClass::of<Recorder<'A'>>();
const auto classG = WsRenderClass::of<Recorder<'G'>>();
const auto classP = WsRenderClass::of<Recorder<'P'>>();
const auto classOfTexts = WsRenderClass::of<Recorder<'T'>>();
const auto classOfUpperOutline = WsRenderClass::of<Recorder<'U', 1>>();

struct KnobItem : WsRTItem {
    std::shared_ptr<WsRTItem> clone() const override { return std::make_shared<KnobItem>(*this); }
    WsMatrix matrix;
    bool isDimmed = false;
};

// The cap of the theme's knob, in white.
struct KnobNode : WsRenderNode {
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace)
    {
        return std::make_unique<KnobNode>(
            workspace, WsGLMesh::meshForPath(workspace.meshPathInCurrentThemeForKey("Directional Knob")));
    }
    using WsRenderNode::WsRenderNode;
    void drawItems(GLContext& gl, WsGLRenderer& renderer) override
    {
        gl.glUseProgram(renderer.shaders.PureColor.program);
        gl.glUniform4f(renderer.shaders.PureColor.color, 1, 1, 1, 1);
        for (const auto& knob : glItems().rtItems<KnobItem>()) {
            // The guard is built for a dimmed knob alone and destroyed at the end of its round,
            // before the next knob is drawn.
            std::optional<WsDimmedBlending> dimmed;
            if (knob.isDimmed)
                dimmed.emplace(gl, renderer);
            // Replaces the current matrix instead of multiplying it, so a knob's matrix has to
            // hold its whole transformation.
            gl.glLoadMatrixf(knob.matrix.data());
            drawObject(gl, "Knob");
        }
    }
    void drawOutlineItems(GLContext& gl, WsGLRenderer&) override
    {
        // Sets neither program nor colour: the outline is drawn with whatever the caller made
        // current.
        for (const auto& knob : glItems().rtItems<KnobItem>()) {
            gl.glLoadMatrixf(knob.matrix.data());
            if (knob.isSelected)
                drawObject(gl, "Knob");
        }
    }
};

class RenderTree : public testing::Test {
protected:
    void SetUp() override { calls.clear(); }
    OffscreenStage stage {{140, 88}};
    // Has to stay below `stage`, since members are initialized in the order of their declaration.
    WsGLRenderer& root = stage.renderer();
};

}  // namespace

TEST_F(RenderTree, drawsChildrenBeforeParentsAndEqualItemsInTheOrderTheyCame)
{
    NamedItem z("z"), y("y"), x("x");
    stage.add(x, classG, classP);
    stage.add(z, classA, classP);
    stage.add(y, classG, classP);
    // The tree shows the item as it was when last added: this change arrives with the next add(),
    // the later one never does.
    x.name = "changed";
    stage.add(x, classG, classP);
    x.name = "not queued";

    stage.draw();
    // P draws the items of both its children in the order x, z, y of their first arrival. Adding x
    // again renamed it but kept its place. Only the topmost node is updated.
    EXPECT_THAT(takeCalls(), ElementsAre("update P", "draw A: z", "draw G: changed y", "draw P: changed z y"));
    stage.drawGlow();
    EXPECT_THAT(takeCalls(), ElementsAre("glow G: changed y"));

    stage.remove(z);
    stage.delete_(x);
    stage.draw();
    // With z gone, A has no items left and is not asked to draw at all.
    EXPECT_THAT(takeCalls(), ElementsAre("update P", "draw G: y", "draw P: y"));
}

TEST_F(RenderTree, whatIsInFrontDoesNotDependOnWhatCameFirst)
{
    NamedItem upper("upper"), lower("lower"), right("right"), text("text");
    upper.order = {.fromTop = 1};
    lower.order = {.fromTop = 2};
    right.order = {.fromTop = 2, .fromLeft = 1};
    for (auto* item : {&right, &upper, &lower})
        stage.add(*item, classG);
    // Adding the item under another class moves it: G no longer draws it afterwards.
    stage.add(right, classA);
    stage.add(text, classOfTexts);
    stage.draw();
    EXPECT_THAT(takeCalls(),
        ElementsAre("update T", "update A", "update G", "draw T: text", "draw A: right", "draw G: upper lower"));

    // From 1 to 3, which puts it behind lower with its 2. As lower is then removed and comes back
    // last, an order by arrival would give "upper lower" instead.
    upper.order.fromTop = 3;
    stage.add(upper, classG);
    stage.remove(lower);
    stage.add(lower, classG);
    stage.draw();
    EXPECT_EQ(takeCalls().back(), "draw G: lower upper") << "it was moved";
}

TEST_F(RenderTree, removedItemKeepsItsBufferForTheNextTimeUntilItIsDeleted)
{
    BufferedItem box("box");
    stage.add(box, classA);
    stage.remove(box);  // before its first frame
    stage.draw();
    // A frame follows the removal too, so the tree gets its chance to free the buffer too early.
    for (int round = 0; round < 3; ++round) {
        stage.add(box, classA);
        stage.draw();
        stage.remove(box);
        stage.draw();
    }
    // One for all four times that the box was added, counting the one before its first frame.
    EXPECT_EQ(std::count(calls.begin(), calls.end(), "prepare"), 1);
    EXPECT_EQ(std::count(calls.begin(), calls.end(), "free"), 0);

    calls.clear();
    stage.delete_(box);
    // The second call must find nothing to do, or the buffer's name would be queued twice.
    stage.delete_(box);
    EXPECT_THAT(takeCalls(), ElementsAre("free"));

    // The stage checks at its end that these two leave no buffer behind.
    BufferedItem shown("shown"), parked("parked");
    stage.add(shown, classA);
    stage.add(parked, classA);
    stage.draw();
    // It has been drawn, so it owns a buffer although it is no longer in the tree.
    stage.remove(parked);
}

TEST_F(RenderTree, sceneChangesOnlyWhenTheSelectionDoes)
{
    NamedItem item("item");
    const auto changesScene = [&](bool isSelected, bool force) {
        // Cleared first, so that the result speaks of this add() alone.
        root.sceneChanged = false;
        item.isSelected = isSelected;
        item.forceRerenderSelection = force;
        stage.add(item, classA);
        EXPECT_EQ(root.hasSelection(), isSelected);
        // The request is used up: add() resets it in the caller's own item, whether or not the
        // item is selected.
        EXPECT_FALSE(item.forceRerenderSelection);
        return root.sceneChanged;
    };
    // Forcing counts for selected items only, and a new item without selection is no change
    // either.
    EXPECT_FALSE(changesScene(false, true));
    EXPECT_TRUE(changesScene(true, false));
    EXPECT_FALSE(changesScene(true, false));
    // Selected before and after, so it is the forcing alone that changes the scene.
    EXPECT_TRUE(changesScene(true, true));
    EXPECT_TRUE(changesScene(false, false));

    // Selects the item again, to give remove() a selection that it can take away.
    changesScene(true, false);
    root.sceneChanged = root.glowChanged = false;
    stage.remove(item);
    EXPECT_TRUE(root.sceneChanged && root.glowChanged);
    EXPECT_FALSE(root.hasSelection());
}

TEST_F(RenderTree, outlinesAreDrawnInLayersAndInEditModeOnly)
{
    NamedItem upper("upper"), lower("lower"), plain("plain");
    upper.isSelected = lower.isSelected = true;
    stage.add(upper, classOfUpperOutline);
    stage.add(lower, classA);
    stage.add(plain, classG);
    const auto outlines = [&] {
        stage.draw();
        std::erase_if(calls, [](const auto& call) { return !call.starts_with("outline"); });
        return takeCalls();
    };
    // The outline layer decides, 0 for A before 1 for U, although U's item came first. G has
    // nothing selected and gets no call.
    EXPECT_THAT(outlines(), ElementsAre("outline A: lower", "outline U: upper"));
    root.renderMode = WsWindowMode::Perform;
    EXPECT_THAT(outlines(), IsEmpty());
}

TEST_F(RenderTree, groupRunsItsCommandsInOrderAndUnitesTheirBounds)
{
    // An empty group must not ask for a new frame.
    root.needsDraw = false;
    root.processRenderCommand({RIS_GROUP, renderItemStore::Group()});
    EXPECT_FALSE(root.needsDraw);

    // The third command has an operation of number 99 and must leave matrix and bounds as the
    // first two made them.
    root.processRenderCommand({RIS_GROUP,
        renderItemStore::Group {{RIS_ORTHOMATRIX, WsMatrix::scale(2), {}, {}, {1.5, 2, 3, 4}},
            {RIS_ORTHOMATRIX, WsMatrix::scale(3), {}, {}, {10, 10, 5.2, 5}}, {WsRenderOperation(99)}}});
    EXPECT_EQ(root.orthoMatrix, WsMatrix::scale(3));
    // The bounds reach from 1.5 to 15.2 across and from 2 to 15 down. Rounded outwards that is 1
    // to 16 and 2 to 15, so 15 wide and 13 high.
    EXPECT_EQ(root.dirtyRect, QRect(1, 2, 15, 13));
    EXPECT_TRUE(root.needsDraw);
}

TEST_F(RenderTree, meshOfTheThemeShowsWhereItsMatrixPutsIt)
{
    KnobItem normal, dimmed;
    normal.matrix = stage.matrixAt({30, 60}, 8);
    normal.isSelected = true;
    dimmed.matrix = stage.matrixAt({100, 30}, 8);
    dimmed.isDimmed = true;
    // Added first and so drawn first: if its dimming outlasted it, the normal knob would not be
    // pure white.
    stage.add(dimmed, WsRenderClass::of<KnobNode>());
    stage.add(normal, WsRenderClass::of<KnobNode>());

    const auto picture = stage.draw();
    EXPECT_EQ(picture.pixelColor(stage.pixelAt({30, 57})), QColor(Qt::white));
    // About three tenths of white over the black ground, as 77 / 255 is 0.3; rounding may shift it
    // by one.
    EXPECT_NEAR(picture.pixelColor(stage.pixelAt({100, 27})).red(), 77, 1);
    // In a picture turned upside down the knob at height 60 would lie at 88 - 60 = 28 and cover
    // this point.
    EXPECT_EQ(picture.pixelColor(stage.pixelAt({30, 27})), QColor(Qt::black));

    root.learnModeOutline = true;
    const auto outlines = stage.drawOutlines();
    EXPECT_EQ(outlines.pixelColor(stage.pixelAt({30, 57})), QColor(255, 64, 102));
    // The dimmed knob is not selected and so has no outline.
    EXPECT_EQ(outlines.pixelColor(stage.pixelAt({100, 27})), QColor(Qt::black));
}

TEST(RenderShaders, everyProgramLinksAtEveryGraphicsLevel)
{
    for (const auto& graphics : {WsGraphics(), WsGraphics {.level = 1, .isGMAX3100 = true}}) {
        // Must come before the stage, whose renderer picks its shaders for the graphics in force;
        // the log must too, to catch their messages.
        const WsForcedGraphics forced(graphics);
        LogCapture log;
        OffscreenStage stage;
        const auto& shaders = stage.renderer().shaders;
        EXPECT_EQ(log.take(), "");
        // OpenGL gives -1 as the location of a uniform that the linked program does not have.
        EXPECT_GE(shaders.PureColor.color, 0);
        // At level 1 both names stand for one program, at the default level for two.
        EXPECT_EQ(shaders.LTexSpec.program == shaders.LNormTexSpec.program, graphics.level == 1);
    }
}
