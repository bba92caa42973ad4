// The memory that the user's pictures share, and that for all texts on the stage. A few kilobytes of a stranger's
// concert can hold thousands of the largest ones: those for which there is little room become smaller. Thread-safe.
#pragma once

#include <QtGlobal>
#include <atomic>

// Counts the size of one picture or text as long as it exists.
class PictureMemory {
public:
    enum Kind { Pictures, Texts };

    explicit PictureMemory(Kind kind, qint64 bytes = 0) : m_kind(kind) { setSize(bytes); }
    ~PictureMemory() { setSize(0); }
    PictureMemory(const PictureMemory&) = delete;
    PictureMemory& operator=(const PictureMemory&) = delete;

    void setSize(qint64 bytes);
    // The longest side that a new one may have, in pixels: usually WsLargestPictureSide().
    static int longestSide(Kind kind);

private:
    static std::atomic<qint64> s_used[2];

    const Kind m_kind;
    qint64 m_bytes = 0;
};
