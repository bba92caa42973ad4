// Divides a sound into pages that scroll under a play line. Two pages are visible, side by side: the one at the play
// position, and the next. When the play position reaches the next page, that page is kept, and only the one after it is
// painted. Times are in the unit of the sound.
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

    // Returns the pages that must be painted. `isNew` repaints both, and so does a recording, because both show where
    // it ends; beyond the end of a first take there is nothing to paint.
    Pages advance(double position, double length, bool isNew, bool isRecording);

    double duration() const { return m_duration; }
    // How much of the current page has passed the play line, from 0 to 1.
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
};
