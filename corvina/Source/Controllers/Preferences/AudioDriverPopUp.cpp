/*
 * Fills a combo box with the engine's drivers. A row holds the driver's number as its data and,
 * under a second role, the untranslated name that goes into the preferences. setupDriverMenu()
 * builds the rows anew, and selectActiveDriver() then selects what the engine uses and may store
 * its name.
 */
#include "corvina/Source/Controllers/Preferences/AudioDriverPopUp.h"

#include "pelionpro/core/Engine/PnAudio.h"
#include "platform/model/application/UserSettings.h"

namespace {

// Qt::UserRole already holds the number that addItem() gets, so the name needs a role of its own.
constexpr int nameRole = Qt::UserRole + 1;
const QString systemDefault = "System Default";
const QString none = "None";

QString preferenceOf(AudioSide side)
{
    return side == AudioSide::Input ? "InputAudioDriverName" : "OutputAudioDriverName";
}

}  // namespace

AudioDriverPopUp::AudioDriverPopUp(AudioSide side, QWidget* parent) : QComboBox(parent), m_side(side)
{
    setPlaceholderText(tr("No audio device selected"));
}

void AudioDriverPopUp::add(const QString& title, int driver, const QString& name)
{
    addItem(title, driver);
    setItemData(count() - 1, name, nameRole);
}

QString AudioDriverPopUp::selectedName() const { return currentData(nameRole).toString(); }

QString AudioDriverPopUp::storedName() const
{
    const auto name = UserSettings::standard().stringForKey(preferenceOf(m_side));
    return name.isEmpty() ? systemDefault : name;
}

int AudioDriverPopUp::selectedDriver() const
{
    // Without a selection, toInt() would give 0, which is the number of the first driver.
    return currentIndex() < 0 ? kPnDriverAsBefore : currentData().toInt();
}

void AudioDriverPopUp::setupDriverMenu(bool isChosenByUser)
{
    clear();
    const int driverCount = PnAudioGetNumDrivers(m_side);
    setEnabled(driverCount > 0);
    // Returns before selectActiveDriver(), so the stored name survives while no device is there.
    if (driverCount == 0) {
        addItem(tr("No audio device found"));
        return;
    }
    if (m_side == AudioSide::Input) {
        add(tr("None"), kPnDriverNone, none);
        insertSeparator(count());
    }
    add(tr("System Setting"), kPnDriverOfSystem, systemDefault);
    // A device with several drivers is listed once, with its first driver.
    AudioDeviceId lastDevice = 0;
    for (int driver = 0; driver < driverCount; ++driver) {
        const auto device = PnAudioGetDeviceID(driver, m_side);
        const auto name = PnAudioGetDriverName(driver, m_side);
        // Only the device listed last is compared, so drivers of one device must follow each
        // other: devices 5, 5, 7 give two rows, but 5, 7, 5 would give three.
        if (PnAudioIsReflectorDriver(driver, m_side) || !name || device == lastDevice)
            continue;
        lastDevice = device;
        const auto title = PnAudioGetDriverNameCF(driver, m_side);
        add(QString::fromStdString(title.value_or(*name)), driver, QString::fromStdString(*name));
    }
    selectActiveDriver(isChosenByUser);
}

void AudioDriverPopUp::selectActiveDriver(bool isChosenByUser)
{
    const auto active = PnAudioGetActiveDriver(m_side);
    const bool isOff = active.next < 0 && !active.followsSystem;
    // Following the system comes first, whatever `next` is. Otherwise a `next` of -1 shows "None",
    // and 3 shows driver 3.
    const int shown = active.followsSystem ? kPnDriverOfSystem : isOff ? kPnDriverNone : active.next;
    setCurrentIndex(findData(shown));  // selects nothing for an output without a driver, or if the driver is not listed
    const bool isWantedOneHere = findData(storedName(), nameRole) >= 0;
    if (currentIndex() < 0 || (!isWantedOneHere && !isChosenByUser))
        return;
    // Its name may only stand in for an equal device that is away.
    if (isChosenByUser || selectedName() != storedName())
        PnAudioRememberDriver(selectedDriver(), m_side);
    UserSettings::standard().setValue(selectedName(), preferenceOf(m_side));
}

bool AudioDriverPopUp::differsFromActiveDriver() const
{
    const int selected = selectedDriver();
    // Numbers are compared only from 0 upwards; for other rows the name alone decides.
    return storedName() != selectedName() || (selected >= 0 && PnAudioGetActiveDriver(m_side).next != selected);
}
