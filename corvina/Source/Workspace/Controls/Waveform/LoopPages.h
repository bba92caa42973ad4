// How a sound is cut into pages that scroll under a play line. Two pages are seen at a time, side by side: the one of
// the play position, and the next. When the position moves on to that one, it stays as it is, and only the page behind
// it is painted. Times are in the unit of the sound.
#pragma once

#include <array>
#include <optional>

class LoopPages {
public:
    static constexpr double longestPage = 10;

    struct Page {
        unsigned slot = 0;
        double start = 0;
    };
    using Pages = std::array<std::optional<Page>, 2>;

    // Returns the pages that have to be painted. `isNew`: both, whatever was seen before. While a sound is recorded,
    // the page that it comes to is painted each time; behind the end of a first take there is nothing yet.
    Pages advance(double position, double length, bool isNew, bool isRecording);

    double duration() const { return m_duration; }
    // How much of the current page has passed the line, from 0 to 1.
    double percent() const { return m_percent; }
    // The slots of the current page and of the next.
    const std::array<unsigned, 2>& order() const { return m_order; }
    void showFirstSlot() { m_order = {0, 1}; }

private:
    double startOf(double page, double length, bool isOpen) const;

    double m_duration = 0;
    double m_percent = 0;
    double m_page = 0;
    std::array<unsigned, 2> m_order {0, 1};
    std::array<double, 2> m_starts {};
};
