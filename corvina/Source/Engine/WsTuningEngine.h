// The tuning of a node's instruments. The main thread edits it while the engine reads it.
#pragma once

#include <array>

#include "pelionpro/core/Tuning/PnTuning.h"
#include "platform/model/values/Guarded.h"
#include "platform/model/values/Object.h"

class WsTuningEngine : public Object {
public:
    enum Mode { UseParent = -1, EqualTempered = 0, Preset = 1, Hermode = 2, User = 3 };
    // The intervals that Hermode tuning makes pure.
    enum HermodeType { ThirdsAndFifths = PnTuning::ThirdsAndFifths, SeventhsToo = PnTuning::WithSevenths };

    int tuningMode() const { return m_tuningMode; }
    void setTuningMode(int mode) { m_tuningMode = mode; }

    QString presetFilename() const { return m_presetFilename; }
    void setPresetFilename(const QString& name) { m_presetFilename = name; }
    int presetRootKey() const { return m_presetRootKey; }
    void setPresetRootKey(int key) { m_presetRootKey = key; }

    int userRootKey() const { return m_userRootKey; }
    void setUserRootKey(int key) { m_userRootKey = key; }
    // In cents, like the offsets of an octave's keys, 0 to 11.
    float userStretchUpper() const { return m_userStretchUpper; }
    void setUserStretchUpper(float stretch) { m_userStretchUpper = stretch; }
    float userStretchLower() const { return m_userStretchLower; }
    void setUserStretchLower(float stretch) { m_userStretchLower = stretch; }
    float user(size_t key) const;
    void setUserForKey(float offset, size_t key);

    int hermodeType() const { return m_hermodeType; }
    void setHermodeType(int type) { m_hermodeType = type; }
    // In percent.
    int hermodeDepth() const { return m_hermodeDepth; }
    void setHermodeDepth(int depth) { m_hermodeDepth = depth; }

    // Converted for the engine framework. "Use parent" gives equal temperament.
    PnTuning tuning() const;

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    Guarded<int> m_tuningMode { UseParent };
    Guarded<QString> m_presetFilename;
    Guarded<int> m_presetRootKey;
    Guarded<int> m_userRootKey;
    Guarded<float> m_userStretchUpper;
    Guarded<float> m_userStretchLower;
    std::array<Guarded<float>, 12> m_user;
    Guarded<int> m_hermodeType {ThirdsAndFifths};
    Guarded<int> m_hermodeDepth { 100 };
};
