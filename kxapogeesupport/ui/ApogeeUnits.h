// The settings of the connected interfaces of one model, as a panel shows them: the keys are the settings of the unit
// that is shown, by the names of ApogeeProperties.h. Changing one sends it; what changes on a unit itself is announced,
// and brings that unit to the front.
//
// The stored settings of all units stand in one dictionary, under such keys as "Apogee1_GeneralCDMode". One that a unit
// does not tell has no entry. Main thread.
#pragma once

#include <QVariantMap>

#include "kxapogeesupport/core/ApogeeSetup.h"
#include "platform/model/application/DelayedCalls.h"
#include "platform/model/observing/Observable.h"

class ApogeeUnits : public Observable {
public:
    ApogeeUnits(apogee::Model model, const QString& prefix);

    int numberOfConnectedUnits() const { return m_model.numberOfApogees(); }
    int actUnitID() const { return m_activeUnit; }
    const QVariantMap& prefs() const { return m_prefs; }

    bool hasKey(const QString& key) const override;
    QVariant valueForKey(const QString& key) const override;
    bool setValueForKey(const QVariant& value, const QString& key) override;

    // Reads all that the unit tells.
    void readHardwareStates(int unit);

protected:
    // One of the settings, for a channel if it has several.
    struct Setting {
        const apogee::Property* property = nullptr;
        int channel = 0;
        explicit operator bool() const { return property != nullptr; }
    };
    Setting settingOf(const QString& key) const;
    std::vector<Setting> settings() const;
    static QString keyOf(const Setting& setting);
    QString storedKey(const QString& key, int unit) const;

    // Keys that follow from the settings, in their order, and their values.
    virtual QStringList derivedKeys() const { return {"hasUnits"}; }
    virtual QVariant derivedValue(const QString& key) const;
    // What becomes of a number that the user asks for.
    virtual int accepted(const Setting& setting, int value) const { return setting.property->clamp(value); }

    int stored(const QString& key) const { return stored(key, m_activeUnit).toInt(); }
    QVariant stored(const QString& key, int unit) const { return m_prefs.value(storedKey(key, unit)); }
    void store(const QString& key, int value, int unit);
    void send(const QString& key, int value, int unit);
    void change(const QString& key, int value);  // of the unit shown: sends and stores it
    void showUnit(int unit);
    // All controls have to look again.
    void announceAll();

    ApogeeSetup m_model;
    QVariantMap m_prefs;
    DelayedCalls m_delayed;
    bool m_isLoading = false;  // the units are settling; they are read when they have

private:
    void hear(const AudioEvent& event);
    void hardwareChangedCallback();
    void announceDerived();

    const QString m_prefix;
    int m_activeUnit = 0;
};
