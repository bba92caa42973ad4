#include "corvina/Source/Controllers/SoundOutputLabel.h"

#include "frameworks/Tessel/theme.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "platform/audio/AudioDevices.h"
#include "platform/audio/NullDevice.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

// Null if there is no device, if its server is gone, and for the dummy device, which is inaudible.
std::shared_ptr<AudioDevice> audibleDevice()
{
    const auto* devices = AudioDevices::current();
    const int driver = PnAudioGetActiveDriver(AudioSide::Output).driver;
    const auto id = driver < 0 ? 0 : PnAudioGetDeviceID(driver, AudioSide::Output);
    const auto device = devices && id != devices->nullDevice().id() ? devices->find(id) : nullptr;
    return device && device->isAlive() ? device : nullptr;
}

QString noServer() { return SoundOutputLabel::tr("No sound: no sound\nserver was found"); }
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
    for (const auto& warning : {noServer(), notConnected()}) {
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
    setMinimumWidth(sizeHint().width());
    const auto device = audibleDevice();
    setForegroundRole(device && !device->isOutputUnconnected() ? QPalette::WindowText : QPalette::BrightText);
    if (!device) {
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
