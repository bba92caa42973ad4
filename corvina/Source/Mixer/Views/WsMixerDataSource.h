// What the mixer's view asks of its controller: the strips to show, and what may be done with them. Main thread only.
#pragma once

#include <QStringList>
#include <memory>

class WsChannelStripDataSource;

class WsMixerDataSource {
public:
    virtual ~WsMixerDataSource() = default;

    virtual int numberOfChannelStrips() const = 0;
    // Never null.
    virtual std::shared_ptr<WsChannelStripDataSource> channelStripDataSourceAtIndex(int index) const = 0;

    // The user drags a strip to another place.
    virtual bool canReorderStripAtIndex(int index) const = 0;
    virtual bool canMoveStripToIndex(const WsChannelStripDataSource& strip, int index) const = 0;
    virtual void didMoveStripFromIndexToIndex(int from, int to) = 0;

    // The user drops files between two strips, which become strips of their own. False when they do not.
    virtual bool canDropCSTsWithPathsAtIndex(const QStringList& paths, int index) const = 0;
    virtual bool canDropAudioFilesWithPathsAtIndex(const QStringList& paths, int index) const = 0;
    virtual bool acceptDropOfCSTsWithPathsAtIndex(const QStringList& paths, int index) = 0;
    virtual bool acceptDropOfAudioFilesWithPathsAtIndex(const QStringList& paths, int index) = 0;
};
