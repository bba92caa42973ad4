// The settings in the panels of the ONE and the GiO. These interfaces have no vendor-specific settings: all values are
// read from the first connected interface, and nothing is stored. The GiO has one input; the ONE has two, which can be
// used together. Main thread only.
#pragma once

#include <QStringList>

#include "kxapogeesupport/core/ApogeeSetup.h"
#include "platform/model/application/DelayedCalls.h"
#include "platform/model/observing/Observable.h"

class OneSettings : public Observable {
    Q_GADGET
    Q_PROPERTY(bool hasUnits READ hasUnits)
    Q_PROPERTY(int inputGain1 READ inputGain1 WRITE setInputGain1)
    Q_PROPERTY(int inputGain2 READ inputGain2 WRITE setInputGain2)
    Q_PROPERTY(int outputVolume READ outputVolume WRITE setOutputVolume)
    Q_PROPERTY(bool isMuted READ isMuted WRITE setMuted)
    Q_PROPERTY(QStringList inputSources READ inputSources)
    Q_PROPERTY(int inputSource READ inputSource WRITE setInputSource)
    Q_PROPERTY(QStringList outputSources READ outputSources)
    Q_PROPERTY(int outputSource READ outputSource WRITE setOutputSource)
    Q_PROPERTY(bool isStereoAvailable READ isStereoAvailable)
    Q_PROPERTY(bool isStereo READ isStereo WRITE setStereo)
    Q_PROPERTY(bool canAdjustVolume READ canAdjustVolume)
public:
    explicit OneSettings(apogee::Model model);
    const QMetaObject& keys() const override { return staticMetaObject; }

    bool hasUnits() const { return device() != nullptr; }

    // In whole dB.
    int inputGain1() const { return gain(AudioSide::Input, firstInput()); }
    void setInputGain1(int decibels) { setGain(AudioSide::Input, firstInput(), decibels); }
    int inputGain2() const { return gain(AudioSide::Input, 1); }
    void setInputGain2(int decibels) { setGain(AudioSide::Input, 1, decibels); }
    int outputVolume() const { return gain(AudioSide::Output, {}); }
    void setOutputVolume(int decibels) { setGain(AudioSide::Output, {}, decibels); }
    std::pair<int, int> inputRange(int input) const;
    std::pair<int, int> outputRange() const { return range(AudioSide::Output, {}); }
    // Only the first output has a volume.
    bool canAdjustVolume() const { return hasUnits() && outputSource() == 0; }
    bool isMuted() const;
    void setMuted(bool isMuted);

    // Positions in the lists; -1 for none.
    QStringList inputSources() const { return sources(AudioSide::Input); }
    int inputSource() const { return source(AudioSide::Input); }
    void setInputSource(int index) { setSource(AudioSide::Input, index); }
    QStringList outputSources() const { return sources(AudioSide::Output); }
    int outputSource() const { return source(AudioSide::Output); }
    void setOutputSource(int index) { setSource(AudioSide::Output, index); }

    bool isStereoAvailable() const;
    bool isStereo() const;
    void setStereo(bool isStereo);

private:
    std::shared_ptr<AudioDevice> device() const { return m_model.device(0); }
    std::optional<uint32_t> firstInput() const { return isStereo() ? std::optional(0U) : std::nullopt; }
    int gain(AudioSide side, std::optional<uint32_t> channel) const;
    void setGain(AudioSide side, std::optional<uint32_t> channel, int decibels);
    std::pair<int, int> range(AudioSide side, std::optional<uint32_t> channel) const;
    QStringList sources(AudioSide side) const;
    int source(AudioSide side) const;
    void setSource(AudioSide side, int index);
    void hear(const AudioEvent& event);
    void announceAll();

    ApogeeSetup m_model;
    DelayedCalls m_delayed;
};
