// The small display in the main window's tool bar: processor and memory load, and the last incoming MIDI message. A
// click on its middle ends all hanging notes. Main thread only.
#pragma once

#include <QTimer>
#include <QWidget>
#include <vector>

#include "corvina/Source/Mappings/MappingEvents.h"
#include "platform/model/application/Picture.h"
#include "platform/model/observing/Observation.h"

class WsMainWindowController;

class WsMeterView : public QWidget {
    Q_OBJECT
public:
    explicit WsMeterView(const WsMainWindowController& controller, QWidget* parent = nullptr);

    // The texts for a message; all empty for messages that have no symbol.
    struct MessageTexts {
        int glyph = -1;  // index in the picture of symbols, from the top
        QString channel, value, velocity;
    };
    static MessageTexts textsOf(const MIDIActivity& activity);
    // The number of bars for a load from 0 to 1.
    static int tickCount(double load);

    QSize sizeHint() const override;

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    void panic(const QMouseEvent& click, bool isFull);
    void turnOn(const MIDIActivity& activity);
    void didPanic();
    void updateLoads();
    void drawProcessorLoad(QPainter& painter) const;
    void drawMemoryLoad(QPainter& painter) const;
    void drawMessage(QPainter& painter) const;

    // How many ticks are shown.
    struct Ticks {
        int processor = 0;
        int program = 0;  // of the memory, like the next one
        int machine = 0;
        bool isOverloaded = false;
        bool operator==(const Ticks&) const = default;
    };

    const WsMainWindowController& m_controller;
    const Picture m_background = Picture::named("Display_Bckgrnd");
    const Picture m_overload = Picture::named("Display_Overload");
    const Picture m_glyphs = Picture::named("Display_Ctrls");
    Ticks m_ticks;
    MessageTexts m_message;
    QTimer m_midiTimer;   // ends the display of the message
    QTimer m_panicTimer;  // runs while a panic is indicated
    std::vector<Observation> m_observations;
};
