// GL items by their creators. They are iterated in their drawing order:
//
//     for (WsGLItem& item : glItems())
//     for (auto& item : glItems().as<WsGLMixerItem>())
//     for (auto& knob : glItems().rtItems<WsRTCHKnob>())
#pragma once

#include <algorithm>
#include <type_traits>
#include <unordered_map>
#include <vector>

#include "corvina/Source/Workspace/Standard/Render/Tree/WsGLItem.h"

class WsGLItemMap {
    using Order = std::vector<WsGLItem*>;

    template <typename Item>
    struct Iterator {
        Order::const_iterator place;

        Item& operator*() const
        {
            if constexpr (std::is_base_of_v<WsGLItem, Item>)
                return static_cast<Item&>(**place);
            else
                return (*place)->template rtItem<Item>();
        }
        void operator++() { ++place; }
        bool operator==(const Iterator&) const = default;
    };
    template <typename Item>
    struct Range {
        const Order& order;

        Iterator<Item> begin() const { return {order.begin()}; }
        Iterator<Item> end() const { return {order.end()}; }
    };

public:
    // Call this again when the item has received a new clone, because its place in the drawing order may have changed.
    void add(const std::shared_ptr<WsGLItem>& item)
    {
        if (!m_items.emplace(item->creatorPtr(), item).second) {
            const auto place = std::ranges::find(m_order, item.get());
            const bool isAfterLast = place == m_order.begin() || !isBefore(*place, place[-1]);
            if (isAfterLast && (place + 1 == m_order.end() || !isBefore(place[1], *place)))
                return;
            m_order.erase(place);
        }
        m_order.insert(std::ranges::upper_bound(m_order, item.get(), isBefore), item.get());
    }
    // Both return null when the creator has none.
    std::shared_ptr<WsGLItem> find(WsCreator creator) const
    {
        const auto found = m_items.find(creator);
        return found != m_items.end() ? found->second : nullptr;
    }
    std::shared_ptr<WsGLItem> take(WsCreator creator)
    {
        auto item = find(creator);
        if (m_items.erase(creator))
            std::erase(m_order, item.get());
        return item;
    }

    bool empty() const { return m_order.empty(); }
    size_t size() const { return m_order.size(); }
    Iterator<WsGLItem> begin() const { return {m_order.begin()}; }
    Iterator<WsGLItem> end() const { return {m_order.end()}; }
    // The items, or their RT items, cast to a class that the caller knows to be right for all of them.
    template <typename GLItem>
    Range<GLItem> as() const
    {
        return {m_order};
    }
    template <typename RTItem>
    Range<RTItem> rtItems() const
    {
        return {m_order};
    }

private:
    static bool isBefore(const WsGLItem* a, const WsGLItem* b) { return a->rtItem().order < b->rtItem().order; }

    std::unordered_map<WsCreator, std::shared_ptr<WsGLItem>> m_items;
    Order m_order;
};
