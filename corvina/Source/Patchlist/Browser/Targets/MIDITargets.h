// MIDI messages that a screen control can send: to a channel, or to the instruments that a keyboard plays. Main thread
// only.
#pragma once

#include <QCoreApplication>

#include "corvina/Source/Patchlist/Browser/Targets/TargetFolder.h"
#include "corvina/Source/Patchlist/Browser/Targets/TargetRows.h"
#include "platform/midi/WsMIDIPortReference.h"

// Where the messages go, which decides their names, and what sends them.
struct MIDITargetPlace {
    WsMIDIPortReference port = WsMIDIPortReference::all();
    int channel = 0;
    TargetUser user = TargetUser::Value;
};

class WsMIDIBrowserItem : public TargetFolder {
    Q_DECLARE_TR_FUNCTIONS(WsMIDIBrowserItem)

public:
    WsMIDIBrowserItem(WsBrowserMainController* parent, const QString& title, int tag, const Picture& image,
        const MIDITargetPlace& place)
        : TargetFolder(parent, title, tag, image), m_place(place)
    {
    }

protected:
    const MIDITargetPlace& place() const { return m_place; }
    // Creates the row of a message by its name. A name that begins with "-" cannot be chosen.
    std::shared_ptr<WsBrowserItem> itemForMessage(const QString& name, int tag) const;

private:
    const MIDITargetPlace m_place;
};

// Controllers, and the other messages of a channel.
class WsBrowserMIDIParentItem : public WsMIDIBrowserItem {
public:
    using WsMIDIBrowserItem::WsMIDIBrowserItem;
    WsBrowserItems childrenAtIndex(int index) override;
};

// The notes, from the highest down.
class WsBrowserMIDINotesParentItem : public WsMIDIBrowserItem {
public:
    using WsMIDIBrowserItem::WsMIDIBrowserItem;
    WsBrowserItems childrenAtIndex(int index) override;
};

// ---- Keyboards -----------------------------------------------------------------------------------------------------

// All keyboards of the layout.
class WsBrowserKeyboardParentItem : public WsMIDIBrowserItem {
public:
    using WsMIDIBrowserItem::WsMIDIBrowserItem;
    WsBrowserItems childrenAtIndex(int index) override;

protected:
    bool mayHoldTagAtIndex(int tag, int index) override;
};

// What can be sent to one keyboard.
class WsBrowserKeyboardItem : public WsBrowserMIDIParentItem {
public:
    using WsBrowserMIDIParentItem::WsBrowserMIDIParentItem;
    WsBrowserItems childrenAtIndex(int index) override;

protected:
    bool mayHoldTagAtIndex(int tag, int index) override;
};

class WsBrowserKeyboardActionsParentItem : public TargetFolder {
    Q_DECLARE_TR_FUNCTIONS(WsBrowserKeyboardActionsParentItem)

public:
    using TargetFolder::TargetFolder;
    WsBrowserItems childrenAtIndex(int index) override;
};

class WsBrowserKeyboardBaseplateItem : public WsMIDIBrowserItem {
public:
    using WsMIDIBrowserItem::WsMIDIBrowserItem;
    WsBrowserItems childrenAtIndex(int index) override;
};
