// The level meter of a channel strip: one bar for each audio channel, with a mark for the latest peak. Levels are
// amplitudes; 1 is full scale. Main thread only.
#pragma once

#include <array>

#include "corvina/Source/Mixer/Views/Strip/MixerCell.h"

class WsLevelIndicatorCell : public MixerCell {
public:
    static constexpr int mostLevels = 8;

    QSize size() const;
    int numLevels() const { return m_numLevels; }
    // Resets the bars. `count` is limited to mostLevels.
    void setNumLevels(int count);
    // Returns true if the bar has to be drawn again. Levels below -60 dB count as silence.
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
    // The picture holds the dark meter, followed by two lit ones. Some numbers of bars have no picture.
    const Picture& picture() const;
    void drawPlain(QPainter& painter) const;

    int m_numLevels = 1;
    std::array<Bar, mostLevels> m_bars;
};
