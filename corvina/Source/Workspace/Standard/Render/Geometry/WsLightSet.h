// Some of a control's lights, by their numbers. It is walked in ascending order: for (const int light : litLights).
#pragma once

#include <algorithm>
#include <vector>

class WsLightSet {
public:
    // The lights from `first` to `end` - 1.
    static WsLightSet range(int first, int end)
    {
        WsLightSet lights;
        lights.addRange(first, end);
        return lights;
    }

    void add(int light)
    {
        const auto place = std::lower_bound(m_lights.begin(), m_lights.end(), light);
        if (light >= 0 && (place == m_lights.end() || *place != light))
            m_lights.insert(place, light);
    }
    void addRange(int first, int end)
    {
        for (int light = first; light < end; ++light)
            add(light);
    }
    void remove(int light) { std::erase(m_lights, light); }
    // Those of `count` lights that are not in this set.
    WsLightSet others(int count) const
    {
        WsLightSet rest;
        for (int light = 0; light < count; ++light)
            if (!contains(light))
                rest.m_lights.push_back(light);
        return rest;
    }

    bool contains(int light) const { return std::binary_search(m_lights.begin(), m_lights.end(), light); }
    bool empty() const { return m_lights.empty(); }
    size_t size() const { return m_lights.size(); }
    auto begin() const { return m_lights.begin(); }
    auto end() const { return m_lights.end(); }
    friend bool operator==(const WsLightSet&, const WsLightSet&) = default;

private:
    std::vector<int> m_lights;
};
