// What the loop browser asks of the program that opens it: to play a loop, to tell how well one fits, and so on. Any of
// these may be empty; what then holds stands beside it. All are called on the main thread, but `fileMatch`.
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

// The keys in which a loop can be heard, besides 0 to 11: semitones above C.
namespace LBPrelistenKey {
enum : int { Project = -2, Original = -1 };
}

struct LBPelionFunctions {
    // What a key press in the list of loops means to the program.
    enum KeyCommand : int { NoKeyCommand = 0, PrelistenCommand = 1 };

    // The project's key, 0 to 11. Else 0.
    std::function<int()> globalKey;

    // Plays a loop file, in place of the one that plays, and returns whether it does. Without these two, loops are not
    // heard. When a loop ends by itself, tell the browsers:
    // LoopBrowserController::sendPelionDidStopPrelisteningToRegisteredLoopBrowsers().
    std::function<bool(const QString& path, int key)> startPrelisten;
    std::function<void()> stopPrelisten;
    // How loud loops are played, 0 to 1. Else 0.75.
    std::function<void(float volume)> setPrelistenVolume;
    std::function<float()> prelistenVolume;

    // How well a loop fits the project; a higher number stands for a better match. The root note is 0 to 11, or -1 for
    // none; the tempo is in beats per minute times 10000. Asked for every loop that is found, from any thread. Else 0.
    std::function<int(int rootNote, int tempo)> fileMatch;

    // Whether the song plays; loops are then heard in the project's key. Else not.
    std::function<bool()> isPlaying;

    // Whether the key plays and stops the selected loop. Else the space bar does.
    std::function<KeyCommand(const QKeyEvent& event)> keyCommandAction;

    // Shows the volume beside the slider that is dragged, and removes it when there is no event. Else nothing is shown.
    std::function<void(const QMouseEvent* event, double volume)> volumeTooltip;

    // Takes regions of the song that are dropped on the browser, and returns whether it did. Else they are refused.
    std::function<bool(const QMimeData& regions)> regionDrop;
};
