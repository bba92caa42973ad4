/*
 * Sorts the clones into lists for the subclasses to draw from, and turns light numbers into mesh
 * object names.
 */
#include "corvina/Source/Workspace/Standard/Render/Renderers/Mixer/WsRenderItem.h"

void WsRenderItem::bind(GLContext& gl)
{
    // The lists point into the clones of the GL items, so they are rebuilt here and not kept from
    // the previous pass.
    for (Items* items : {&m_normalItems, &m_dimmedItems, &m_selectedItems})
        items->clear();
    for (const auto& item : glItems().rtItems<WsRTMixerItem>()) {
        (item.drawDimmed ? m_dimmedItems : m_normalItems).push_back(&item);
        if (item.isSelected)
            m_selectedItems.push_back(&item);
    }
    WsMeshRenderer::bind(gl);
}

void WsRenderItem::drawLights(GLContext& gl, const WsLightSet& lights, std::span<const std::string> names) const
{
    std::vector<std::string_view> objects;
    for (const int light : lights)
        if (size_t(light) < names.size())
            objects.push_back(names[size_t(light)]);
    drawObjects(gl, objects);
}
