// A row that opens the folders of scripts. Main thread only.
#pragma once

#include "corvina/Source/Controllers/Scripts/KorvanScript.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserFileSystemItem.h"

// Always has a next column, in which one file item lists the script files of all the folders
// together.
class WsBrowserKorvanScriptItem : public WsBrowserItem {
public:
    using WsBrowserItem::WsBrowserItem;

    bool isLeafAtIndex(int /*index*/) override { return false; }
    WsBrowserItems childrenAtIndex(int /*index*/) override
    {
        const auto folders =
            WsPreferences::buildSupportFolderListWithDocumentCreateUserFolder(korvanScript::actionFolder, true, true);
        // Passing on this item's tag lets the rows below be found by it; mayHoldTagAtIndex()
        // relies on that.
        return {std::make_shared<WsBrowserFileSystemItem>(parent(),
            WsBrowserFileSystemItem::Configuration {
                .title = "KorvanScript", .tag = tag(), .basePaths = folders, .extensions = {"scpt"}})};
    }

protected:
    // A search for another tag thus skips the folders without listing them.
    bool mayHoldTagAtIndex(int tag, int /*index*/) override { return tag == this->tag(); }
};
