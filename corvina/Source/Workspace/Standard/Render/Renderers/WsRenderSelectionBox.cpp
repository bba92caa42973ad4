/*
 * Draws selection outlines and resize handles from two vertex buffers per item. addGLItem() flags
 * changed geometry, update() uploads it, and drawItems() paints without a depth test, so the order
 * of its calls decides what is on top. Filled handles mark the stencil buffer, and the outlines
 * that follow are kept out of the marked places.
 */
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsRenderSelectionBox.h"

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLDeallocHelper.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGraphicsLevel.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsSelectionBoxItem.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsStencil.h"

namespace {

class WsGLSelectionBox : public WsGLItem {
public:
    using WsGLItem::WsGLItem;

    const WsSelectionBoxItem& box() const { return rtItem<WsSelectionBoxItem>(); }

    void prepareGL(GLContext& gl) override
    {
        WsGLItem::prepareGL(gl);
        gl.glGenBuffers(1, &m_lineBuffer);
        gl.glGenBuffers(1, &m_boxBuffer);
    }
    void freeGL(WsGLDeallocHelper& helper) override
    {
        helper.addVBO(m_lineBuffer);
        helper.addVBO(m_boxBuffer);
    }
    void upload(GLContext& gl) const
    {
        upload(gl, m_boxBuffer, box().boxes);
        upload(gl, m_lineBuffer, box().lines);
    }
    void drawOutline(GLContext& gl) const { draw(gl, GL_LINES, box().renderMatrix, m_lineBuffer, box().lines, 3); }
    // Drawn as quads, the end points of a square's four sides fill the square.
    void drawHandles(GLContext& gl, GLenum mode) const
    {
        // Corners A, B, C, D give the sides AB, BC, CD, DA: 16 floats, so 8 points. As quads these
        // are ABBC and CDDA, two triangles that cover the square together.
        draw(gl, mode, box().transformMatrix, m_boxBuffer, box().boxes, 2);
    }

    bool uploadPending = false;

private:
    using Floats = std::vector<float>;

    static void upload(GLContext& gl, unsigned buffer, const Floats& floats)
    {
        gl.glBindBuffer(GL_ARRAY_BUFFER, buffer);
        gl.glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(floats.size() * sizeof(float)), floats.data(), GL_STREAM_DRAW);
    }
    static void draw(
        GLContext& gl, GLenum mode, const WsMatrix& matrix, unsigned buffer, const Floats& floats, int size)
    {
        drawing::loadMatrix(gl, matrix);
        gl.glBindBuffer(GL_ARRAY_BUFFER, buffer);
        gl.glVertexPointer(size, GL_FLOAT, 0, nullptr);
        // The count comes from the item's vector and not from the buffer: 24 floats of size 3 are
        // 8 vertices, or 4 lines. A vector that grows without geometryChanged would make this read
        // past the uploaded data.
        gl.glDrawArrays(mode, 0, int(floats.size()) / size);
    }

    unsigned m_lineBuffer = 0;
    unsigned m_boxBuffer = 0;
};

}  // namespace

std::shared_ptr<WsGLItem> WsSelectionBoxItem::createGLItem()
{
    return std::make_shared<WsGLSelectionBox>(shared_from_this());
}

void WsRenderSelectionBox::addGLItem(const std::shared_ptr<WsGLItem>& item)
{
    WsRenderNode::addGLItem(item);
    // m_uploadsPending spares update() the walk over the items when none has changed, so it has to
    // be set together with an item's own flag.
    if (auto& added = static_cast<WsGLSelectionBox&>(*item); added.box().geometryChanged)
        added.uploadPending = m_uploadsPending = true;
}

void WsRenderSelectionBox::update(GLContext& gl)
{
    if (!std::exchange(m_uploadsPending, false))
        return;
    for (auto& item : glItems().as<WsGLSelectionBox>())
        if (std::exchange(item.uploadPending, false))
            item.upload(gl);
}

void WsRenderSelectionBox::drawItems(GLContext& gl, WsGLRenderer&)
{
    const drawing::Disabled flat(gl, GL_DEPTH_TEST);
    // The buffers hold no texture coordinates, so the array is off while they are drawn and on
    // again at the end.
    gl.glDisableClientState(GL_TEXTURE_COORD_ARRAY);
    for (const auto& item : glItems().as<WsGLSelectionBox>())
        if (item.box().allowsResize)
            item.drawHandles(gl, GL_LINES);

    const drawing::Stencil mask(gl, stencil::handle);
    mask.showAndMark(stencil::handle);
    for (const auto& item : glItems().as<WsGLSelectionBox>())
        if (item.box().allowsResize && item.box().sitsOnShelf)
            item.drawHandles(gl, GL_QUADS);

    mask.showOutside(stencil::handle);
    drawOutlines(gl, false);
    std::optional<drawing::Enabled> dashes;
    if (!WsLowEndGraphics()) {
        // One bit per pixel, lowest first: 0x8F gives 4 on, 3 off, 1 on, and the last joins the
        // next 4 into dashes of 5 with gaps of 3.
        gl.glLineStipple(1, 0x8F8F);
        dashes.emplace(gl, GL_LINE_STIPPLE);
    }
    drawOutlines(gl, true);
    gl.glEnableClientState(GL_TEXTURE_COORD_ARRAY);
}

void WsRenderSelectionBox::drawOutlines(GLContext& gl, bool constrainedResize) const
{
    for (const auto& item : glItems().as<WsGLSelectionBox>())
        if (item.box().constrainedResize == constrainedResize)
            item.drawOutline(gl);
}
