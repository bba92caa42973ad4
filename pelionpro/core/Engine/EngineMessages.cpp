/*
 * Shows the engine's messages as alerts, or drops those that need none. A call on another thread
 * only stores the message as text; showWaitingMessages() later repeats the call on the main
 * thread. There, questions return a button number, while other messages take their text from a
 * table and return 0. Reports that would come again and again are held back by a set of shown
 * subjects, which lasts until forgetShownMessages().
 */
#include "pelionpro/core/Engine/EngineMessages.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <functional>
#include <set>
#include <utility>

#include "kxaudioengine/Engine/PlugIns/PlugInSoundFiles.h"
#include "pelionpro/core/PnAlert.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "platform/base/FileState.h"
#include "platform/base/HandoffQueue.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/MovedFiles.h"

namespace pelion {

namespace {

struct Message {
    EMsgID id;
    const char* text;
};
// An id without a row gets no alert, unless answerEngineMessage() handles it before the search.
constexpr std::array kMessages = std::to_array<Message>({
    {kMsgDiskFails, "The disk reports the error %@."},
    {kMsgPlugInHangs, "The plug-in \"%@\" does not answer. It has been switched off."},
    {kMsgSampleMissing, "The sample \"%@\" was not found."},
    {kMsgSampleNameTaken, "There is already another sample called \"%@\"."},
    {kMsgNoMemoryForZones, "There is not enough memory for the zones of \"%@\"."},
    {kMsgNoMemoryForSamples, "There is not enough memory for all samples of \"%@\"."},
    {kMsgInstrumentTooNew, "\"%@\" was made by a newer version and may not be complete."},
    {kMsgSampleFails, "Instrument \"%@\": samples could not be loaded: %@. They play as soon as they are there again."},
    {kMsgFileFails, "The file \"%@\" cannot be read from the disk as it plays. It stays silent."},
    {kMsgDiskSlow, "The disk is too slow for all that plays from it. Some of it was silent."},
    {kMsgInstrumentMissing, "The instrument \"%@\" was not found."},
    {kMsgSoundFileFails,
        "The audio file \"%@\" in the folder \"%@\" cannot be read. It is silent until it is there again."},
    {kMsgLoopNotSaved, "The recorded loop could not be saved. Make room on the disk, and save again."},
});

// Numbers become text before they are queued; textOf() then returns that text unchanged when the
// message is taken out.
struct WaitingMessage {
    EMsgID id {};
    std::string first;
    std::string second;
};
HandoffQueue<WaitingMessage>& waitingMessages()
{
    // Never deleted, so that a thread can still report while static objects are being destroyed.
    static auto& instance = *new HandoffQueue<WaitingMessage>(15);
    return instance;
}

// The subjects, or texts, of messages that are shown once for each concert.
std::set<std::string>& shownOnce()
{
    static auto& instance = *new std::set<std::string>;
    return instance;
}

// What the message is about: see showAlertAbout().
std::string subjectOf(EMsgID message, const std::string& first, const std::string& second)
{
    // "Kick.wav" and "/Audio" give "/Audio/Kick.wav"; for an instrument, "Piano.exs" gives
    // "Piano".
    switch (message) {
    case kMsgSoundFileFails: return (std::filesystem::path(second) / first).string();
    case kMsgSampleFails:
    case kMsgInstrumentMissing: return std::filesystem::path(first).stem().string();
    default: return {};
    }
}

// A missing file has the default state, so it counts as unchanged for as long as it is missing.
FileState stateOf(const std::string& path)
{
    struct stat file {};
    const auto present = presentPath(path);
    return isThere(present) && ::stat(present.c_str(), &file) == 0 ? FileState(file) : FileState();
}

// Whether the file is still needed, and is as it was when it failed, or no sound.
std::function<bool()> stillFails(const std::string& path)
{
    return [path, before = stateOf(path)] {
        const auto present = presentPath(path);
        // The failure ends when the file is no longer in use, or when it has changed, is there and
        // is a sound. A changed file that is no sound still fails.
        if (isInUse(path) && (stateOf(path) == before || !isThere(present) || !isSoundFile(present)))
            return true;
        // `path` is the key that answerEngineMessage() inserted. Without it, a later failure in
        // the same concert can be shown.
        shownOnce().erase(path);  // the user has not been told
        return false;
    };
}

std::string textOf(const MessageArgument& argument)
{
    if (const auto* text = std::get_if<std::string>(&argument))
        return *text;
    const auto* number = std::get_if<Long>(&argument);
    return number ? std::to_string(*number) : std::string();
}

}  // namespace

int answerEngineMessage(EMsgID message, const MessageArgument& first, const MessageArgument& second)
{
    // "Cancel" is the first button, so the one that confirms is number 2.
    constexpr int yes = 2;
    auto& runtime = PnRuntime::shared();
    if (!runtime.isMainThread()) {
        waitingMessages().add({ message, textOf(first), textOf(second) });
        return 0;
    }
    if (message == kMsgInstrumentMissing && runtime.instruments.isExpected(textOf(first)))
        return 0;
    // Comes before the set of shown messages, so that a loss reported to `loopsOfSave` does not
    // use up the single alert.
    if (message == kMsgLoopNotSaved && runtime.loopsOfSave) {
        runtime.loopsOfSave->setLost();
        return 0;
    }
    switch (message) {
    case kMsgDeviceLost: return 2;  // use an available device
    case kMsgStoreDefaults:
        return showAlert("Replace the settings that are stored in the instrument?", {}, "Cancel", "Replace") ? yes : 0;
    case kMsgDeleteDefaults:
        return showAlert("Delete the settings that are stored in the instrument?", {}, "Cancel", "Delete") ? yes : 0;
    default: break;
    }
    const auto found = std::ranges::find(kMessages, message, &Message::id);
    if (found == kMessages.end())
        return 0;
    const auto subject = subjectOf(message, textOf(first), textOf(second));
    const bool isShownOnce = message == kMsgSoundFileFails || message == kMsgLoopNotSaved;
    // kMsgLoopNotSaved has an empty subject, so all its reports share one entry; audio files have
    // one for each path.
    if (isShownOnce && !shownOnce().insert(subject).second)
        return 0;
    std::function<bool()> isTrue;
    if (message == kMsgSoundFileFails)
        isTrue = stillFails(subject);
    else if (message == kMsgSampleFails)
        isTrue = [&runtime, name = textOf(first)] { return !runtime.instruments.areComplete(name); };
    showAlertAbout(subject, found->text, {textOf(first), textOf(second)}, std::move(isTrue));
    return 0;
}

void showAlertOnce(const std::string& text)
{
    if (shownOnce().insert(text).second)
        showAlert(text);
}

void forgetShownMessages() { shownOnce().clear(); }

void showWaitingMessages()
{
    // On another thread, each call would put its message back into the queue.
    while (const auto message = waitingMessages().take())
        answerEngineMessage(message->id, message->first, message->second);
}

}  // namespace pelion
