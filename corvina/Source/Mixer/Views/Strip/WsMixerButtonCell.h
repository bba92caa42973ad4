// A button of a channel strip. Its picture holds a part for each state, one below the other; a title can lie on it. It
// shows the state that it is given, and acts as soon as it is pressed:
//
//     m_mute = add(std::make_shared<WsMixerButtonCell>(MixerImage::MuteButton, std::vector {1, 0, 2}));
//     m_mute->action = [this](Click) { editor().setMuted(!dataSource().isMuted()); };
//     m_mute->setState(dataSource().isMuted());
//
// With a click delay a single click acts only when the button is held that long, or no second click has come by then. A
// click with Ctrl acts when the mouse then moves, and other clicks always act at once. Main thread only.
#pragma once

#include <optional>
#include <vector>

#include "corvina/Source/Mixer/Views/Strip/MixerCell.h"
#include "platform/model/application/DelayedCalls.h"

class WsMixerButtonCell : public MixerCell {
public:
    // `states` tells from the top down which state each part of the picture is for.
    explicit WsMixerButtonCell(MixerImage bezel = MixerImage::Button, std::vector<int> states = {0, 1, 2, 3, 4});

    // For clicks with Alt or Shift, drags with Ctrl, and for double clicks. Without one, the first two do nothing, and a
    // double click is a second single one.
    std::function<void()> alternateAction;
    std::function<void()> dragAction;
    std::function<void()> doubleAction;
    bool isDoubleActionEnabled = true;
    // In seconds.
    double leftClickDelay = 0;
    // With a delay: a click that ends before it calls this in place of the action.
    std::function<void()> shortClickAction;
    // Looks like state 1 while it is pressed.
    bool isMomentary = false;
    // Screen readers are told whether it is on, which it is in state 1.
    bool isSwitch = false;

    QSize size() const;

    int state() const { return m_state; }
    // The last state in place of one that the button does not have.
    void setState(int state);
    const QString& title() const { return m_title; }
    // Titles are cut where they do not fit, so the tool tip is the whole one unless there is another text.
    void setTitle(const QString& title, const QString& toolTip = {}, MixerColor color = MixerColor::ButtonTitle);
    // A plug-in that could not be loaded is struck through.
    void setPluginLoaded(bool isLoaded);

    QString accessibleValue() const override;
    bool isClickable() const override { return action || doubleAction; }
    // Without a mouse, a button that has only the action for double clicks does that.
    void click(Click click = Click::Single) override { perform(action ? click : Click::Double); }

protected:
    void draw(QPainter& painter) override;
    bool startTracking(QPointF point, Click click) override;
    void continueTracking(QPointF point) override;
    void stopTracking(bool mouseIsUp) override;
    virtual void perform(Click click);
    bool hasDoubleAction() const { return doubleAction && isDoubleActionEnabled; }

private:
    const MixerImage m_bezel;
    const std::vector<int> m_states;
    int m_state = 0;
    QString m_title;
    MixerColor m_titleColor = MixerColor::ButtonTitle;
    bool m_isPluginLoaded = true;
    bool m_isWaiting = false;  // for the delay to end
    std::optional<QPointF> m_dragStart;
    DelayedCalls m_delayed;
};
