/*
 * Lets the user choose devices, sample rate and buffers, and restarts the audio engine with them.
 * A choice at first only sets a flag in g_pending. applyChanges(), called by the button or when
 * the pane goes away, stores the flagged values, restarts through startDevicesAgain() and fills
 * the fields again, which clears the flags. Notifications about devices also refill the fields,
 * but then repeat the choices that are still pending. setBufferSize() restarts directly, without
 * flags or a pane.
 */
#include "corvina/Source/Controllers/Preferences/WsPreferencesAudio.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QComboBox>
#include <QDir>
#include <QFormLayout>
#include <QLabel>
#include <QPushButton>
#include <algorithm>
#include <set>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/Preferences/AudioDriverPopUp.h"
#include "corvina/Source/Controllers/Preferences/AudioMIDISetup.h"
#include "corvina/Source/Controllers/Preferences/OutputPopUp.h"
#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/PnApplication.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/ui/FileDialogs.h"
#include "platform/ui/scrollPast.h"

namespace {

// Changes that were not applied yet, shared by all panes.
struct PendingChanges {
    bool outputDriver = false;
    bool inputDriver = false;
    bool sampleRate = false;
    bool ioBuffer = false;
    bool safetyBuffer = false;

    // Lets driverNeedsUpdate() compare with a fresh object, so a new flag is covered without
    // further code.
    bool operator==(const PendingChanges&) const = default;
};
// Outside the class, so that the static functions can use it without a pane.
PendingChanges g_pending;

UserSettings& settings() { return UserSettings::standard(); }

// Keep these in ascending order, as the binary search in largerBufferSize() needs it.
constexpr int bufferSizes[] {32, 64, 128, 256, 512, 1024, 2048};

// The buffer size of a sound server can differ from the user's choice, as any program can change it.
int bufferSize()
{
    const int shared = PnAudioGetSharedBuffer();
    return shared > 0 ? shared : settings().intForKey("AudioLatency");
}

// Scope guard: while devices restart, no configuration is updated and no stage runs. The MIDI lock, which the restart
// needs, comes first, as when a concert is opened.
class ConcertsHeld {
public:
    ConcertsHeld()
    {
        // Without a controller the list is empty, and only the MIDI lock is taken.
        const auto* documents = WsDocumentController::sharedDocumentController();
        for (auto* document : documents ? documents->documents() : std::vector<WsDocument*>())
            m_managers.push_back(document->workspaceManager());
        WsMIDILock();
        // The shared pointers keep the managers alive, so the destructor unlocks exactly those
        // that were locked here, even if a concert closes meanwhile.
        for (const auto& manager : m_managers)
            manager->reconfigurationAccessLock();
    }
    ~ConcertsHeld()
    {
        // Releases in the reverse order, the MIDI lock last.
        for (const auto& manager : m_managers)
            manager->reconfigurationAccessUnlock();
        WsMIDIUnlock();
    }
    // A copy would release the same locks a second time.
    ConcertsHeld(const ConcertsHeld&) = delete;
    ConcertsHeld& operator=(const ConcertsHeld&) = delete;

private:
    std::vector<std::shared_ptr<WsWorkspaceManager>> m_managers;
};

// Drivers apply the new buffer size when they start, and the sample rate restarts them. In this order the devices
// restart as rarely as possible.
void startDevicesAgain(const PendingChanges& changes, int input, int output)
{
    const ConcertsHeld concertsHeld;
    // Examples: a new sample rate alone runs only the last step, a new input alone only
    // PnAudioSetActiveDrivers(), and a new I/O buffer size all four.
    const bool hasNewBuffer = changes.ioBuffer || changes.safetyBuffer;
    if (hasNewBuffer)
        PnAudioSetLatency(WsPreferences::audioLatencyEnum(), settings().boolForKey("AudioSafetyBuffer"));
    if (changes.ioBuffer)
        PnAudioRequestLatency();
    if (hasNewBuffer || changes.outputDriver || changes.inputDriver)
        PnAudioSetActiveDrivers(input, output);
    // The stored rate is set again after a new output or buffer, even if the user did not touch
    // the rate.
    if (hasNewBuffer || changes.outputDriver || changes.sampleRate)
        PnAudioSetSampleRate(settings().doubleForKey("sampleRate"));
}

}  // namespace

int WsPreferencesAudio::largerBufferSize()
{
    // Finds the first size above the present one: 256 gives 512, and so does 300, which is not in
    // the table. From 2048 upwards the result is 0, for no larger size.
    const auto* larger = std::ranges::upper_bound(bufferSizes, bufferSize());
    return larger == std::end(bufferSizes) ? 0 : *larger;
}

void WsPreferencesAudio::setBufferSize(int frames)
{
    // Stored before the restart, as startDevicesAgain() is told only what changed and not the new
    // size. Both drivers stay as they are.
    settings().setValue(frames, "AudioLatency");
    startDevicesAgain({.ioBuffer = true}, kPnDriverAsBefore, kPnDriverAsBefore);
}

bool WsPreferencesAudio::driverNeedsUpdate() { return g_pending != PendingChanges(); }
void WsPreferencesAudio::resetDriverChangeStatus() { g_pending = {}; }

// ---- The fields ----------------------------------------------------------------------------------------------------

WsPreferencesAudio::WsPreferencesAudio()
    : m_outputDrivers(new AudioDriverPopUp(AudioSide::Output)),
      m_inputDrivers(new AudioDriverPopUp(AudioSide::Input)),
      m_IOBufferSize(new QComboBox),
      m_sampleRate(new QComboBox),
      m_safetyBuffer(new QCheckBox(tr("Safety Buffer"))),
      m_latencyDisplay(new QPushButton),
      m_applyChanges(new QPushButton(tr("Apply"))),
      m_showsOverload(new QCheckBox(tr("Tell When the Machine Does Not Keep Up"))),
      m_recordingsFolder(new QLabel)
{
    m_safetyBuffer->setToolTip(tr("Plays one buffer later, so that a busy machine keeps up"));
    m_latencyDisplay->setCheckable(true);
    m_latencyDisplay->setFlat(true);
    // In a dialog, Enter could otherwise press this button.
    m_latencyDisplay->setAutoDefault(false);

    for (auto* menu : std::initializer_list<QComboBox*> {m_outputDrivers, m_inputDrivers, m_IOBufferSize, m_sampleRate})
        scrollPast(*menu);
    // activated() reports a pick by the user, while filling a menu in code does not emit it.
    // Otherwise each refill would count as a change.
    for (auto* drivers : {m_outputDrivers, m_inputDrivers})
        connect(drivers, &QComboBox::activated, this, [this, drivers] { driverSelectionChange(*drivers); });
    connect(m_sampleRate, &QComboBox::activated, this, &WsPreferencesAudio::sampleRateChanged);
    connect(m_IOBufferSize, &QComboBox::activated, this, &WsPreferencesAudio::ioBufferSizeChanged);
    // Each click counts as a change; the other fields compare with the present state first.
    connect(m_safetyBuffer, &QCheckBox::clicked, this, [this] { noteChange(g_pending.safetyBuffer, true); });
    connect(m_latencyDisplay, &QPushButton::toggled, this, &WsPreferencesAudio::setupLatencyDisplay);
    connect(m_applyChanges, &QPushButton::clicked, this, &WsPreferencesAudio::applyChanges);

    // Stored at once and not through "Apply", as it needs no restart of the devices.
    connect(m_showsOverload, &QCheckBox::clicked, this,
        [](bool shows) { settings().setValue(shows, "AudioShowOverloadMessage"); });

    auto* form = new QFormLayout(this);
    form->setContentsMargins(16, 16, 16, 16);
    form->setLabelAlignment(Qt::AlignRight | Qt::AlignVCenter);
    addDeviceRows(*form);
    addRecordingRows(*form);
}

void WsPreferencesAudio::addDeviceRows(QFormLayout& form)
{
    const auto addDrivers = [&](const QString& title, AudioDriverPopUp* drivers) {
        auto* setup = new QPushButton(tr("Setup…"));
        setup->setAutoDefault(false);
        setup->setEnabled(hasAudioMIDISetup());
        setup->setToolTip(tr("Opens the desktop's program for sound devices"));
        connect(setup, &QPushButton::clicked, drivers, [drivers] { openAudioMIDISetup(drivers->side()); });
        drivers->setAccessibleName(title);
        drivers->setMinimumWidth(220);
        auto* row = new QHBoxLayout;
        row->addWidget(drivers, 1);
        row->addWidget(setup);
        form.addRow(title + ':', row);
    };
    addDrivers(tr("Output Device"), m_outputDrivers);
    addDrivers(tr("Input Device"), m_inputDrivers);
    m_sampleRate->setAccessibleName(tr("Sample Rate"));
    form.addRow(tr("Sample Rate:"), m_sampleRate);
    m_IOBufferSize->setAccessibleName(tr("I/O Buffer Size"));
    form.addRow(tr("I/O Buffer Size:"), m_IOBufferSize);
    form.addRow({}, m_safetyBuffer);
    form.addRow({}, m_latencyDisplay);
    form.addRow({}, m_applyChanges);
    form.addRow({}, m_showsOverload);
}

void WsPreferencesAudio::addRecordingRows(QFormLayout& form)
{
    auto* choose = new QPushButton(tr("Choose…"));
    choose->setAutoDefault(false);
    connect(choose, &QPushButton::clicked, this, &WsPreferencesAudio::selectAudioRecordingsFolder);
    auto* output = new OutputPopUp("recordingOutputIndex");
    output->setAccessibleName(tr("Recorded Output"));
    form.addRow(tr("Recorded Output:"), output);
    auto* folder = new QHBoxLayout;
    folder->addWidget(m_recordingsFolder, 1);
    folder->addWidget(choose);
    form.addRow(tr("Recordings Folder:"), folder);
}

void WsPreferencesAudio::awakeFromNib()
{
    updateAudioPrefsInterface();
    showRecordingsFolder();
    // The pane can get this call again when the window is shown again. Without clearing, each
    // notification would then be handled twice.
    m_observations.clear();
    auto& center = NotificationCenter::defaultCenter();
    m_observations.push_back(center.addObserver(
        WsDocument::audioDeviceChangedNotification, nullptr, [this](const auto&) { devicesDidChange(); }));
    // audioDeviceChangedNotification is not posted while another device replaces a missing one. Deferred, as the pane
    // itself also restarts the engine.
    for (const auto& name : {audioDriverChangeNotification, audioDevicesMovedNotification}) {
        // With the pane as context, a queued call is dropped if the pane is deleted before it
        // runs.
        m_observations.push_back(center.addObserver(name, nullptr, [this](const auto&) {
            QMetaObject::invokeMethod(
                this, [this] { devicesDidChange(); }, Qt::QueuedConnection);
        }));
    }
}

void WsPreferencesAudio::removeFromWindow()
{
    // Comes first, so that notifications from the restart below no longer reach a pane that is
    // going away. Pending choices are applied here without a press of "Apply".
    m_observations.clear();
    applyChanges();
}

// Shows the state of the engine and the preferences in all fields and forgets pending choices. The
// arguments tell whether the user chose the driver, in which case its menu stores it.
void WsPreferencesAudio::updateAudioPrefsInterface(bool hasChosenOutput, bool hasChosenInput)
{
    m_applyChanges->setEnabled(false);
    m_outputDrivers->setupDriverMenu(hasChosenOutput);
    m_inputDrivers->setupDriverMenu(hasChosenInput);
    updateBufferSizes();
    m_safetyBuffer->setChecked(settings().boolForKey("AudioSafetyBuffer"));
    m_showsOverload->setChecked(settings().boolForKey("AudioShowOverloadMessage"));
    updateSampleRates();
    // Needs the size that updateBufferSizes() has selected.
    setupLatencyDisplay();
    resetDriverChangeStatus();
}

void WsPreferencesAudio::devicesDidChange()
{
    // Keeps the texts and not the rows, as rows and driver numbers can shift when a device comes
    // or goes.
    std::vector<std::pair<QComboBox*, QString>> choices;
    const auto keep = [&](bool isPending, QComboBox* menu) {
        if (isPending)
            choices.emplace_back(menu, menu->currentText());
    };
    keep(g_pending.outputDriver, m_outputDrivers);
    keep(g_pending.inputDriver, m_inputDrivers);
    keep(g_pending.sampleRate, m_sampleRate);
    keep(g_pending.ioBuffer, m_IOBufferSize);
    const bool hasSafetyBuffer = m_safetyBuffer->isChecked();
    // Clears all flags and disables "Apply", so the choices must be read before it and repeated
    // after it.
    updateAudioPrefsInterface();
    for (const auto& [menu, choice] : choices) {
        const int row = menu->findText(choice);
        // The chosen device, rate or size is no longer offered, so the choice is dropped.
        if (row < 0)
            continue;
        menu->setCurrentIndex(row);
        // Runs the same handler as a pick by the user. It compares with the new state, so a choice
        // that has come true meanwhile is not pending again.
        emit menu->activated(row);
    }
    // click() also emits clicked(), which sets the flag again; setChecked() would only change the
    // box.
    if (m_safetyBuffer->isChecked() != hasSafetyBuffer)
        m_safetyBuffer->click();
}

void WsPreferencesAudio::updateBufferSizes()
{
    const int present = bufferSize();
    // The set sorts and drops duplicates: a present size of 256 adds nothing, while 480 gets a row
    // between 256 and 512.
    std::set<int> sizes(std::begin(bufferSizes), std::end(bufferSizes));
    if (present > 0)
        sizes.insert(present);
    m_IOBufferSize->clear();
    for (const int frames : sizes)
        m_IOBufferSize->addItem(tr("%1 Samples").arg(frames), frames);
    m_IOBufferSize->setCurrentIndex(m_IOBufferSize->findData(present));
}

void WsPreferencesAudio::updateSampleRates()
{
    std::set<int, std::greater<>> rates;
    // A rate of 0 ends the list. The set puts the highest rate first and lists equal ones once.
    for (int index = 0; const int rate = int(PnAudioGetSupportedSampleRate(index)); ++index)
        rates.insert(rate);
    m_sampleRate->clear();
    for (const int rate : rates)
        m_sampleRate->addItem(tr("%1 Hz").arg(rate), rate);
    const int stored = m_sampleRate->findData(settings().intForKey("sampleRate"));
    // If the stored rate is not offered, the engine's present one is selected. If that is missing
    // too, findData() gives -1 and no row is selected.
    m_sampleRate->setCurrentIndex(stored >= 0 ? stored : m_sampleRate->findData(int(PnAudioGetSampleRate())));
}

float WsPreferencesAudio::calcLatencyForRoundtrip(bool isRoundtrip) const
{
    // Takes the size selected in the menu, so the display shows the effect of a choice before it
    // is applied.
    return PnAudioCalcCoreAudioLatency(m_IOBufferSize->currentData().toInt(), isRoundtrip);
}

void WsPreferencesAudio::setupLatencyDisplay()
{
    constexpr double metresInMillisecond = 0.343;  // the distance that sound travels in that time
    // The button starts unchecked, so the roundtrip is shown first and a click switches to the
    // output alone.
    const bool isRoundtrip = !m_latencyDisplay->isChecked();
    const double latency = calcLatencyForRoundtrip(isRoundtrip);
    const auto text = QString::number(latency, 'f', 1);
    m_latencyDisplay->setText(isRoundtrip ? tr("Resulting Roundtrip Latency: %1 ms").arg(text)
                                          : tr("Resulting Output Latency: %1 ms").arg(text));
    // For example, 10 ms give 10 * 0.343 = 3.43 metres.
    m_latencyDisplay->setToolTip(
        tr("This calculated value equals the acoustic latency when standing %1 meters away from your speaker.")
            .arg(latency * metresInMillisecond, 0, 'f', 2));
}

// ---- Choices of the user -------------------------------------------------------------------------------------------

void WsPreferencesAudio::noteChange(bool& flag, bool isPending)
{
    // Going back to the present value clears the flag but leaves "Apply" enabled. With no other
    // flag set, applyChanges() then does nothing.
    flag = isPending;
    if (isPending)
        m_applyChanges->setEnabled(true);
}

void WsPreferencesAudio::driverSelectionChange(AudioDriverPopUp& drivers)
{
    noteChange(drivers.side() == AudioSide::Input ? g_pending.inputDriver : g_pending.outputDriver,
        drivers.differsFromActiveDriver());
}

void WsPreferencesAudio::sampleRateChanged()
{
    // Compares with the rate that the engine runs at, not with the stored one, as the two can
    // differ.
    noteChange(g_pending.sampleRate, m_sampleRate->currentData().toInt() != PnAudioGetSampleRate());
}

void WsPreferencesAudio::ioBufferSizeChanged()
{
    noteChange(g_pending.ioBuffer, m_IOBufferSize->currentData().toInt() != bufferSize());
    setupLatencyDisplay();
}

// ---- Applying the choices ------------------------------------------------------------------------------------------

void WsPreferencesAudio::applyChanges()
{
    // While PnApplicationRewireIsActive() is true, nothing is stored or restarted, and the flags
    // stay set.
    if (driverNeedsUpdate() && !PnApplicationRewireIsActive())
        setUpdatedDriverSettings();
}

void WsPreferencesAudio::setUpdatedDriverSettings()
{
    // A copy, as a notification that is handled during the restart can refill the fields and clear
    // g_pending, while the last line still needs the flags.
    const auto changes = g_pending;
    if (changes.ioBuffer)
        settings().setValue(m_IOBufferSize->currentData().toInt(), "AudioLatency");
    if (changes.safetyBuffer) {
        settings().setValue(int(m_safetyBuffer->isChecked()), "AudioSafetyBuffer");
        WsPreferences::setAudioSafetyBuffer(m_safetyBuffer->isChecked());
    }
    // Like the values above, the rate must be stored before the restart, which reads it from the
    // preferences.
    if (changes.sampleRate)
        settings().setValue(m_sampleRate->currentData().toDouble(), "sampleRate");
    // A side without a change is passed as kPnDriverAsBefore, so a new input does not also select
    // another output.
    startDevicesAgain(changes, changes.inputDriver ? m_inputDrivers->selectedDriver() : kPnDriverAsBefore,
        changes.outputDriver ? m_outputDrivers->selectedDriver() : kPnDriverAsBefore);
    // Passes on which drivers the user chose, so that their names are stored even if they differ
    // from the earlier preference.
    updateAudioPrefsInterface(changes.outputDriver, changes.inputDriver);
}

// ---- Recordings ----------------------------------------------------------------------------------------------------

void WsPreferencesAudio::showRecordingsFolder()
{
    m_recordingsFolder->setText(abbreviatePath(WsPreferences::audioRecordingsFolder(), {}));
}

void WsPreferencesAudio::selectAudioRecordingsFolder()
{
    const auto folder = fileDialogs::startOf(WsPreferences::audioRecordingsFolder());
    QDir().mkpath(folder);  // otherwise the dialog opens in another folder, as before the first recording
    auto* panel = new QFileDialog(window(), tr("Recordings Folder"), folder);
    panel->setFileMode(QFileDialog::Directory);
    panel->setOption(QFileDialog::ShowDirsOnly);
    panel->setLabelText(QFileDialog::Accept, tr("Choose"));
    // The dialog belongs to the window and can outlive the pane. With the pane as context, the
    // connection ends with the pane, and the handler does not run on a deleted object.
    connect(panel, &QFileDialog::fileSelected, this, [this](const QString& path) {
        WsPreferences::setAudioRecordingsFolder(path);
        showRecordingsFolder();
    });
    fileDialogs::open(panel);
}
