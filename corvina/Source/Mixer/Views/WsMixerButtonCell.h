// A button of a channel strip. Its picture holds a part for each state, one below the other; a title can lie on it. It acts
// as soon as it is pressed. Main thread only.
//
//     m_mute = add(std::make_shared<WsMixerButtonCell>("MixerSwitchMuteTransp", std::vector {1, 0, 2}));
//     m_mute->action = [this](Click) { editor().setMuted(!channel().isMuted()); };
//     m_mute->setState(channel().isMuted());
#pragma once

#include <vector>

#include "platform/ui/Cell.h"
#include "platform/ui/Picture.h"

class WsMixerButtonCell : public Cell {
public:
    // `states` tells from the top down which state each part of the picture is for.
    explicit WsMixerButtonCell(
        const QString& picture = "SwitchBlue4Transp", std::vector<int> states = {0, 1, 2, 3, 4});

    QSize size() const;

    int state() const { return m_state; }
    void setState(int state);
    const QString& title() const { return m_title; }
    void setTitle(const QString& title);
    // A plug-in that could not be loaded is struck through.
    void setPluginLoaded(bool isLoaded);

    QString accessibleValue() const override { return m_title; }

protected:
    void draw(QPainter& painter) override;
    bool startTracking(QPointF point, Click click) override;
    void continueTracking(QPointF /*point*/) override {}
    void stopTracking(bool /*mouseIsUp*/) override {}

private:
    Picture m_picture;
    std::vector<int> m_states;
    int m_state = 0;
    QString m_title;
    bool m_isPluginLoaded = true;
};
