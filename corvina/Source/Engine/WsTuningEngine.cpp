/*
 * Converts a node's tuning settings into the PnTuning that the engine framework takes, and stores
 * them in archives. tuning() builds a new value from the fields at each call, so a later edit does
 * not reach one already handed out. Decoding replaces an unknown mode and offsets that are not
 * finite, but takes root keys and the Hermode fields as they are.
 */
#include "corvina/Source/Engine/WsTuningEngine.h"

#include <cmath>

#include "corvina/Source/Models/Archives/NamesInArchives.h"
#include "platform/base/Log.h"
#include "platform/model/archives/Coder.h"

namespace {

// Gives user0 to user11. Encoding and decoding share it, so that saved offsets are found again.
QString userKey(size_t key)
{
    return QStringLiteral("user%1").arg(key);
}

float decodeOffset(Coder& coder, const QString& key)
{
    // A NaN or an infinity would spread through further arithmetic, so it counts as no offset.
    const float offset = coder.decodeFloatForKey(key);
    return std::isfinite(offset) ? offset : 0;
}

}  // namespace

float WsTuningEngine::user(size_t key) const
{
    // As size_t, a negative key becomes a huge number, so one test covers both ends.
    return satisfied(key < m_user.size(), "key < 12") ? m_user[key].get() : 0;
}

void WsTuningEngine::setUserForKey(float offset, size_t key)
{
    if (satisfied(key < m_user.size(), "key < 12"))
        m_user[key] = offset;
}

PnTuning WsTuningEngine::tuning() const
{
    PnTuning tuning {.table = presetFilename().toStdString(),
        .stretchUpper = m_userStretchUpper,
        .stretchLower = m_userStretchLower,
        .adaptiveType = m_hermodeType,
        .adaptiveDepth = m_hermodeDepth};
    // The mode is copied because the default case uses it again, and a second read of the field
    // could give another value.
    switch (const int mode = m_tuningMode) {
    case UseParent:
    case EqualTempered: tuning.mode = PnTuning::Equal; break;
    case Preset: tuning.mode = tuning.table.empty() ? PnTuning::Equal : PnTuning::Table; break;  // no preset chosen yet
    case Hermode: tuning.mode = PnTuning::Adaptive; break;
    case User: tuning.mode = PnTuning::Offsets; break;
    default: tuning.mode = mode + PnTuning::Adaptive; break;  // invalid, which the framework reports
    }
    // A preset without a file name has become Equal by now, so it takes the user root key like the
    // other modes.
    tuning.rootKey = tuning.mode == PnTuning::Table ? m_presetRootKey : m_userRootKey;
    for (size_t key = 0; key < m_user.size(); ++key)
        tuning.offsets[key] = m_user[key];
    return tuning;
}

void WsTuningEngine::encodeWithCoder(Coder& coder) const
{
    coder.encodeIntForKey(m_tuningMode, "tuningMode");
    coder.encodeObjectForKey(presetFilename(), "presetFilename");
    coder.encodeIntForKey(m_presetRootKey, "presetRootKey");
    coder.encodeIntForKey(m_userRootKey, "userRootKey");
    coder.encodeFloatForKey(m_userStretchUpper, "userStretchUpper");
    coder.encodeFloatForKey(m_userStretchLower, "userStretchLower");
    for (size_t key = 0; key < m_user.size(); ++key)
        coder.encodeFloatForKey(m_user[key], userKey(key));
    coder.encodeIntForKey(m_hermodeType, "hermodeType");
    coder.encodeIntForKey(m_hermodeDepth, "hermodeDepth");
}

std::shared_ptr<Object> WsTuningEngine::initWithCoder(Coder& coder)
{
    const int mode = coder.decodeIntForKey("tuningMode");
    // The range is -1 to 3. A stored 7 is logged and loads as 0, equal temperament, not as -1, the
    // mode of a new object.
    const bool isKnown = mode >= UseParent && mode <= User;
    if (!isKnown)
        logMessage("There is no tuning mode %d", mode);
    m_tuningMode = isKnown ? mode : EqualTempered;
    m_presetFilename = decodeName(coder, "presetFilename");
    m_presetRootKey = coder.decodeIntForKey("presetRootKey");
    m_userRootKey = coder.decodeIntForKey("userRootKey");
    m_userStretchUpper = decodeOffset(coder, "userStretchUpper");
    m_userStretchLower = decodeOffset(coder, "userStretchLower");
    for (size_t key = 0; key < m_user.size(); ++key)
        m_user[key] = decodeOffset(coder, userKey(key));
    m_hermodeType = coder.decodeIntForKey("hermodeType");
    m_hermodeDepth = coder.decodeIntForKey("hermodeDepth");
    return self(this);
}
