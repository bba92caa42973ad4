/*
 * Copies the host's stream settings into a new RoutingPlan and publishes it; requests made between
 * two compilations share one plan. Each stream first gets an empty record, and only then are the
 * records filled in, because an input, link or send may name a stream that comes later. The plan
 * also holds shared pointers to what it names, so those objects live at least as long as it does.
 */
#include "kxaudioengine/Engine/RoutingCompiler.h"

#include <algorithm>
#include <unordered_map>

#include "kxaudioengine/Engine/MDPlug.h"

namespace {

// Writes down what playing threads need to know of every stream.
class PlanWriter {
public:
    explicit PlanWriter(const EngineParts& parts) : m_parts(parts) {}

    std::unique_ptr<RoutingPlan> write()
    {
        m_parts.streams.forEach([this](MDStream& stream) { m_sources.push_back(&stream); });
        // Sized once, before any address is taken: m_planned, ofKind and the records themselves
        // point into this vector, and growing it later would leave them dangling.
        m_plan->streams.resize(m_sources.size());
        for (size_t i = 0; i < m_sources.size(); ++i) {
            auto& planned = m_plan->streams[i];
            planned.stream = m_sources[i];
            m_planned[m_sources[i]] = &planned;
            m_plan->ofKind[size_t(m_sources[i]->kind)].push_back(&planned);
            own(m_sources[i]->shared_from_this());
        }
        for (auto& planned : m_plan->streams)
            describe(planned);
        return std::move(m_plan);
    }

private:
    // Keeps the object alive with the plan and returns the plain pointer. Null is passed through
    // and not stored.
    template <typename T>
    T* own(std::shared_ptr<T> thing)
    {
        T* plain = thing.get();
        if (plain)
            m_plan->owned.push_back(std::move(thing));
        return plain;
    }

    // Null gives null, because m_planned has no null key, so callers need not check for a missing
    // input or side chain.
    const PlannedStream* find(const MDStream* stream) const
    {
        const auto place = m_planned.find(stream);
        return place == m_planned.end() ? nullptr : place->second;
    }

    void describe(PlannedStream& planned)
    {
        MDStream& stream = *planned.stream;
        planned.kind = stream.kind;
        planned.index = stream.index;
        planned.memory = own(stream.memory);
        planned.input = find(stream.input);
        planned.linked = find(stream.linked);
        planned.neighbour = find(m_parts.streams.next(&stream));
        planned.enabled = stream.enabled;
        planned.recordEnabled = stream.recordEnabled;
        planned.monitor = stream.monitor;
        planned.channelMode = stream.channelMode;
        planned.freezeState = stream.freezeState;

        for (const auto& plug : stream.chain)
            planned.chain.push_back({ own(plug), find(plug->sideChainStream.lock().get()), own(plug->bypassDelay), 3 });
        if (!stream.panChain.empty())
            planned.panPlug = own(stream.panChain.front());
        planned.bouncePlug = own(stream.bouncePlug);
        // The plan points at the volume inside the stream's own sends, which works because that
        // vector is never resized and write() has made the plan an owner of the stream. Unused
        // sends are left out, so an index in destinations can differ from the one in sends.
        for (auto& send : stream.sends) {
            if (send.destination)
                planned.destinations.push_back({ find(send.destination), find(send.secondDestination), &send.volume,
                    own(send.delayLine), send.postPan });
        }
    }

    const EngineParts& m_parts;
    std::vector<MDStream*> m_sources;
    std::unordered_map<const MDStream*, const PlannedStream*> m_planned;
    std::unique_ptr<RoutingPlan> m_plan = std::make_unique<RoutingPlan>();
};

}  // namespace

void RoutingCompiler::compileIfNeeded()
{
    if (!m_pending)
        return;
    m_pending = false;
    m_parts.plan.publish(PlanWriter(m_parts).write());
}

Long CheckForChannelMemory(MDStream& stream, uint32_t channels)
{
    // Memory without slot 1, such as a channel mask of 1, is left as it is and the result is 0.
    const uint32_t stereo = GetChannelIDBitMask(kBusStereo);
    if (!stream.memory || !(channels & ~stereo) || !(stream.memory->channels() & 2))
        return 0;
    return stream.memory->addChannels(channels & ~stereo) ? 0 : kMemFullErr;
}
