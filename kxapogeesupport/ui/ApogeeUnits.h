// The settings of the connected interfaces of one model, for a setup panel. Keys are the names in ApogeeProperties.h,
// and refer to the displayed unit. Setting a value also sends it to the unit. When a value changes on a unit itself,
// observers are notified, and the panel switches to that unit.
//
// The settings of all units are stored in one dictionary, with keys such as "Apogee1_GeneralCDMode". Settings that a
// unit does not report have no entry. Main thread only.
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

    // Reads all settings from the unit.
    void readHardwareStates(int unit);

protected:
    // A setting, with the channel if it has several.
    struct Setting {
        const apogee::Property* property = nullptr;
        int channel = 0;
        explicit operator bool() const { return property != nullptr; }
    };
    Setting settingOf(const QString& key) const;
    std::vector<Setting> settings() const;
    static QString keyOf(const Setting& setting);
    QString storedKey(const QString& key, int unit) const;

    // Keys whose values are derived from the settings, in the order in which changes are announced.
    virtual QStringList derivedKeys() const { return {"hasUnits"}; }
    virtual QVariant derivedValue(const QString& key) const;
    // Returns the value to use when the user has requested `value`.
    virtual int accepted(const Setting& setting, int value) const { return setting.property->clamp(value); }

    int stored(const QString& key) const { return stored(key, m_activeUnit).toInt(); }
    QVariant stored(const QString& key, int unit) const { return m_prefs.value(storedKey(key, unit)); }
    void store(const QString& key, int value, int unit);
    void send(const QString& key, int value, int unit);
    void change(const QString& key, int value);  // for the displayed unit: stores the value and sends it
    void showUnit(int unit);
    // Makes all controls update their display.
    void announceAll();

    ApogeeSetup m_model;
    QVariantMap m_prefs;
    DelayedCalls m_delayed;
    bool m_isLoading = false;  // true while the units apply loaded settings; they are read afterwards

private:
    void hear(const AudioEvent& event);
    void hardwareChangedCallback();
    void announceDerived();

    const QString m_prefix;
    int m_activeUnit = 0;
};
