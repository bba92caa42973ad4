// Also changes the other selected strips, if its own strip is selected. A drag keeps the differences between their
// values, even if one of them reaches its limit and comes back. All other changes set the same value everywhere. Main
// thread only.
#pragma once

#include <vector>

#include "corvina/Source/Mixer/Views/Strip/WsChannelStripEditor.h"

class WsChannelStripMultiEditor : public WsChannelStripEditor {
public:
    using WsChannelStripEditor::WsChannelStripEditor;

    void setNumChannels(int count) override;
    void startTrackingVolume() override;
    void setVolume(qint32 volume) override;
    void startTrackingPan() override;
    void setPan(int pan) override;
    void startTrackingExpressionValue() override;
    void setExpression(int expression) override;
    void startTrackingSendVolumeForSlot(int slot) override;
    bool setSendVolumeForSlot(float volume, int slot) override;
    void stopTracking() override;
    void setMuted(bool muted) override;
    void setSoloedExclusively(bool soloed, bool exclusively) override;

protected:
    void changeInputIndex(int tag) override;
    void changeSource(int tag, const WsAbstractNode& node) override;
    void changeOutputIndex(int tag) override;

private:
    // Without a filter, returns all of them.
    WsChannels otherSelectedChannels(Filter filter = nullptr, bool matchesNumChannels = false) const;

    struct Value {
        const char* key;
        int minimum;
        int maximum;
        Filter filter;
    };
    static const Value volumeValue;
    static const Value panValue;
    static const Value expressionValue;
    void startTracking(const Value& value);
    void setOthers(const Value& value, int number);

    // The other strips of a drag, with their initial values.
    struct Tracked {
        std::shared_ptr<WsAbstractChannel> channel;
        double start = 0;
    };
    bool m_isTracking = false;
    double m_trackingStart = 0;  // the initial value of the current channel
    std::vector<Tracked> m_tracked;
};
