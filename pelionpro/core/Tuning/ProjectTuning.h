// The tuning of one project. It is applied to the samplers while the project is active.
#pragma once

#include <mutex>

#include "pelionpro/core/Tuning/PnTuning.h"

namespace pelion {

class ProjectTuning {
public:
    // Thread-safe, but not real-time safe.
    void set(const PnTuning& tuning);
    PnTuning get() const;
    void setActive(bool isActive);

    // Thread-safe.
    bool isActive() const { return m_isActive; }

    CTuning cents;  // see PnSong_GetTuning()

private:
    void apply();

    mutable std::mutex m_lock;
    PnTuning m_tuning;
    std::atomic<bool> m_isActive = false;
};

}  // namespace pelion
