/*
 * Keeps a project's tuning and turns it into cents for each key, which reach the shared samplers
 * only while the project is active. set() and setActive() change the state and call apply() under
 * the same lock, so the cents and the samplers are updated by one caller at a time.
 */
#include "pelionpro/core/Tuning/PnTuning.h"

#include "pelionpro/core/Project/PnProject.h"
#include "pelionpro/core/Tuning/SamplerTuning.h"
#include "platform/base/Log.h"

namespace pelion {

void ProjectTuning::set(const PnTuning& tuning)
{
    const std::lock_guard lock(m_lock);
    if (m_tuning == tuning)
        return;
    m_tuning = tuning;
    apply();
}

PnTuning ProjectTuning::get() const
{
    const std::lock_guard lock(m_lock);
    return m_tuning;
}

void ProjectTuning::setActive(bool isActive)
{
    const std::lock_guard lock(m_lock);
    if (m_isActive.exchange(isActive) != isActive)
        apply();
}

void ProjectTuning::apply()
{
    // A tuning that isn't valid stays in m_tuning, so setting it again returns early and isn't
    // logged twice. The default PnTuning, equal temperament, sounds in its place.
    const auto valid = validTuning(m_tuning);
    if (!valid)
        logMessage("There is no tuning \"%s\" of mode %d", m_tuning.table.c_str(), m_tuning.mode);
    const auto tuning = valid.value_or(PnTuning());
    const auto now = centsOf(tuning);
    for (size_t key = 0; key < now.size(); ++key)
        cents.cents[key] = now[key];
    // A project that was just deactivated leaves the samplers as they are.
    if (m_isActive)
        SamplerTuning::shared().setTuning(tuning);
}

}  // namespace pelion

void PnSong_SetTuning(PNDOCUMENT document, const PnTuning& tuning)
{
    if (document)
        document->tuning.set(tuning);
}

CTuning* PnSong_GetTuning(PNDOCUMENT document) { return document ? &document->tuning.cents : nullptr; }

void PnAudioSetGlobalDetune(int32_t cents) { pelion::SamplerTuning::shared().setDetune(cents); }

int32_t PnAudioGetGlobalDetune() { return pelion::SamplerTuning::shared().detune(); }
