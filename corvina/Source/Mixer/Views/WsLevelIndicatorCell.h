// The level meter of a channel strip: a bar for each of its one or two audio channels, with a mark for its latest peak.
// Levels are amplitudes, with 1 for full scale. Main thread only.
#pragma once

#include <array>

#include "platform/ui/Cell.h"
#include "platform/ui/Picture.h"

class WsLevelIndicatorCell : public Cell {
public:
    WsLevelIndicatorCell() { setNumLevels(2); }

    QSize size() const { return m_size; }
    int numLevels() const { return m_numLevels; }
    // 1 or 2; the bars are empty afterwards.
    void setNumLevels(int count);
    // Answers whether the bar shows something else now. Levels below -60 dB show nothing.
    bool setLevelAndPeak(int index, float level, float peak);

    QString accessibleValue() const override;

protected:
    void draw(QPainter& painter) override;

private:
    struct Bar {
        float level = 0;
        float peak = 0;
        friend bool operator==(const Bar&, const Bar&) = default;
    };

    Picture m_picture;  // the meter dark, and then the same lit
    QSize m_size;
    int m_numLevels = 0;
    std::array<Bar, 2> m_bars;
};
