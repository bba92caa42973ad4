/*
 * Turns one entry of a selector column into a text item that the selector's render node draws. The
 * constructor sets up the text renderer once, place() gives it an area and a string and queues the
 * item, and the destructor deletes the item. An entry with a null name gets no renderer, and
 * place() takes that as the sign to draw nothing.
 */
#include "corvina/Source/Workspace/Controls/Selector/WsPSNameDisp.h"

#include "corvina/Source/Workspace/Controls/Selector/WsPSSPlugin.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextAutoSizing.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"

WsPSNameDisp::WsPSNameDisp(WsPSSPlugin& selector, Entry entry) : m_selector(selector), m_entry(std::move(entry))
{
    if (m_entry.name.isNull())
        return;
    auto renderer = std::make_shared<WsTextAutoSizing>(TextureTarget::Rectangle, QSizeF(256, 32));
    renderer->setColor(QColor::fromRgbF(1, 1, 1, m_entry.isDimmed ? 2 / 3.0F : 1));
    renderer->setAlignment(m_entry.alignment);
    m_nameItem.setTextRenderer(std::move(renderer));
}

WsPSNameDisp::~WsPSNameDisp()
{
    // Unlike place(), this copes with a selector that has no workspace.
    if (auto* workspace = m_selector.standardWorkspace())
        workspace->deleteRenderDrawItem(m_nameItem);
}

void WsPSNameDisp::place(const WsMatrix& matrix, const QSizeF& rowSize, float indent)
{
    if (!m_nameItem.textRenderer)
        return;
    auto& workspace = *m_selector.standardWorkspace();
    QRectF area({-rowSize.width() / 2, -rowSize.height() / 2}, rowSize);
    // The indent comes off the side where the text begins. A row 100 wide with an indent of 10
    // spans -40 to 50, or -50 to 40 when aligned right.
    if (m_entry.isIndented)
        m_entry.alignment == TextAlignment::Right ? area.setRight(area.right() - indent)
                                                  : area.setLeft(area.left() + indent);
    m_nameItem.nameMatrix = matrix;
    const QSizeF pixels = workspace.projectSizeToWindowWithSizeWithMatrix(area.size(), matrix);
    m_nameItem.textRenderer->setTargetRectTextureSize(area, pixels);
    // The smallest line height is converted from the units of the row to pixels: a row 0.5 high
    // that covers 40 pixels has 80 pixels per unit.
    m_nameItem.textRenderer->setSmallestName(
        WsTextAutoSizing::smallestNameLine * pixels.height() / area.height(), m_entry.distinctLetters);
    m_nameItem.textRenderer->setString(m_entry.name);
    m_selector.addRenderItem(m_nameItem);
    m_hasBeenAdded = true;
}

void WsPSNameDisp::removeIfNeeded()
{
    // Clearing the flag makes a second call do nothing until place() has queued the item again.
    if (std::exchange(m_hasBeenAdded, false))
        m_selector.standardWorkspace()->removeRenderDrawItem(m_nameItem);
}
