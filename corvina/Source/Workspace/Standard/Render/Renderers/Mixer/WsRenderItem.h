// The base of the nodes that draw mixer controls, which lie below the WsRenderLabel. Before each pass it sorts the
// items: normal ones are drawn opaque, dimmed ones under a WsDimmedBlending.
#pragma once

#include <ranges>

#include "corvina/Source/Workspace/Standard/Render/Items/WsRTMixerItem.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsMeshRenderer.h"

class WsRenderItem : public WsMeshRenderer {
public:
    using WsMeshRenderer::WsMeshRenderer;

protected:
    void bind(GLContext& gl) override;

    bool hasNormalItems() const { return !m_normalItems.empty(); }
    bool hasDimmedItems() const { return !m_dimmedItems.empty(); }
    template <typename Item>
    auto normalItems() const
    {
        return as<Item>(m_normalItems);
    }
    template <typename Item>
    auto dimmedItems() const
    {
        return as<Item>(m_dimmedItems);
    }
    template <typename Item>
    auto selectedItems() const
    {
        return as<Item>(m_selectedItems);
    }

    // Draws the lights of the set that have a name, with the current matrix.
    void drawLights(GLContext& gl, const WsLightSet& lights, std::span<const std::string> names) const;

private:
    using Items = std::vector<const WsRTMixerItem*>;

    template <typename Item>
    static auto as(const Items& items)
    {
        return items | std::views::transform([](auto* item) -> const Item& { return static_cast<const Item&>(*item); });
    }

    Items m_normalItems;
    Items m_dimmedItems;
    Items m_selectedItems;
};
