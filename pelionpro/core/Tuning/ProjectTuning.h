// The tuning of one project. While that is the active one, its samplers are tuned so.
#pragma once

#include <mutex>

#include "pelionpro/core/Tuning/PnTuning.h"

namespace pelion {

class ProjectTuning {
public:
    // From any thread but those that play.
    void set(const PnTuning& tuning);
    PnTuning get() const;
    void setActive(bool isActive);

    // From any thread.
    bool isActive() const { return m_isActive; }

    CTuning cents;  // see PnSong_GetTuning()

private:
    void apply();

    mutable std::mutex m_lock;
    PnTuning m_tuning;
    std::atomic<bool> m_isActive = false;
};

}  // namespace pelion
