// A queue from many threads to one. Items are stored by value in a pool of records that are never freed while the queue
// lives. Playing threads and the one that takes never wait: a thread that is stopped while it adds holds up neither.
//
//     HandoffQueue<Event> queue(1024);
//     if (!queue.tryAdd(event)) ...              // a playing thread
//     queue.add(event);                          // any other thread
//     while (auto event = queue.take()) ...      // the one thread that takes
//
// Items that one thread adds come out in the order in which it added them. The queue wakes nobody: who adds to it posts
// the semaphore that the taking thread sleeps on.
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
    // There is always room for `room` items from playing threads, however many the others add. So a playing thread is
    // refused only when playing threads have added that many since the taking thread last came by.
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

    // For playing threads: neither locks nor allocates. False when there is no room; `item` is then left as it was.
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

    // For all other threads: makes more room when it has to, so that no item is ever refused.
    void add(T item)
    {
        do {
            if (m_free.load() <= m_room)
                addRecords();
        } while (!tryAdd(std::move(item)));
    }

    // The oldest item, or nothing. Neither locks nor allocates. Only one thread at a time takes.
    std::optional<T> take()
    {
        const Link next = record(m_first).next.load();
        if (next.index == none)
            return std::nullopt;
        // A thread that has just added may not have moved m_last on; no record goes back to the pool while it is there.
        Link last = m_last.load();
        if (last.index == m_first)
            m_last.compare_exchange_strong(last, last.to(next.index));
        std::optional<T> item(std::exchange(record(next.index).item, T()));
        const auto done = std::exchange(m_first, uint32_t(next.index));
        giveBack(done, done, 1);
        return item;
    }

private:
    // A record's index, and how often the word that it stands in has changed. A thread that was held up between reading
    // the word and replacing it so notices that it is no longer the same, even when the index is.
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

    // Block 0 holds the first 2^m_firstBlockBits records, each further block as many as all before it.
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

    // Puts the records that are linked from `first` to `last` into the pool.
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

    // Items stand in the records after m_first, whose own item has been taken.
    alignas(64) uint32_t m_first;
    alignas(64) std::atomic<Link> m_last;
    alignas(64) std::atomic<Link> m_pool {Link {none, 0}};
    std::atomic<std::ptrdiff_t> m_free = 0;
};
