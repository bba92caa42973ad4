// The settings in the Ensemble's setup panel, and complete setups that are saved in files or with a concert. Main
// thread only.
#pragma once

#include <QFileInfo>

#include "kxapogeesupport/ui/ApogeeUnits.h"

class EnsembleSettings : public ApogeeUnits {
public:
    EnsembleSettings();

    bool setValueForKey(const QVariant& value, const QString& key) override;
    void clearOverloads();

    // Applies the settings of all units and sends them. Missing and invalid values are left unchanged. Reads the units
    // one second later, as they may have rejected some values.
    void load(const QVariantMap& settings);

    // Loads a file. Returns false, and changes nothing, if it contains no settings.
    bool loadFile(const QString& path);
    // Returns an empty text, or the reason for the failure.
    QString saveFile(const QString& path) const;
    // Saves the current settings to a file for support staff, unless it already contains them.
    void writeLastSetting();

protected:
    QStringList derivedKeys() const override;
    QVariant derivedValue(const QString& key) const override;
    int accepted(const Setting& setting, int value) const override;

private:
    void setHardwareStates(int unit, const QVariantMap& settings);
    void setInputToMicLineLevel(int channel, int isMicrophone);
    void selectClock(int index);
    QStringList unitNames() const;
    QStringList clockSources() const;
    bool isSynchronised() const;
    bool followsAnother() const;

    std::optional<QVariantMap> m_lastWritten;
};
