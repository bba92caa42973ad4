#include "corvina/Source/Controllers/SoundOutputLabel.h"

#include <QToolTip>

#include "corvina/Source/Controllers/Window/SpokenTexts.h"
#include "corvina/Source/Controllers/Window/StageMessage.h"
#include "frameworks/Tessel/theme.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "platform/audio/AudioDevices.h"
#include "platform/audio/NullDevice.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

// Null if there is no device.
std::shared_ptr<AudioDevice> activeDevice()
{
    const auto* devices = AudioDevices::current();
    const int driver = PnAudioGetActiveDriver(AudioSide::Output).driver;
    return devices && driver >= 0 ? devices->find(PnAudioGetDeviceID(driver, AudioSide::Output)) : nullptr;
}

// The dummy device is inaudible, and so is one whose server is gone.
bool isAudible(const std::shared_ptr<AudioDevice>& device)
{
    return device && device->isAlive() && device.get() != &AudioDevices::current()->nullDevice();
}

QString noDevice() { return SoundOutputLabel::tr("No sound: no audio\ndevice is chosen"); }
QString noServer() { return SoundOutputLabel::tr("No sound: no sound\nserver was found"); }
QString noOutput() { return SoundOutputLabel::tr("No sound: no audio\noutput was found"); }
QString notConnected() { return SoundOutputLabel::tr("No sound: the outputs\nare not connected"); }

}  // namespace

SoundOutputLabel::SoundOutputLabel(QWidget* parent) : QLabel(parent)
{
    for (const auto& name : {audioDriverChangeNotification, audioDevicesMovedNotification}) {
        m_driverObservations.push_back(
            NotificationCenter::defaultCenter().addObserver(name, nullptr, [this](const auto&) { updateText(); }));
    }
    setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    setContentsMargins(8, 0, 8, 0);
    setFont(theme::font(12));
    for (const auto& warning : {noDevice(), noServer(), noOutput(), notConnected()}) {
        setText(warning);
        setMinimumWidth(sizeHint().width());
    }
    if (auto* devices = AudioDevices::current()) {
        m_deviceObservation = devices->listen(
            [this](const AudioEvent&) { QMetaObject::invokeMethod(this, [this] { updateText(); }, Qt::QueuedConnection); });
    }
    updateText();
}

// Has room for the warnings from the start, and never gets narrower: the buttons beside it must not move while somebody
// aims at one.
QSize SoundOutputLabel::sizeHint() const { return QLabel::sizeHint().expandedTo(minimumSize()); }

void SoundOutputLabel::updateText()
{
    const auto before = text();
    showOutput();
    if (text() == before)
        return;
    // The tool bar is hidden in full screen, from where an older message may still show.
    if (window()->isFullScreen() || QToolTip::text() == before)
        showBriefly(*window(), text(), std::chrono::seconds(20));
    else
        announce(text());  // screen readers do not read the tool bar by themselves
}

void SoundOutputLabel::showOutput()
{
    setMinimumWidth(sizeHint().width());
    const auto device = activeDevice();
    const bool canBeHeard = isAudible(device);
    setForegroundRole(canBeHeard && !device->isOutputUnconnected() ? QPalette::WindowText : QPalette::BrightText);
    if (!canBeHeard && device && device->isAlive()
        && isAudible(AudioDevices::current()->defaultDevice(AudioSide::Output))) {
        setText(noDevice());
        setToolTip(tr("Choose an output in Corvina's preferences, under Audio."));
        return;
    }
    if (!canBeHeard && AudioDevices::current() && AudioDevices::current()->isServerThere()) {
        setText(noOutput());
        setToolTip(tr("Connect an audio interface, or switch on an output in the system's sound settings."));
        return;
    }
    if (!canBeHeard) {
        setText(noServer());
        setToolTip(tr("Start JACK or PipeWire. Corvina finds it by itself; PipeWire needs its JACK library."));
        return;
    }
    if (device->isOutputUnconnected()) {
        setText(notConnected());
        setToolTip(tr("Connect Corvina's outputs in the sound server's patch bay."));
        return;
    }
    const double rate = device->rate().value_or(PnAudioGetSampleRate());  // a server can come back with another one
    setText(tr("Sound goes to\n%1, %2 kHz").arg(QString::fromStdString(device->name())).arg(rate / 1000));
    setToolTip({});
}
