// A played concert with Gainers, and a folder of the user's settings that is empty at first.
#pragma once

#include <QDir>

#include "corvina/tests/Mixer/PlayedConcert.h"
#include "platform/testing/EnvironmentVariable.h"

inline namespace corvina_tests {

class ConcertWithEffects : public PlayedConcert {
protected:
    static constexpr int gain = 1;  // the Gainer's parameter

    std::shared_ptr<DfPlugIn> addGainer(const std::shared_ptr<WsAbstractChannel>& channel, int slot)
    {
        EXPECT_TRUE(channel->setCurrentPlugInIndexForSlot(plugIn("GAIN"), slot));
        return channel->currentPlugInForSlot(slot);
    }
    void setGain(const DfPlugIn& gainer, int dB)
    {
        const auto value = 96 + dB;
        PnStripSetParam(document.pelionDocument(), gainer.channel()->instID(), gainer.slot(), gain, value);
    }

    QString settingsFolder() const { return QString::fromStdString(folder.path()) + "/Pelion/Plug-In Settings/Gainer"; }
    // Returns the path of the file.
    QString writeSetting(const QString& name, int dB)
    {
        const auto spare = add(WsChannelType::Audio, addPatch("Spare"));
        setGain(*addGainer(spare, 0), dB);
        const auto path = settingsFolder() + "/" + name + ".pst";
        QDir().mkpath(settingsFolder());
        EXPECT_EQ(PnPlugInSaveFile(document.pelionDocument(), spare->instID(), 0, path.toStdString()), 0);
        return path;
    }

private:
    const EnvironmentVariable m_dataHome {"XDG_DATA_HOME", folder.path()};
};

}  // namespace corvina_tests
