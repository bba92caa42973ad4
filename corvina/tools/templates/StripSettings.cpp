/*
 * Saves single channel strips as setting files. Both functions build a temporary concert, take the
 * first strip of a type from its mixer, fill it where needed and write it to disk. The program
 * ends with a message at the first strip that cannot be saved.
 */
#include "corvina/tools/templates/StripSettings.h"

#include <QDir>

#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/tools/templates/TemplateConcert.h"

void writeStripSettings(const QString& folder)
{
    // Each name becomes the file name and, for software instruments, is also the name of the
    // sampler instrument to load.
    constexpr std::pair<WsChannelType, const char*> settings[] {
        {WsChannelType::Audio, "#Default Audio"},
        {WsChannelType::Input, "#Default Input"},
        {WsChannelType::Bus, "#Default Bus"},
        {WsChannelType::Output, "#Default Output"},
        {WsChannelType::Aux, "#Default Aux"},
        {WsChannelType::ExternalInstrument, "#Default External Instrument"},
        {WsChannelType::Instrument, "Electric Piano"},
        {WsChannelType::Instrument, "Finger Bass"},
        {WsChannelType::Instrument, "Warm Pad"},
        {WsChannelType::Instrument, "Organ"},
        {WsChannelType::Instrument, "Drum Kit"},
    };
    TemplateConcert concert;
    for (const auto& [type, name] : settings) {
        // Index 0 is asked for each time, so the five Instrument rows share one strip, and each
        // row replaces the instrument of the one before.
        const auto channel = concert.document.mixerModel()->getChannelWithTypeIndexCreateIfMissing(type, 0, true);
        if (channel->isSoftware())
            concert.putInstrumentInto(*channel, name);
        const QDir typeFolder(folder + '/' + WsPreferences::channelSettingsFolderName(type));
        typeFolder.mkpath(".");
        // The result holds a message only if saving has failed.
        if (const auto problem = channel->saveChannelStripToFile(typeFolder.filePath(QString(name) + ".cst")))
            qFatal("%s: %s", name, qUtf8Printable(*problem));
    }
}

void writePlaybackSetting(const QString& path)
{
    TemplateConcert concert;
    const auto channel =
        concert.document.mixerModel()->getChannelWithTypeIndexCreateIfMissing(WsChannelType::Instrument, 0, true);
    concert.putPlaybackInto(*channel);
    if (const auto problem = channel->saveChannelStripToFile(path))
        qFatal("%s: %s", qUtf8Printable(path), qUtf8Printable(*problem));
}
