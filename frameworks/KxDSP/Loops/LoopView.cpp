/*
 * Serves the display state of a loop plug-in to its data sources and announces when it has
 * changed. A source shares ownership of the view and stays in one of its lists from construction
 * to destruction. Positions and lengths are read from atomic members, while the overview and
 * markers are copied under the mutex that also guards the lists. Waveform changes are only counted
 * at first; tellNews() later turns the counts into notifications.
 */
#include "frameworks/KxDSP/Loops/LoopView.h"

#include <algorithm>
#include <limits>

LoopView::Sound LoopView::sound() const
{
    // The copy shares ownership of the overview, so a caller can go on reading it after setSound()
    // has replaced it.
    const std::lock_guard lock(m_mutex);
    return m_sound;
}

void LoopView::setSound(Sound sound)
{
    {
        // The lock must end before tell(), which takes the same non-recursive mutex.
        const std::lock_guard lock(m_mutex);
        m_sound = std::move(sound);
    }
    tell(KxDSPDataSourceType::FileMarkers, KxDSPFileMarkersDataSource::fileChangedNotification);
    tell(KxDSPDataSourceType::FileMarkers, KxDSPFileMarkersDataSource::markersChangedNotification);
    ++bufferChanges;
    tellNews();
}

void LoopView::tellNews()
{
    // Several changes since the last call give one notification. Testing for inequality also works
    // when a counter wraps around.
    const auto hasChanged = [](uint32_t& told, uint32_t now) { return std::exchange(told, now) != now; };
    if (hasChanged(m_toldBuffer, bufferChanges))
        tell(KxDSPDataSourceType::Waveform, KxDSPWaveformDataSource::bufferChangedNotification);
    if (hasChanged(m_toldTransport, transportChanges))
        tell(KxDSPDataSourceType::Waveform, KxDSPWaveformDataSource::transportChangedNotification);
}

// Sources may be destroyed while they post, so collect their data first.
void LoopView::tell(KxDSPDataSourceType type, NotificationName<> name) const
{
    std::vector<std::pair<NotificationCenter*, const KxDSPDataSource*>> listeners;
    {
        const std::lock_guard lock(m_mutex);
        for (const auto* source : type == KxDSPDataSourceType::Waveform ? m_waveformSources : m_markersSources) {
            if (source->shouldProvideData() && source->notificationCenter())
                listeners.emplace_back(source->notificationCenter(), source);
        }
    }
    // Post without the lock: a listener that destroys a source would otherwise deadlock in
    // ~Listed().
    for (const auto& [center, source] : listeners)
        KxDSPDataSource::post(*center, name, source);
}

// A data source that is registered with its view until it is destroyed.
template <typename Source>
class LoopView::Listed : public Source {
public:
    Listed(std::shared_ptr<LoopView> view, std::vector<KxDSPDataSource*> LoopView::*list)
        : m_view(std::move(view)), m_list(list)
    {
        // Lock through the member, as the parameter has been moved from.
        const std::lock_guard lock(m_view->m_mutex);
        ((*m_view).*m_list).push_back(this);
    }
    ~Listed() override
    {
        const std::lock_guard lock(m_view->m_mutex);
        std::erase((*m_view).*m_list, this);
    }
    bool isUsingBeats() const override { return m_view->beatsPerFrame > 0; }

protected:
    LoopView& view() const { return *m_view; }

private:
    const std::shared_ptr<LoopView> m_view;
    std::vector<KxDSPDataSource*> LoopView::*const m_list;
};

class LoopView::WaveformSource : public Listed<KxDSPWaveformDataSource> {
public:
    explicit WaveformSource(std::shared_ptr<LoopView> view) : Listed(std::move(view), &LoopView::m_waveformSources) {}

    // With 88200 frames at 44100 Hz this is 2 in seconds, or 4 in beats at 120 quarter notes per
    // minute.
    float length() const override { return float(double(view().length) * view().unitsPerFrame()); }
    int measureNumberForBeat(float beat) const override { return int(std::floor(beat / float(view().beatsPerBar))); }
    bool isEmpty() const override { return view().length == 0; }
    bool isRecording() const override { return view().isRecording; }
    bool isPlaying() const override { return view().isPlaying; }
    float currentPlaybackPosition() const override
    {
        return float(double(view().shownPosition()) * view().unitsPerFrame());
    }

    void overviewDataForIntervalStartingAt(
        float start, float duration, std::span<KxDSPWaveViewData> points) const override
    {
        // Points keep this default value if the request is rejected below.
        std::ranges::fill(points, KxDSPWaveViewData());
        const auto overview = view().sound().overview;
        const int64_t length = view().length;
        const double framesPerUnit = 1 / view().unitsPerFrame();
        // Written as !(duration > 0) so that NaN is rejected too.
        if (!overview || length <= 0 || !std::isfinite(start) || !(duration > 0) || !std::isfinite(duration))
            return;
        const bool wraps = !view().isFirstTake;
        const double first = start * framesPerUnit;
        const double perPoint = duration * framesPerUnit / double(points.size());
        // Keeps both ends of the range far inside int64_t, so that the casts below are defined.
        if (std::abs(first) + double(points.size()) * perPoint > 1e15)
            return;
        for (size_t i = 0; i < points.size(); ++i) {
            const auto from = int64_t(std::floor(first + double(i) * perPoint));
            // Neighbouring points share a border, so no frame is skipped. With 0.25 frames per
            // point, the first four points all show frame 0.
            const auto to = std::max(int64_t(std::floor(first + double(i + 1) * perPoint)), from + 1);
            points[i] = wraps ? wrapped(*overview, from, to, length) : overview->extremes(from, std::min(to, length));
        }
    }

private:
    static KxDSPWaveViewData wrapped(const SoundOverview& overview, int64_t from, int64_t to, int64_t length)
    {
        if (to - from >= length)
            return overview.extremes(0, length);
        // The remainder of a negative number is negative, hence the second step: for length 10,
        // frame -3 becomes 7.
        const int64_t place = ((from % length) + length) % length;
        const int64_t end = place + to - from;
        const auto data = overview.extremes(place, std::min(end, length));
        if (end <= length)
            return data;
        // Frames 8 to 13 of a loop of 10 are read as 8 to 10 and 0 to 3. One wrap is enough, as
        // the range is shorter than the loop.
        const auto rest = overview.extremes(0, end - length);
        return {std::min(data.low, rest.low), std::max(data.high, rest.high)};
    }
};

class LoopView::MarkersSource : public Listed<KxDSPFileMarkersDataSource> {
public:
    explicit MarkersSource(std::shared_ptr<LoopView> view) : Listed(std::move(view), &LoopView::m_markersSources) {}

    std::vector<KxDSPMarker> markerInformation() const override
    {
        std::vector<KxDSPMarker> result;
        for (const auto& [name, frame] : view().sound().markers)
            result.push_back({name, double(frame) * view().beatsPerFrame, double(frame) / view().sampleRate});
        return result;
    }
    double currentMarkerPosition() const override
    {
        const int64_t position = view().shownPosition();
        // Remains NaN before the first marker. Otherwise the last marker passed wins, which relies
        // on their order.
        double passed = std::numeric_limits<double>::quiet_NaN();
        for (const auto& marker : view().sound().markers) {
            if (marker.frame <= position)
                passed = placeOf(marker.frame);
        }
        return passed;
    }
    void setPlaybackPosition(double position) override
    {
        // Rounding recovers the exact frame of a marker whose time came out slightly too low.
        const double frame = std::round(position / view().unitsPerFrame());
        if (frame < 0 || frame >= double(view().length))
            return;
        // Store the request before counting it, so that whoever sees the new count also finds the
        // position.
        view().wantedPosition = int64_t(frame);
        ++view().transportChanges;
    }

private:
    // Must calculate exactly like markerInformation(), as the results are compared.
    double placeOf(int64_t frame) const
    {
        // Multiplying by unitsPerFrame() instead could round differently from this division.
        return isUsingBeats() ? double(frame) * view().beatsPerFrame : double(frame) / view().sampleRate;
    }
};

KxDSPDataSource* LoopView::makeSource(const std::shared_ptr<LoopView>& view, KxDSPDataSourceType type)
{
    switch (type) {
    case KxDSPDataSourceType::Waveform: return new WaveformSource(view);
    case KxDSPDataSourceType::FileMarkers: return new MarkersSource(view);
    }
    return nullptr;
}
