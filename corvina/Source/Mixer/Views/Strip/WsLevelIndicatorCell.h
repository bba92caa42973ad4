// The level meter of a channel strip: a bar for each of its audio channels, with a mark for its latest peak. Levels are
// amplitudes, with 1 for full scale. Main thread only.
#pragma once

#include <array>

#include "corvina/Source/Mixer/Views/Strip/MixerCell.h"

class WsLevelIndicatorCell : public MixerCell {
public:
    static constexpr int mostLevels = 8;

    QSize size() const;
    int numLevels() const { return m_numLevels; }
    // The bars are empty afterwards. From 0 to mostLevels; others are cut to that.
    void setNumLevels(int count);
    // Whether the bar shows something else now. Levels below -60 dB count as silence.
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
    // The meter dark, and then twice the same lit. There is none for some numbers of bars.
    const Picture& picture() const;
    void drawPlain(QPainter& painter) const;

    int m_numLevels = 1;
    std::array<Bar, mostLevels> m_bars;
};
