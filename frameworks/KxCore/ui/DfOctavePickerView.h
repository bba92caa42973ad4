// A whole piano in miniature, on which a frame marks the keys that another view shows or plays. The user drags the
// frame, or clicks where it shall go. Main thread only.
#pragma once

#include <QWidget>

// A run of white keys; 0 is the lowest, that of note 0.
struct WhiteKeyRange {
    static constexpr int keysInOctave = 7;
    static constexpr int keysOfPiano = 75;

    int location = 0;
    int length = 0;
    friend bool operator==(WhiteKeyRange, WhiteKeyRange) = default;
};

class DfOctavePickerView : public QWidget {
    Q_OBJECT
public:
    explicit DfOctavePickerView(QWidget* parent = nullptr);

    // The view has one of two fixed sizes.
    void setLarge(bool isLarge);

    WhiteKeyRange keyRange() const { return m_keyRange; }
    // Moves the range onto the piano if it sticks out.
    void setKeyRange(WhiteKeyRange range);

    // The user moves the range to multiples of so many keys, or to the piano's end.
    void setDragRaster(int keys) { m_dragRaster = std::max(keys, 1); }
    void setClickRaster(int keys) { m_clickRaster = std::max(keys, 1); }

signals:
    // By the user.
    void moved();

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    void moveRange(double location, int raster);

    WhiteKeyRange m_keyRange {0, WhiteKeyRange::keysInOctave};
    int m_dragRaster = 1;
    int m_clickRaster = 1;
    double m_grip = 0;  // where the mouse holds the range, in keys from its left end
};
