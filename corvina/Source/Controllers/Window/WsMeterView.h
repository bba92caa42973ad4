// The small display in the main window's tool bar: how busy processor and memory are, and the MIDI message that has come
// in last. A click on its middle ends all notes that hang. Main thread only.
#pragma once

#include <QTimer>
#include <QWidget>
#include <vector>

#include "corvina/Source/Mappings/MappingEvents.h"
#include "platform/model/observing/Observation.h"
#include "platform/ui/Picture.h"

class WsMainWindowController;

class WsMeterView : public QWidget {
    Q_OBJECT
public:
    explicit WsMeterView(const WsMainWindowController& controller, QWidget* parent = nullptr);

    // What it shows of a message; all empty for a kind that it has no sign for.
    struct MessageTexts {
        int glyph = -1;  // its place in the picture of the signs, from the top
        QString channel, value, velocity;
    };
    static MessageTexts textsOf(const MIDIActivity& activity);
    // Of the bars for a load, 0 to 1.
    static int tickCount(double load);

    QSize sizeHint() const override;

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override { mousePressEvent(event); }
    void paintEvent(QPaintEvent* event) override;

private:
    void turnOn(const MIDIActivity& activity);
    void didPanic();
    void updateLoads();
    void drawProcessorLoad(QPainter& painter) const;
    void drawMemoryLoad(QPainter& painter) const;
    void drawMessage(QPainter& painter) const;

    const WsMainWindowController& m_controller;
    const Picture m_background = Picture::named("Display_Bckgrnd");
    const Picture m_overload = Picture::named("Display_Overload");
    const Picture m_glyphs = Picture::named("Display_Ctrls");
    MessageTexts m_message;
    QTimer m_midiTimer;   // runs out when the message has been shown for long enough
    QTimer m_panicTimer;  // runs while the panic is shown
    std::vector<Observation> m_observations;
};
