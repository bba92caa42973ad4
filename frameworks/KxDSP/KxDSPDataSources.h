// Data sources for displaying the waveform and markers of plug-ins that play or record sound.
//
// MakeViewDataSource(kind) returns a new source as a KxDSPDataSource*, which the caller owns. A source shares state
// with its plug-in and may outlive it. Thread-safe, but not real-time safe. Times are in beats or seconds, see
// isUsingBeats().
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

    // While false, the source posts no notifications.
    bool shouldProvideData() const { return m_shouldProvideData; }
    virtual void setShouldProvideData(bool provides) { m_shouldProvideData = provides; }
    // The notification centre to post to, or null. It must outlive the source, or at least the time in which that is
    // enabled.
    NotificationCenter* notificationCenter() const { return m_notificationCenter; }
    void setNotificationCenter(NotificationCenter* center) { m_notificationCenter = center; }

    // The function that posts notifications, provided by the application. Until it is set, nothing is posted.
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

// Information for drawing a ruler.
class KxDSPWaveformDrawingProtocol {
public:
    virtual ~KxDSPWaveformDrawingProtocol() = default;

    virtual float length() const = 0;
    virtual bool isUsingBeats() const = 0;
    // Counts from 0.
    virtual int measureNumberForBeat(float beat) const = 0;
};

// Minimum and maximum of a section of sound, from -1 to 1.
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
    // Whether the position is advancing. It moves in steps, as sound is processed in blocks.
    virtual bool isPlaying() const = 0;
    virtual float currentPlaybackPosition() const = 0;
    // Fills the points; each covers an equal part of the interval.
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

    // Sorted by position.
    virtual std::vector<KxDSPMarker> markerInformation() const = 0;
    virtual bool isUsingBeats() const = 0;
    // The exact position of the last marker before the current position. NaN before the first marker.
    virtual double currentMarkerPosition() const = 0;
    virtual void setPlaybackPosition(double position) = 0;
};
