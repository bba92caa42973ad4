// Callbacks from the loop browser to its host program, for instance to play a loop. All are optional; the comments
// state the defaults. All except `fileMatch` are called on the main thread.
//
//     LBPelionFunctions host;
//     host.startPrelisten = [](const QString& path, int key) { return audition.start(path, key); };
//     host.stopPrelisten = [] { audition.stop(); };
//     const auto browser = LoopBrowserController::createLoopBrowserWindowController(host);
//     browser->showWindow();
#pragma once

#include <functional>

class QKeyEvent;
class QMimeData;
class QMouseEvent;
class QString;

// The keys to which a loop can be transposed: 0 to 11 (semitones above C) or one of these.
namespace LBPrelistenKey {
enum : int { Project = -2, Original = -1 };
}

struct LBPelionFunctions {
    // The host's interpretation of a key press in the list of loops.
    enum KeyCommand : int { NoKeyCommand = 0, PrelistenCommand = 1 };

    // The project's key, 0 to 11. Default: 0.
    std::function<int()> globalKey;

    // Plays a loop file instead of the current one; returns whether it is playing. Without these two functions, loops
    // cannot be played. When a loop ends by itself, tell the browsers:
    // LoopBrowserController::sendPelionDidStopPrelisteningToRegisteredLoopBrowsers().
    std::function<bool(const QString& path, int key)> startPrelisten;
    std::function<void()> stopPrelisten;
    // The playback volume, 0 to 1. Default: 0.75.
    std::function<void(float volume)> setPrelistenVolume;
    std::function<float()> prelistenVolume;

    // How well a loop fits the project; a higher number stands for a better match. The root note is 0 to 11, or -1 for
    // none; the tempo is in beats per minute times 10000. Called for every search result, on any thread. Default: 0.
    std::function<int(int rootNote, int tempo)> fileMatch;

    // Whether the song is playing; loops are then played in the project's key. Default: false.
    std::function<bool()> isPlaying;

    // Whether the key starts and stops the selected loop. Default: the space bar does.
    std::function<KeyCommand(const QKeyEvent& event)> keyCommandAction;

    // Shows the volume next to the slider during a drag; hides it if `event` is null. Default: not shown.
    std::function<void(const QMouseEvent* event, double volume)> volumeTooltip;

    // Handles regions of the song that are dropped on the browser; returns whether they were accepted. Default:
    // rejected.
    std::function<bool(const QMimeData& regions)> regionDrop;
};
