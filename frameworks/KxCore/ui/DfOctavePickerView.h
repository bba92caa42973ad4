// A miniature piano keyboard with a frame that marks the range of keys shown or played in another view. The user can
// drag the frame, or click to move it. Main thread only.
#pragma once

#include <QWidget>

// A range of white keys; 0 is the lowest (note 0).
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

    // Selects one of two fixed sizes.
    void setLarge(bool isLarge);

    WhiteKeyRange keyRange() const { return m_keyRange; }
    // Moves the range if it exceeds the keyboard.
    void setKeyRange(WhiteKeyRange range);

    // Makes the frame snap to multiples of `keys`, or to the end of the keyboard.
    void setDragRaster(int keys) { m_dragRaster = std::max(keys, 1); }
    void setClickRaster(int keys) { m_clickRaster = std::max(keys, 1); }

signals:
    // Emitted when the user has moved the frame.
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
    double m_grip = 0;  // offset of the mouse from the left end of the range, in keys
};
