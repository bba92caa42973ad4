/*
 * Runs one controller's script on a thread of its own, from loading to closing. start() runs the
 * files, reads the description and opens the device; work() then sleeps on the route's semaphore
 * and, when woken, handles waiting messages, then what is to be shown, then the tick. Other
 * threads leave their requests in the route, `m_newPatch` and `m_values`, and post that semaphore.
 * A step that fails returns false, which passes up through its callers and ends the thread, so the
 * script is not called again.
 */
#include "corvina/Source/Engine/Scripts/ScriptedDevice.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "corvina/Source/Engine/Scripts/ControllerInfo.h"
#include "corvina/Source/Engine/Scripts/ScriptValues.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "platform/base/Clock.h"
#include "platform/base/Log.h"
#include "platform/base/MainThread.h"
#include "platform/midi/MidiPorts.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

constexpr int priority = 2;  // below all audio and MIDI threads
// In microseconds: a tenth of a second.
constexpr uint64_t timeOfTick = 100'000;
// The functions of a script.
namespace callback {
constexpr const char* describe = "device_describe";
constexpr const char* open = "device_open";
constexpr const char* close = "device_close";
constexpr const char* tick = "device_tick";
constexpr const char* received = "controller_received";
constexpr const char* feedback = "controller_feedback";
constexpr const char* patchChanged = "controller_patch_changed";
}  // namespace callback

QVariantList listOf(std::span<const uint8_t> bytes)
{
    QVariantList list;
    list.reserve(qsizetype(bytes.size()));
    for (const uint8_t byte : bytes)
        list.append(int(byte));
    return list;
}

}  // namespace

bool ShownValue::isSameAs(const ShownValue& other) const
{
    // `message` is not compared, so a change in it alone does not cause the value to be shown
    // again.
    return controller == other.controller && controller.value() == other.controller.value() && text == other.text
        && std::tie(red, green, blue) == std::tie(other.red, other.green, other.blue);
}

ScriptedDevice::ScriptedDevice(Setup setup, Outputs outputs)
    : m_setup(std::move(setup)), m_outputs(std::move(outputs)), m_thread("script", priority, [this] { run(); })
{
}

ScriptedDevice::~ScriptedDevice()
{
    // Set before the post, so that the woken thread finds it. giveUp() is needed as well, because
    // the thread may be blocked in addResult() instead of waiting for the semaphore.
    m_ends = true;
    m_route.giveUp();
    m_route.wake.post();
}

bool ScriptedDevice::waitUntilReady()
{
    m_isReady.wait();
    // Puts the count back, so that other threads and later calls get through as well.
    m_isReady.post();
    return m_description != nullptr;
}

void ScriptedDevice::show(const ShownPatch& patch)
{
    m_newPatch = patch;
    m_route.wake.post();
}

bool ScriptedDevice::show(const ShownValue& value)
{
    if (!showsValues())
        return false;
    // Keeps one entry per controller. Values that follow each other faster than the script can
    // show them replace one another: of 10, 11 and 12, perhaps only 12 is shown.
    const bool isNew = m_values.update([&](std::vector<Value>& values) {
        const auto known =
            std::ranges::find(values, value.controller, [](const Value& each) { return each.value.controller; });
        if (known == values.end()) {
            values.push_back({value});
            return true;
        }
        if (known->value.isSameAs(value))
            return false;
        *known = {value};
        return true;
    });
    if (isNew)
        m_route.wake.post();
    // Also true for a value that is already shown: the script handles this controller either way.
    return true;
}

// ---- The script's thread ----

void ScriptedDevice::run()
{
    const bool isStarted = start();
    // Posted after a failure, too; otherwise waitUntilReady() would block forever. It then finds
    // no description.
    m_isReady.post();
    if (isStarted)
        work();
}

bool ScriptedDevice::start()
{
    // Set before the files run, so that code outside of functions can use the ports already.
    m_interpreter.setGlobal("inport", scriptNumberOf(m_setup.input));
    m_interpreter.setGlobal("outport", scriptNumberOf(m_setup.output));
    for (const auto& file : m_setup.files()) {
        if (!m_interpreter.runFile(file))
            return fail(m_interpreter.error());
    }
    QVariant info;
    if (!call(callback::describe, {}, &info))
        return false;
    QString error;
    auto description = descriptionFromScript(info, m_setup.input, error);
    if (!description)
        return failIn(callback::describe, error);
    // Looked up once, before device_open(): a function that the script defines only later is not
    // noticed here.
    m_receives = m_interpreter.hasFunction(callback::received);
    m_showsValues = m_interpreter.hasFunction(callback::feedback);
    m_hasTick = m_interpreter.hasFunction(callback::tick);
    if (!callAndSend(callback::open))
        return false;
    // Set last, since waitUntilReady() takes a description as the sign that opening has succeeded,
    // too.
    m_description = std::move(description);
    return true;
}

void ScriptedDevice::work()
{
    uint64_t nextTick = microsecondsNow() + timeOfTick;
    while (true) {
        const uint64_t now = microsecondsNow();
        // If a tick is already due, neither branch waits. Posts that are left over only cause
        // rounds that find nothing to do.
        if (!m_hasTick)
            m_route.wake.wait();
        else if (now < nextTick)
            m_route.wake.waitFor(nextTick - now);
        // Comes before receive(), so messages that still wait at the end are not processed.
        if (m_ends) {
            callAndSend(callback::close);
            return;
        }
        if (!receive() || !showWhatIsNew())
            return;
        if (m_hasTick && microsecondsNow() >= nextTick) {
            // Counted from now, so missed ticks are not made up for. It is set before the call,
            // whose own time is thus part of the interval: after a tick of 20 ms, the next is due
            // in 80 ms.
            nextTick = microsecondsNow() + timeOfTick;
            if (!callAndSend(callback::tick))
                return;
        }
    }
}

// Whether keys are delayed again and again. A busy machine may hold up a script once: then it soon catches up.
bool ScriptedDevice::countDelay(uint64_t arrival, uint64_t start)
{
    constexpr uint64_t longestDelay = 500'000;
    constexpr uint64_t slowCall = 5'000;
    constexpr int mostLate = 3;
    const uint64_t now = microsecondsNow();
    // A message that arrived at 0 and was done at 600 ms is late. It counts if its own call took
    // more than 5 ms; after a quicker call the number stays as it is, because the script is
    // catching up. One message in time sets it back to 0.
    if (now < arrival + longestDelay)
        m_numLate = 0;
    else if (now > start + slowCall)
        ++m_numLate;
    return m_numLate >= mostLate;
}

bool ScriptedDevice::receive()
{
    bool hasResults = false;
    // A message is popped only after its results have been added. If the script fails on it, it
    // stays in the queue, and takeUnseen() returns it unprocessed.
    for (; const auto message = m_route.front(); m_route.pop()) {
        const auto& [bytes, label] = *message;
        QVariant result;
        const uint64_t start = microsecondsNow();
        if (!bytes.empty() && !call(callback::received, {listOf(bytes), scriptNumberOf(m_setup.input)}, &result))
            return false;
        if (!bytes.empty() && countDelay(label.time, start))
            return failIn(callback::received, "too slow");
        // No result or true passes the message on unchanged, and false drops it. A mark gets here
        // without a call, as its result is still empty, and so keeps its place among the results.
        if (!result.isValid() || result == QVariant(true)) {
            m_route.addResult(bytes, label);
        } else if (result != QVariant(false)) {
            QString error;
            const auto messages = messagesFromScript(result, error);
            if (!messages)
                return failIn(callback::received, error);
            // Replacements keep the label of the original, so a chord made from one key has the
            // same time for all its notes.
            for (const auto& each : *messages)
                m_route.addResult(each, label);
        }
        hasResults = true;
    }
    if (hasResults)
        m_outputs.hasResults();
    return true;
}

bool ScriptedDevice::showWhatIsNew()
{
    // Takes the newest patch and leaves none behind; those in between are skipped. A patch equal
    // to the last one is not announced again.
    if (auto patch = m_newPatch.exchange({}); patch && patch != m_patch) {
        m_patch = std::move(patch);
        const auto program = m_patch->program < 0 ? QVariant() : QVariant(m_patch->program);
        if (!callAndSend(callback::patchChanged, {m_patch->patch, m_patch->set, m_patch->concert, program}))
            return false;
    }
    while (true) {
        // The lock is held only for the search, not while the script runs. The entry is marked
        // before the call, so a newer value that arrives meanwhile replaces it unmarked and gets
        // its turn.
        const auto next = m_values.update([](std::vector<Value>& values) -> std::optional<ShownValue> {
            const auto found = std::ranges::find(values, false, &Value::isShown);
            if (found == values.end())
                return {};
            found->isShown = true;
            return found->value;
        });
        if (!next)
            return true;
        if (!showValue(*next) || !receive())  // process keys between two displayed values
            return false;
    }
}

bool ScriptedDevice::showValue(const ShownValue& shown)
{
    const auto& controller = shown.controller;
    const auto* item = m_description->itemFor(controller);
    QVariant result;
    if (!call(callback::feedback,
            {item ? item->label : QString(), controller.value(), shown.text, shown.red, shown.green, shown.blue},
            &result))
        return false;
    // A list replaces the program's own message, and an empty one sends nothing. Only without a
    // result is `shown.message` sent.
    if (result.isValid())
        return sendResult(callback::feedback, result);
    std::array<uint8_t, 3> room;
    const auto message = messageFromEvent(shown.message, room);
    send({message.begin(), message.end()});
    return true;
}

// ---- Calls ----

bool ScriptedDevice::call(const char* function, const QVariantList& arguments, QVariant* result)
{
    const auto returned = m_interpreter.callIfDefined(function, arguments);
    if (!returned)
        return fail(m_interpreter.error());
    *result = *returned;
    // Keys wait while a script writes on the display. It may take long now and then, but not again and again.
    constexpr uint64_t longestCall = 50'000, minute = 60'000'000;
    constexpr int mostSlow = 3;
    // Compares addresses, not texts: callers must pass the constants from `callback`.
    const bool isForDisplay =
        function == callback::tick || function == callback::feedback || function == callback::patchChanged;
    if (!isForDisplay || m_interpreter.timeOfLastCall() <= longestCall)
        return true;
    const auto now = microsecondsNow();
    // The minute starts with a slow call and does not slide. Slow calls at 100, 120 and 150 s
    // count 1, 2, 3, and the third stops the script; had the last come at 161 s, it would have
    // started a new minute with 1.
    if (now - m_slowSince > minute) {
        m_slowSince = now;
        m_numSlow = 0;
    }
    return ++m_numSlow < mostSlow || failIn(function, "too slow");
}

bool ScriptedDevice::callAndSend(const char* function, const QVariantList& arguments)
{
    QVariant result;
    return call(function, arguments, &result) && sendResult(function, result);
}

// Accepts a list or nothing. The true and false that receive() understands are errors here.
bool ScriptedDevice::sendResult(const char* function, const QVariant& result)
{
    QString error;
    const auto messages = messagesFromScript(result, error);
    if (!messages)
        return failIn(function, error);
    for (const auto& message : *messages)
        send(message);
    return true;
}

void ScriptedDevice::send(const std::vector<uint8_t>& message) const
{
    constexpr int attempts = 50;
    auto* ports = WsMIDIPorts();
    if (!ports || m_setup.output.type != WsMIDIPortReference::Hardware)
        return;
    // The port's queue may be full if many messages are sent at once: try again.
    for (int i = 0; i < attempts && !ports->send(m_setup.output.index - 1, message); ++i)
        sleepMicroseconds(1000);
}

bool ScriptedDevice::failIn(const char* function, const QString& why)
{
    return fail(m_interpreter.placeOf(function) + ": " + why);
}

// Always returns false, so that callers can return its result directly.
bool ScriptedDevice::fail(const QString& why)
{
    const auto name = WsMIDIPortDisplayName(m_setup.input);
    logMessage("%s. \"%s\" is played without its script.", qUtf8Printable(why), qUtf8Printable(name));
    // Must come before hasResults(), so that whoever is told to look at the route finds the
    // failure and can take the unprocessed messages.
    m_route.fail();
    m_outputs.hasResults();
    m_outputs.hasFailed();
    // Captures copies and not `this`, since the device may be gone when the main thread gets to
    // it.
    callOnMainThread([failure = ControllerScriptFailure {name, why}] {
        NotificationCenter::defaultCenter().post(controllerScriptFailedNotification, nullptr, failure);
    });
    return false;
}
