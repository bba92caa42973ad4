// The interface between the mixer's view and its controller: which strips to show, and what can be done with them. Main
// thread only.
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

    // For dragging a strip to another position.
    virtual bool canReorderStripAtIndex(int index) const = 0;
    virtual bool canMoveStripToIndex(const WsChannelStripDataSource& strip, int index) const = 0;
    virtual void didMoveStripFromIndexToIndex(int from, int to) = 0;

    // For dropping files between two strips, which creates new strips. False if that is not possible.
    virtual bool canDropCSTsWithPathsAtIndex(const QStringList& paths, int index) const = 0;
    virtual bool canDropAudioFilesWithPathsAtIndex(const QStringList& paths, int index) const = 0;
    virtual bool acceptDropOfCSTsWithPathsAtIndex(const QStringList& paths, int index) = 0;
    virtual bool acceptDropOfAudioFilesWithPathsAtIndex(const QStringList& paths, int index) = 0;
};
