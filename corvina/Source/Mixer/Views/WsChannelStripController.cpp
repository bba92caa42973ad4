/*
 * Works out the two texts by which a strip names its channel: its instrument's setting, and a
 * number or label.
 */
#include "corvina/Source/Mixer/Views/WsChannelStripController.h"

#include <QFileInfo>

#include "corvina/Source/Mixer/Models/DfPlugIn.h"

QString WsChannelStripController::channelStripTitle() const
{
    const auto instrument = m_channel->isSoftware() ? m_channel->currentPlugInForSlot(0) : nullptr;
    return instrument ? QFileInfo(instrument->settingName()).completeBaseName() : QString();
}

QString WsChannelStripController::numberString() const
{
    // Channels with sends, auxes excepted, are counted from one: index 0 gives “1”.
    if (hasSends(m_channel->type()) && !m_channel->isAux())
        return QString::number(m_channel->indexInParent() + 1);
    return m_channel->labelAbbreviated(false) == m_channel->name() ? QString() : m_channel->labelAbbreviated(true);
}
