// What an Ensemble's panel shows and changes, and whole setups: those that the user keeps in files, and the one that a
// concert brings along. Main thread.
#pragma once

#include <QFileInfo>

#include "kxapogeesupport/ui/ApogeeUnits.h"

class EnsembleSettings : public ApogeeUnits {
public:
    EnsembleSettings();

    bool setValueForKey(const QVariant& value, const QString& key) override;
    void clearOverloads();

    // Takes over the settings of all units, and sends them. What they lack or what no unit can have is left as it is.
    // One second later the units are read, as they may have refused something.
    void load(const QVariantMap& settings);

    // The same with a file. False when it holds no settings; then nothing has changed.
    bool loadFile(const QString& path);
    // An empty text, or the reason why nothing was written.
    QString saveFile(const QString& path) const;
    // Keeps the present settings where support staff find them, unless they are there already.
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
