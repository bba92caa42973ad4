/*
 * Draws shelves as lines, and plates as either images or lit panels. addGLItem() puts an item into
 * the base class's map and also into m_plates or m_shelves by its type; update() then loads the
 * images and line vertices that are flagged as changed. drawPass1() splits plates and lines by
 * onBackgroundShelf and draws the background group of each kind first. Selection is shown in
 * drawPass3(), where panels are outlined by drawOutlineItems() and images by their own quads.
 */
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsRenderShelf.h"

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLDeallocHelper.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLUtilities.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTShelfItem.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsGLImageItem.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLAbstractTexture.h"

using namespace drawing;

namespace {

using WsGLBackgroundItem = WsGLImageItem;
using ImageVertices = WsRTBackgroundItem::Image::Vertices;

constexpr glColor selectionColor {0, 0.5F, 1, 1};
// The order is that of frameMatrices and of the scalers in drawPanel(): one index picks the name,
// the place and the texture matrix of a piece.
constexpr std::array<std::string_view, 9> plateNames {
    "Left", "Right", "Top", "Bottom", "TopLeft", "TopRight", "BottomLeft", "BottomRight", "Main"};

// Its vertex buffer holds the guides, then the edges.
class WsGLShelfItem : public WsGLBufferedItem {
public:
    using WsGLBufferedItem::WsGLBufferedItem;

    void update(GLContext& gl);
    void draw(const Lines& lines) const;

private:
    // Counts vertices, not floats. It is also the index at which the edges begin in the buffer.
    int m_gridVertexCount = 0;
    bool m_hasEdges = false;
};

void WsGLShelfItem::update(GLContext& gl)
{
    const auto& shelf = rtItem<WsRTShelfItem>();
    // The order of the two tests matters: while the lines are not shown, needsUpload is not
    // touched, so a change made in that time is uploaded once they are shown.
    if (!shelf.showsLines || !std::exchange(needsUpload, false))
        return;
    m_gridVertexCount = int(shelf.gridVertices.size() / 2);
    // Two edges of 2 vertices with 2 floats each need 8 floats.
    m_hasEdges = !shelf.onBackgroundShelf && shelf.edgeVertices.size() >= 8;
    // Copies whole vertices only: 41 floats make 20 vertices, so 40 are copied and the edges begin
    // exactly at vertex 20.
    std::vector<float> vertices(shelf.gridVertices.begin(), shelf.gridVertices.begin() + 2 * m_gridVertexCount);
    vertices.insert(vertices.end(), shelf.edgeVertices.begin(), shelf.edgeVertices.end());
    gl.glBindBuffer(GL_ARRAY_BUFFER, vertexBuffer);
    gl.glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(vertices.size() * sizeof(float)), vertices.data(), GL_STREAM_DRAW);
}

void WsGLShelfItem::draw(const Lines& lines) const
{
    if (m_gridVertexCount > 0)
        lines.draw(vertexBuffer, grey(1, 0.5F), 0, m_gridVertexCount);
    if (!m_hasEdges)
        return;
    // With 20 guide vertices, edge 0 starts at vertex 20 and edge 1 at 22.
    const auto drawEdge = [&](int edge, float alpha) {
        lines.draw(vertexBuffer, grey(1, alpha), m_gridVertexCount + 2 * edge, 2);
    };
    const auto& shelf = rtItem<WsRTShelfItem>();
    const bool isMoving = shelf.manipulation == WsShelfManipulation::Moving;
    // A visible shelf shows both edges at full strength. A hidden one that is being moved shows
    // edge 0 in full and edge 1 at a quarter; a hidden one that is not being moved shows just edge
    // 0, at a quarter.
    if (!shelf.isHidden || isMoving)
        drawEdge(1, shelf.isHidden ? 0.25F : 1);
    drawEdge(0, !shelf.isHidden || isMoving ? 1 : 0.25F);
}

// Call this with the texture bound, or with a program that needs none.
void drawImageQuads(GLContext& gl, const WsGLBackgroundItem& plate)
{
    const auto& clone = plate.rtItem<WsRTBackgroundItem>();
    loadMatrix(gl, clone.image.displayMatrix);
    WsGLBindQuads(gl, plate.vertexBuffer);
    // Dividing the byte offset by the vertex size gives the index of the first vertex. 36 vertices
    // are 9 quads, for the borders and the stretched middle; an image with another target is a
    // single quad.
    gl.glDrawArrays(GL_QUADS, offsetof(ImageVertices, quads) / sizeof(WsQuadVertex), clone.isTexture2D ? 36 : 4);
}

}  // namespace

std::shared_ptr<WsGLItem> WsRTShelfItem::createGLItem() { return std::make_shared<WsGLShelfItem>(shared_from_this()); }

std::shared_ptr<WsGLItem> WsRTBackgroundItem::createGLItem()
{
    return std::make_shared<WsGLBackgroundItem>(shared_from_this());
}

void WsRTBackgroundItem::setTexture(std::shared_ptr<WsGLAbstractTexture> texture)
{
    if (texture == image.tex)
        return;
    // Read before the move below empties texture. A null texture counts as not 2D.
    isTexture2D = texture && texture->textureTarget() == GL_TEXTURE_2D;
    image.tex = std::move(texture);
    image.reloadImage = true;
}

WsRenderShelf::WsRenderShelf(WsRenderHost& workspace) : WsMeshRenderer(workspace, themeMesh(workspace, "Glass Plate"))
{
    m_outlineLayer = 1;
    createObjects(plateNames);
    createTextureSet(workspace, {32, 32});
}

void WsRenderShelf::addGLItem(const std::shared_ptr<WsGLItem>& item)
{
    WsMeshRenderer::addGLItem(item);
    if (const auto* plate = dynamic_cast<WsRTBackgroundItem*>(&item->rtItem())) {
        m_plates.add(item);
        static_cast<WsGLBackgroundItem&>(*item).noteChanges(plate->image);
    } else if (const auto* shelf = dynamic_cast<WsRTShelfItem*>(&item->rtItem())) {
        m_shelves.add(item);
        static_cast<WsGLShelfItem&>(*item).needsUpload |= shelf->linesChanged;
    }
}

void WsRenderShelf::removeGLItem(WsCreator creator)
{
    m_plates.take(creator);
    m_shelves.take(creator);
    WsMeshRenderer::removeGLItem(creator);
}

void WsRenderShelf::update(GLContext& gl)
{
    for (auto& plate : m_plates.as<WsGLBackgroundItem>())
        plate.update(gl, deallocHelper(), plate.rtItem<WsRTBackgroundItem>().image);
    for (auto& shelf : m_shelves.as<WsGLShelfItem>())
        shelf.update(gl);
}

void WsRenderShelf::drawPass1(GLContext& gl, WsGLRenderer& renderer)
{
    if (glItems().empty())
        return;
    {
        // GL neither tests nor writes depth while the test is disabled, so background images
        // cannot hide anything drawn later.
        const Disabled flat(gl, GL_DEPTH_TEST);
        drawImages(gl, renderer, true);
    }
    drawImages(gl, renderer, false);
    {
        const Disabled flat(gl, GL_DEPTH_TEST);
        // Order alone decides here: background panels, then the background lines, then the
        // foreground panels over both.
        drawPanels(gl, renderer, true);
        drawLines(gl, renderer, true);
        drawPanels(gl, renderer, false);
    }
    drawLines(gl, renderer, false);
}

void WsRenderShelf::drawImages(GLContext& gl, WsGLRenderer& renderer, bool onBackgroundShelf) const
{
    for (const auto& plate : m_plates.as<WsGLBackgroundItem>()) {
        const auto& clone = plate.rtItem<WsRTBackgroundItem>();
        if (!clone.isImage || clone.onBackgroundShelf != onBackgroundShelf)
            continue;
        // An image without a texture is skipped, but in layout mode a cross marks its place, read
        // from the same vertex buffer at the offset of cross.
        if (!plate.texture.bind(gl)) {
            loadMatrix(gl, clone.image.displayMatrix);
            if (clone.image.isInLayoutMode)
                Lines(gl, renderer).drawCross(plate.vertexBuffer, offsetof(ImageVertices, cross));
            continue;
        }
        if (clone.isTexture2D) {
            // Smaller levels would blur the thin borders into the stretched middle.
            gl.glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
            useProgram(gl, renderer.shaders.PureTexture);
        } else {
            useProgram(gl, renderer.shaders.Photo);
        }
        drawImageQuads(gl, plate);
    }
}

void WsRenderShelf::drawPanels(GLContext& gl, WsGLRenderer& renderer, bool onBackgroundShelf)
{
    useProgram(gl, renderer.shaders.LNormScalerTexSpec);
    bind(gl);
    for (const auto& plate : m_plates.rtItems<WsRTBackgroundItem>())
        if (!plate.isImage && plate.onBackgroundShelf == onBackgroundShelf)
            drawPanel(gl, renderer, plate.panel);
    unbind(gl);
}

void WsRenderShelf::drawPanel(GLContext& gl, WsGLRenderer& renderer, const WsRTBackgroundItem::Panel& panel) const
{
    const auto& shader = renderer.shaders.LNormScalerTexSpec;
    // A location of -1 means that the program has no such uniform. Brightness is then halved, 1
    // becoming 0.5, and GL ignores the upload to -1 in the loop.
    gl.glUniform1f(shader.brightness, shader.scalerMatrix != -1 ? panel.brightness : panel.brightness / 2);
    const std::array scalers {&panel.yDispMatrix, &panel.yDispMatrix, &panel.xDispMatrix, &panel.xDispMatrix,
        &panel.cornerDispMatrix, &panel.cornerDispMatrix, &panel.cornerDispMatrix, &panel.cornerDispMatrix,
        &panel.primaryDispMatrix};
    for (size_t piece = 0; piece < plateNames.size(); ++piece) {
        gl.glUniformMatrix4fv(shader.scalerMatrix, 1, GL_FALSE, scalers[piece]->data());
        gl.glUniformMatrix4fv(shader.texMatrix, 1, GL_FALSE, (panel.textureMatrices.*frameMatrices[piece]).data());
        draw(gl, panel.*frameMatrices[piece], {plateNames[piece]});
    }
}

void WsRenderShelf::drawLines(GLContext& gl, WsGLRenderer& renderer, bool onBackgroundShelf) const
{
    if (!renderer.drawsHelperVisuals)
        return;
    for (const auto& item : m_shelves.as<WsGLShelfItem>()) {
        const auto& shelf = item.rtItem<WsRTShelfItem>();
        // A hidden shelf keeps its lines while it is manipulated, which is when
        // WsGLShelfItem::draw() uses its weaker alphas.
        if (shelf.onBackgroundShelf == onBackgroundShelf && shelf.showsLines
            && (!shelf.isHidden || shelf.isManipulated)) {
            loadMatrix(gl, shelf.transformMatrix);
            item.draw(Lines(gl, renderer));
        }
    }
}

void WsRenderShelf::drawPass3(GLContext& gl, WsGLRenderer& renderer)
{
    if (!hasSelectedItem())
        return;
    WsMeshRenderer::drawPass3(gl, renderer);
    for (const auto& plate : m_plates.as<WsGLBackgroundItem>()) {
        const auto& clone = plate.rtItem<WsRTBackgroundItem>();
        if (!clone.isSelected || !clone.isImage)
            continue;
        // The selection program cannot read a rectangle texture, whose outline is therefore its whole quad.
        if (clone.isTexture2D && plate.texture.bind(gl))
            useSelectionProgram(gl, renderer, selectionColor);
        else
            useProgram(gl, renderer.shaders.PureColor);
        drawImageQuads(gl, plate);
    }
}

void WsRenderShelf::drawOutlineItems(GLContext& gl, WsGLRenderer& renderer)
{
    useProgram(gl, renderer.shaders.PureColor);
    setPureColor(gl, renderer, selectionColor);
    // Images are left out because drawPass3() draws them itself, with their textures where it can.
    for (const auto& plate : m_plates.rtItems<WsRTBackgroundItem>())
        if (plate.isSelected && !plate.isImage)
            drawFrame(gl, plate.panel, plateNames);
}
