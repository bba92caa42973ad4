// The inspector's tabs for a channel strip. Each view shows the controller's channel, and shares ownership of the
// controller. Main thread only.
#pragma once

#include <QWidget>
#include <memory>

class WsChannelController;

// Adds the Play button of the strip's song above the view. Without a song there is none.
std::unique_ptr<QWidget> withSong(
    const std::shared_ptr<WsChannelController>& controller, std::unique_ptr<QWidget> view);

// Colour and icon.
std::unique_ptr<QWidget> newAttributesView(const std::shared_ptr<WsChannelController>& controller);
// Keyboard, key range, filters and transform graphs.
std::unique_ptr<QWidget> newMIDIInputView(const std::shared_ptr<WsChannelController>& controller);
// Settings of the external instrument that the channel plays.
std::unique_ptr<QWidget> newMIDIOutputView(const std::shared_ptr<WsChannelController>& controller);
