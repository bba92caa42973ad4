/*
 * Keeps one ScriptedDevice running for each connected controller that the configuration names. A
 * change of ports or a failing device wakes the object's thread, whose update() compares the
 * wanted setups with the running devices, ends and starts what differs, and then publishes
 * descriptions and routes. Other methods look devices up in m_devices, which update() replaces as
 * a whole. The destructor ends the thread first and then takes the devices down itself.
 */
#include "corvina/Source/Engine/Scripts/ControllerScripts.h"

#include <QFileInfo>
#include <algorithm>
#include <iterator>

#include "corvina/Source/Engine/Scripts/ControllerInfo.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "platform/base/Clock.h"
#include "platform/base/Folders.h"
#include "platform/base/Log.h"
#include "platform/base/MainThread.h"
#include "platform/midi/MidiPorts.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

using Setups = std::vector<ScriptedDevice::Setup>;

constexpr const char* configuration = "config.lua";
constexpr const char* knownScriptsKey = "knownControllerScripts";
// Time for the scripts' last messages to leave before the ports are closed, in microseconds.
constexpr uint64_t timeOfLastMessages = 100'000;

QString findScript(const QString& name)
{
    return WsPreferences::getSupportFileInFolderWithDocument(name, ControllerScripts::folderName, false);
}

// The connected ports whose names contain the text.
std::vector<WsMIDIPortReference> portsNamed(const QString& text, bool isSource)
{
    std::vector<WsMIDIPortReference> found;
    const auto* table = WsMIDIPorts();
    for (const auto& port : table ? table->ports() : std::vector<MidiPort>()) {
        // An empty text would match every port, which is why addSetups() refuses an empty input.
        // The index in a reference is one higher than the number in the table.
        if (port.isOnline && port.isSource == isSource && QString::fromStdString(port.name).contains(text))
            found.push_back({WsMIDIPortReference::Hardware, port.number + 1});
    }
    return found;
}

// For one entry of the configuration. Two controllers of the same kind get one script each.
void addSetups(const QVariantMap& entry, Setups& setups)
{
    const auto input = entry.value("input").toString();
    const auto output = entry.value("output", input).toString();
    const auto script = entry.value("script").toString();
    // The script must be a bare file name: "sub/a.lua" is refused.
    if (input.isEmpty() || script.isEmpty() || script != QFileInfo(script).fileName()) {
        logMessage("%s: a device needs the names of its \"input\" and of its \"script\"", configuration);
        return;
    }
    const auto inputs = portsNamed(input, true), outputs = portsNamed(output, false);
    for (size_t i = 0; i < inputs.size(); ++i) {
        // If the names of two entries match the same port, the earlier entry gets it.
        if (std::ranges::count(setups, inputs[i], &ScriptedDevice::Setup::input) > 0)
            continue;
        const auto file = findScript(script);
        if (file.isEmpty()) {
            logMessage("%s: there is no script \"%s\"", configuration, qUtf8Printable(script));
            return;
        }
        auto& setup = setups.emplace_back(
            Setups::value_type {.input = inputs[i], .script = file, .preScript = findScript("PreScript.lua")});
        // Inputs and outputs are paired by position, the second input with the second output. The
        // output stays unset if there are too few, or while one of the files is not yet known to
        // the user.
        if (i < outputs.size() && std::ranges::all_of(setup.files(), &ControllerScripts::isKnown))
            setup.output = outputs[i];
    }
}

// The scripts that the configuration requires for the currently connected ports.
Setups wantedSetups()
{
    const auto file = findScript(configuration);
    if (file.isEmpty())
        return {};
    ScriptInterpreter interpreter;
    // Is empty both when the file fails and when it does not define "devices".
    const auto devices = interpreter.runFile(file) ? interpreter.global("devices") : std::nullopt;
    if (!devices) {
        logMessage("%s", qUtf8Printable(interpreter.error()));
        return {};
    }
    if (devices->typeId() != QMetaType::QVariantList)
        logMessage("%s: \"devices\" must be a list", configuration);
    Setups setups;
    for (const auto& entry : devices->toList())
        addSetups(entry.toMap(), setups);
    return setups;
}

}  // namespace

bool ControllerScripts::isKnown(const QString& script)
{
    // The slash keeps a folder whose name merely begins like the resource folder from matching.
    return script.startsWith(QString::fromStdString(resourceFolder().string()) + '/')
        || UserSettings::standard().value(knownScriptsKey).toStringList().contains(script);
}

void ControllerScripts::userWasToldOf(const QString& script)
{
    if (!isKnown(script))
        UserSettings::standard().setValue(
            UserSettings::standard().value(knownScriptsKey).toStringList() + QStringList(script), knownScriptsKey);
}

// The thread may enter run() at once, so the members that run() uses must be declared before
// m_thread.
ControllerScripts::ControllerScripts(Outputs outputs) : m_outputs(std::move(outputs)), m_thread([this] { run(); }) {}

ControllerScripts::~ControllerScripts()
{
    // Must be set before the post. Otherwise the thread could wake, find nothing to end for, and
    // wait again, and join() would never return.
    m_ends = true;
    m_wake.post();
    m_thread.join();
    // From here on no update() can run, so the list no longer changes. It is asked before the list
    // is cleared, because the wait at the end is needed only if there were devices.
    const bool hasDevices = !m_devices.get().empty();
    for (const auto& device : m_devices.get())
        disconnect(*device);
    m_devices = Devices();
    setControllerDescriptions({});
    if (hasDevices)
        sleepMicroseconds(timeOfLastMessages);
}

void ControllerScripts::portsDidChange() { m_wake.post(); }

void ControllerScripts::show(const ShownPatch& patch)
{
    // Stored before the list is read, while update() publishes the list before connect() reads the
    // patch. So a device that starts at this moment gets the patch on at least one of the two
    // ways.
    m_patch = patch;
    for (const auto& device : m_devices.get())
        device->show(patch);
}

std::shared_ptr<ScriptedDevice> ControllerScripts::deviceAt(WsMIDIPortReference output) const
{
    const auto devices = m_devices.get();
    const auto found = std::ranges::find(devices, output, [](const auto& device) { return device->setup().output; });
    // Devices without an output would match a search for none, so that port finds nothing.
    return found == devices.end() || output == WsMIDIPortReference::none() ? nullptr : *found;
}

bool ControllerScripts::hasDisplay(WsMIDIPortReference output) const
{
    const auto device = deviceAt(output);
    return device && device->showsValues();
}

bool ControllerScripts::show(WsMIDIPortReference output, const ShownValue& value)
{
    const auto device = deviceAt(output);
    return device && device->show(value);
}

// ---- This object's thread ----

void ControllerScripts::run()
{
    while (!m_ends) {
        // Posts that have piled up are used up together, so a burst of port changes leads to one
        // update. A post during update() starts another round.
        m_wake.wait();
        while (m_wake.tryWait()) {}  // this may take the call that ends the thread
        if (!m_ends)
            update();
    }
}

void ControllerScripts::update()
{
    auto wanted = wantedSetups();
    auto before = m_devices.get();
    Devices now;
    // A device goes on undisturbed if its setup is still wanted. With A and B running and A and C
    // wanted, A stays, B ends and C starts.
    std::ranges::copy_if(before, std::back_inserter(now),
        [&](const auto& device) { return std::ranges::count(wanted, device->setup()) > 0; });
    m_devices = now;
    // End the old scripts before new ones use the same ports.
    for (const auto& device : before) {
        if (std::ranges::count(now, device) == 0)
            disconnect(*device);
    }
    // Gives up the last references held here, so that old devices are gone before new ones are
    // made, unless a caller of deviceAt() still holds one.
    before.clear();

    // Leaves only the setups that have no device yet.
    std::erase_if(wanted, [&](const auto& setup) {
        return std::ranges::any_of(now, [&](const auto& device) { return device->setup() == setup; });
    });
    const size_t firstNew = now.size();
    for (auto& setup : wanted) {
        now.push_back(std::make_shared<ScriptedDevice>(std::move(setup),
            ScriptedDevice::Outputs {.hasResults = m_outputs.hasResults, .hasFailed = [this] { m_wake.post(); }}));
    }
    ControllerDescriptions descriptions;
    for (const auto& device : now) {
        // A device that no longer runs loses its description but stays in the list, as its setup
        // is still wanted. So its script is not started again until its setup changes.
        if (device->waitUntilReady() && device->isRunning())
            descriptions.push_back(device->description());
    }
    // Compares pointers, not contents: a restarted device counts as a change if its description is
    // a new object, even with the same text.
    const bool haveChanged = descriptions != m_descriptions;
    if (haveChanged)
        setControllerDescriptions(m_descriptions = std::move(descriptions));
    // Follows the descriptions, so whoever finds a new device here can already look up its
    // controls.
    m_devices = now;
    for (size_t i = firstNew; i < now.size(); ++i)
        connect(*now[i]);
    m_outputs.isUpToDate(haveChanged);
}

void ControllerScripts::connect(ScriptedDevice& device) const
{
    // A device that did not become ready gets no route and is not announced.
    if (!device.waitUntilReady())
        return;
    if (device.route())
        m_outputs.setRoute(device.setup().input, device.route());
    // The name and path are copied into the call, as the device may be gone when the main thread
    // gets to it.
    for (const auto& file : device.setup().files())
        callOnMainThread([start = ControllerScriptStart {WsMIDIPortDisplayName(device.setup().input), file}] {
            NotificationCenter::defaultCenter().post(controllerScriptStartedNotification, nullptr, start);
        });
    if (const auto patch = m_patch.get())
        device.show(*patch);
}

void ControllerScripts::disconnect(ScriptedDevice& device) const
{
    // update() calls this before it connects new devices. In the other order, the null would
    // remove the route of a new device at the same input.
    if (device.route())
        m_outputs.setRoute(device.setup().input, nullptr);
}
