// GL items by their creators. They are iterated in the order in which they were added, so that blended controls that
// overlap look the same in every run:
//
//     for (WsGLItem& item : glItems())
//     for (auto& item : glItems().as<WsGLMixerItem>())
//     for (auto& knob : glItems().rtItems<WsRTCHKnob>())
#pragma once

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
    // Does nothing if the creator already has an item here.
    void add(const std::shared_ptr<WsGLItem>& item)
    {
        if (m_items.emplace(item->creatorPtr(), item).second)
            m_order.push_back(item.get());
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
    // The items, or their RT items, cast to the class that the caller knows them all to have.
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
    std::unordered_map<WsCreator, std::shared_ptr<WsGLItem>> m_items;
    Order m_order;
};
