// Multi-producer, single-consumer queue. Items are stored by value in a pool of records that live as long as the queue.
// Real-time producers and the consumer never wait, even if another producer is suspended while adding.
//
//     HandoffQueue<Event> queue(1024);
//     if (!queue.tryAdd(event)) ...              // a real-time thread
//     queue.add(event);                          // any other thread
//     while (auto event = queue.take()) ...      // the one thread that takes
//
// Items of the same producer stay in order. The queue does not wake the consumer: the producer must post the semaphore
// on which the consumer waits.
#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <new>
#include <optional>
#include <utility>

template <typename T>
    requires std::movable<T> && std::default_initializable<T>
class HandoffQueue {
public:
    // Reserves `room` items for real-time threads, however many items other threads add. tryAdd() therefore only fails
    // if real-time threads have added `room` items since the consumer last emptied the queue.
    explicit HandoffQueue(size_t room)
        : m_room(static_cast<std::ptrdiff_t>(room)), m_firstBlockBits(std::bit_width(room + 1))
    {
        addRecords();
        m_first = *takeFreeRecord();
        record(m_first).next = Link {none, 0};
        m_last = Link {m_first, 0};
    }
    HandoffQueue(const HandoffQueue&) = delete;
    HandoffQueue& operator=(const HandoffQueue&) = delete;

    // Real-time safe. Returns false, and leaves `item` unchanged, if there is no room.
    [[nodiscard]] bool tryAdd(T&& item)
    {
        const auto free = takeFreeRecord();
        if (!free)
            return false;
        record(*free).item = std::move(item);
        append(*free);
        return true;
    }
    [[nodiscard]] bool tryAdd(const T& item) { return tryAdd(T(item)); }

    // For all other threads: grows the pool if necessary, so it never fails. Not real-time safe.
    void add(T item)
    {
        do {
            if (m_free.load() <= m_room)
                addRecords();
        } while (!tryAdd(std::move(item)));
    }

    // Returns the oldest item, or nullopt. Real-time safe, but only one thread at a time may call it.
    std::optional<T> take()
    {
        const Link next = record(m_first).next.load();
        if (next.index == none)
            return std::nullopt;
        // A producer may not have advanced m_last yet; a record must not return to the pool while m_last points to it.
        Link last = m_last.load();
        if (last.index == m_first)
            m_last.compare_exchange_strong(last, last.to(next.index));
        std::optional<T> item(std::exchange(record(next.index).item, T()));
        const auto done = std::exchange(m_first, uint32_t(next.index));
        giveBack(done, done, 1);
        return item;
    }

private:
    // A record's index with a counter of changes (against the ABA problem): a thread that was suspended between reading
    // and replacing a link notices the change even if the index is the same again.
    struct Link {
        uint64_t index : 24;
        uint64_t changes : 40;

        Link to(uint64_t other) const { return Link {other, changes + 1}; }
        friend bool operator==(const Link&, const Link&) = default;
    };
    static_assert(std::atomic<Link>::is_always_lock_free);
    static constexpr uint32_t none = (1 << 24) - 1;

    struct Record {
        std::atomic<Link> next {Link {none, 0}};
        T item {};
    };

    // Block 0 holds the first 2^m_firstBlockBits records; each further block doubles the total.
    Record& record(size_t index)
    {
        const auto block = blockOf(index);
        return m_blocks[block][block == 0 ? index : index - (size_t(1) << (m_firstBlockBits + block - 1))];
    }
    size_t blockOf(size_t index) const { return static_cast<size_t>(std::bit_width(index >> m_firstBlockBits)); }

    std::optional<uint32_t> takeFreeRecord()
    {
        Link first = m_pool.load();
        while (first.index != none) {
            const Link next = record(first.index).next.load();
            if (m_pool.compare_exchange_weak(first, first.to(next.index))) {
                m_free.fetch_sub(1);
                return static_cast<uint32_t>(first.index);
            }
        }
        return std::nullopt;
    }

    // Returns the linked records from `first` to `last` to the pool.
    void giveBack(size_t first, size_t last, std::ptrdiff_t count)
    {
        auto& end = record(last).next;
        Link pool = m_pool.load();
        do {
            end.store(end.load().to(pool.index));
        } while (!m_pool.compare_exchange_weak(pool, pool.to(first)));
        m_free.fetch_add(count);
    }

    void append(uint32_t index)
    {
        auto& end = record(index).next;
        end.store(end.load().to(none));
        while (true) {
            Link last = m_last.load();
            auto& link = record(last.index).next;
            Link next = link.load();
            if (m_last.load() != last)
                continue;
            if (next.index != none) {
                m_last.compare_exchange_weak(last, last.to(next.index));
            } else if (link.compare_exchange_weak(next, next.to(index))) {
                m_last.compare_exchange_strong(last, last.to(index));
                return;
            }
        }
    }

    void addRecords()
    {
        std::lock_guard lock(m_growing);
        if (m_free.load() > m_room)
            return;
        const size_t begin = m_size;
        const size_t count = std::max(begin, size_t(1) << m_firstBlockBits);
        if (begin + count > none)
            throw std::bad_alloc();
        m_blocks[blockOf(begin)] = std::make_unique<Record[]>(count);
        m_size += count;
        for (size_t i = begin; i + 1 < m_size; ++i)
            record(i).next = Link {i + 1, 0};
        giveBack(begin, m_size - 1, static_cast<std::ptrdiff_t>(count));
    }

    const std::ptrdiff_t m_room;
    const int m_firstBlockBits;
    std::array<std::unique_ptr<Record[]>, 25> m_blocks;
    std::mutex m_growing;
    size_t m_size = 0;

    // m_first is a dummy whose item has been taken; the queued items follow it.
    alignas(64) uint32_t m_first;
    alignas(64) std::atomic<Link> m_last;
    alignas(64) std::atomic<Link> m_pool {Link {none, 0}};
    std::atomic<std::ptrdiff_t> m_free = 0;
};
