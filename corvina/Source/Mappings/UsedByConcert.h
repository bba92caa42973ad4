// What all archives of a concert have used so far, such as MIDI ports or fonts: for limits on all of them together.
// Archives that belong to no open concert, such as those of settings, share one value. Main thread only.
#pragma once

#include <map>
#include <memory>

#include "corvina/Source/Mappings/EngineOfCoder.h"

template <typename Used>
class UsedByConcert {
public:
    Used& of(const Coder& coder)
    {
        std::erase_if(m_concerts, [](const auto& concert) { return concert.first.expired(); });
        const auto engine = engineOfCoder(coder);
        return engine ? m_concerts[engine] : m_others;
    }
    void clear()
    {
        m_concerts.clear();
        m_others = {};
    }

private:
    std::map<std::weak_ptr<WsCorvinaEngine>, Used, std::owner_less<>> m_concerts;
    Used m_others;
};
