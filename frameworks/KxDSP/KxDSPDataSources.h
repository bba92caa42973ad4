// What a plug-in that plays or records sound gives to those who show it: its waveform and its markers.
//
// MakeViewDataSource(kind) returns a new source as a KxDSPDataSource*, which the caller owns. A source shares state
// with its plug-in and may outlive it. It is read on any thread but those that play. Times are in beats or in seconds,
// as isUsingBeats() says.
#pragma once

#include <atomic>
#include <span>
#include <string>
#include <vector>

#include "platform/base/NotificationName.h"

class NotificationCenter;

enum class KxDSPDataSourceType : int { Waveform = 3, FileMarkers = 4 };

class KxDSPDataSource {
public:
    virtual ~KxDSPDataSource() = default;

    // A source that is switched off posts nothing.
    bool shouldProvideData() const { return m_shouldProvideData; }
    virtual void setShouldProvideData(bool provides) { m_shouldProvideData = provides; }
    // Where it posts, or null. The centre must live for as long as the source is switched on.
    NotificationCenter* notificationCenter() const { return m_notificationCenter; }
    void setNotificationCenter(NotificationCenter* center) { m_notificationCenter = center; }

    // How to post there, which only the application knows. Until it is set, nobody hears.
    using Post = void (*)(NotificationCenter& center, NotificationName<> name, const KxDSPDataSource* sender);
    static void setPost(Post post) { s_post = post; }
    static void post(NotificationCenter& center, NotificationName<> name, const KxDSPDataSource* sender)
    {
        if (const Post post = s_post)
            post(center, name, sender);
    }

private:
    static inline std::atomic<Post> s_post = nullptr;
    std::atomic<bool> m_shouldProvideData = false;
    std::atomic<NotificationCenter*> m_notificationCenter = nullptr;
};

// What a ruler needs to know of the sound.
class KxDSPWaveformDrawingProtocol {
public:
    virtual ~KxDSPWaveformDrawingProtocol() = default;

    virtual float length() const = 0;
    virtual bool isUsingBeats() const = 0;
    // From 0.
    virtual int measureNumberForBeat(float beat) const = 0;
};

// The lowest and the highest sample of a stretch of sound, from -1 to 1.
struct KxDSPWaveViewData {
    float low = 0;
    float high = 0;
};

class KxDSPWaveformDataSource : public KxDSPDataSource, public KxDSPWaveformDrawingProtocol {
public:
    static constexpr NotificationName<> bufferChangedNotification {"KxDSPWaveformDataSourceBufferChangedNotification"};
    static constexpr NotificationName<> transportChangedNotification {
        "KxDSPWaveformDataSourceTransportChangedNotification"};

    virtual bool isEmpty() const = 0;
    virtual bool isRecording() const = 0;
    // Whether the position moves. It may rest for moments all the same: sound comes in blocks.
    virtual bool isPlaying() const = 0;
    virtual float currentPlaybackPosition() const = 0;
    // Fills each of the points from an equal part of the interval.
    virtual void overviewDataForIntervalStartingAt(
        float start, float duration, std::span<KxDSPWaveViewData> points) const = 0;
};

struct KxDSPMarker {
    std::string name;
    double beatPosition = 0;
    double secondsPosition = 0;

    double position(bool inBeats) const { return inBeats ? beatPosition : secondsPosition; }
};

class KxDSPFileMarkersDataSource : public KxDSPDataSource {
public:
    static constexpr NotificationName<> fileChangedNotification {"KxDSPFileMarkersDataSourceFileChangedNotification"};
    static constexpr NotificationName<> markersChangedNotification {
        "KxDSPFileMarkersDataSourceMarkersChangedNotification"};

    // In the order of their positions.
    virtual std::vector<KxDSPMarker> markerInformation() const = 0;
    virtual bool isUsingBeats() const = 0;
    // Exactly the position of the marker that was passed last.
    virtual double currentMarkerPosition() const = 0;
    virtual void setPlaybackPosition(double position) = 0;
};
