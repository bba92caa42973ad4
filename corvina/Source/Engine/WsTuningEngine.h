// How a node's instruments are tuned. The main thread edits it while the engine reads it.
#pragma once

#include <array>
#include <mutex>

#include "platform/model/Object.h"

class WsTuningEngine : public Object {
public:
    enum Mode { UseParent = -1, EqualTempered = 0, Preset = 1, Hermode = 2, User = 3 };

    int tuningMode() const { return get(m_tuningMode); }
    void setTuningMode(int mode) { set(m_tuningMode, mode); }

    QString presetFilename() const { return get(m_presetFilename); }
    void setPresetFilename(const QString& name) { set(m_presetFilename, name); }
    int presetRootKey() const { return get(m_presetRootKey); }
    void setPresetRootKey(int key) { set(m_presetRootKey, key); }

    int userRootKey() const { return get(m_userRootKey); }
    void setUserRootKey(int key) { set(m_userRootKey, key); }
    float userStretchUpper() const { return get(m_userStretchUpper); }
    void setUserStretchUpper(float stretch) { set(m_userStretchUpper, stretch); }
    float userStretchLower() const { return get(m_userStretchLower); }
    void setUserStretchLower(float stretch) { set(m_userStretchLower, stretch); }
    // The offsets of an octave's keys, 0 to 11.
    float user(size_t key) const;
    void setUserForKey(float offset, size_t key);

    int hermodeType() const { return get(m_hermodeType); }
    void setHermodeType(int type) { set(m_hermodeType, type); }
    int hermodeDepth() const { return get(m_hermodeDepth); }
    void setHermodeDepth(int depth) { set(m_hermodeDepth, depth); }

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    template <typename T>
    T get(const T& field) const
    {
        const std::lock_guard lock(m_lock);
        return field;
    }
    template <typename T>
    void set(T& field, const T& value)
    {
        const std::lock_guard lock(m_lock);
        field = value;
    }

    mutable std::mutex m_lock;
    int m_tuningMode = UseParent;
    QString m_presetFilename;
    int m_presetRootKey = 0;
    int m_userRootKey = 0;
    float m_userStretchUpper = 0;
    float m_userStretchLower = 0;
    std::array<float, 12> m_user {};
    int m_hermodeType = 18;
    int m_hermodeDepth = 100;
};
