// A name in a patch selector, with what draws it. On the calculate thread.
#pragma once

#include "corvina/Source/Mappings/Lists/WsListMapping.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsPSNameItem.h"
#include "corvina/Source/Workspace/Standard/Render/Text/TextLine.h"

class WsPSSPlugin;

class WsPSNameDisp {
public:
    struct Entry {
        WsListValue nodeValue;  // empty for a placeholder or an empty row
        QString name;           // null in an empty row
        TextAlignment alignment = TextAlignment::Left;
        bool isIndented = false;
        bool isDimmed = false;
        int distinctLetters = 0;  // how many of its first letters tell the name from all others in the column

        bool operator==(const Entry&) const = default;
    };

    WsPSNameDisp(WsPSSPlugin& selector, Entry entry);
    ~WsPSNameDisp();
    WsPSNameDisp(const WsPSNameDisp&) = delete;

    const Entry& entry() const { return m_entry; }

    // Shows it in a row around the origin of `matrix`.
    void place(const WsMatrix& matrix, const QSizeF& rowSize, float indent);
    void removeIfNeeded();

private:
    WsPSSPlugin& m_selector;
    const Entry m_entry;
    WsPSNameItem m_nameItem;
    bool m_hasBeenAdded = false;
};
