// A button of a channel strip. Its picture consists of one part per state, from top to bottom; a title can be drawn on
// it. It displays the state that was set, and acts as soon as it is pressed:
//
//     m_mute = add(std::make_shared<WsMixerButtonCell>(MixerImage::MuteButton, std::vector {1, 0, 2}));
//     m_mute->action = [this](Click) { editor().setMuted(!dataSource().isMuted()); };
//     m_mute->setState(dataSource().isMuted());
//
// With a click delay, a single click acts only if the button is held for that time, or if no second click follows
// within it. A click with Ctrl acts when the mouse moves afterwards; all other clicks act at once. Main thread only.
#pragma once

#include <optional>
#include <vector>

#include "corvina/Source/Mixer/Views/Strip/MixerCell.h"
#include "platform/model/application/DelayedCalls.h"

class WsMixerButtonCell : public MixerCell {
public:
    // `states` lists the states of the picture's parts, from top to bottom.
    explicit WsMixerButtonCell(MixerImage bezel = MixerImage::Button, std::vector<int> states = {0, 1, 2, 3, 4});

    // For clicks with Alt or Shift, drags with Ctrl, and double clicks. If they are not set, the first two have no
    // effect, and a double click counts as two single ones.
    std::function<void()> alternateAction;
    std::function<void()> dragAction;
    std::function<void()> doubleAction;
    bool isDoubleActionEnabled = true;
    // In seconds.
    double leftClickDelay = 0;
    // With a delay: called instead of the action if the button is released before the delay has passed.
    std::function<void()> shortClickAction;
    // Shows state 1 while it is pressed.
    bool isMomentary = false;
    // Names of its states for screen readers, which otherwise announce its title.
    QStringList stateNames;

    QSize size() const;

    int state() const { return m_state; }
    // A state that the button does not have shows its last one.
    void setState(int state);
    const QString& title() const { return m_title; }
    // Titles that do not fit are cut off. So the tool tip is the complete title, unless another text is given.
    void setTitle(const QString& title, const QString& toolTip = {}, MixerColor color = MixerColor::ButtonTitle);
    // The title of a plug-in that could not be loaded is struck through.
    void setPluginLoaded(bool isLoaded);

    QString accessibleValue() const override;
    bool isClickable() const override { return action || doubleAction; }
    // For activation without a mouse. If there is only a double-click action, it runs that.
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
    bool m_isWaiting = false;  // for the end of the click delay
    std::optional<QPointF> m_dragStart;
    DelayedCalls m_delayed;
};
