// A row that only opens a column of targets, and is not a target itself. Main thread only.
#pragma once

#include "corvina/Source/Patchlist/Browser/WsBrowserItem.h"

class TargetFolder : public WsBrowserItem {
public:
    using WsBrowserItem::WsBrowserItem;

    bool isLeafAtIndex(int /*index*/) override { return false; }
    bool isEqualWithTagAndReferenceAtIndex(int /*tag*/, const QVariant& /*reference*/, int /*index*/) override
    {
        return false;
    }
};
