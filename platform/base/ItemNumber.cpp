/*
 * Reads the inode number and creation time of an item; all other constructors lead to the one for
 * a statx result.
 */
#include "platform/base/ItemNumber.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "platform/base/Descriptor.h"
#include "platform/base/FileState.h"

ItemNumber::ItemNumber(const struct statx& item)
    : number(item.stx_ino), created(nanosecondsOf({item.stx_btime.tv_sec, item.stx_btime.tv_nsec}))
{
}

ItemNumber::ItemNumber(const Descriptor& item) : ItemNumber(item.get(), "") {}

ItemNumber::ItemNumber(int folder, const char* name)
{
    struct statx found {};
    // If this fails, both fields stay 0, as for no item.
    if (::statx(folder, name, AT_SYMLINK_NOFOLLOW | AT_EMPTY_PATH, STATX_INO | STATX_BTIME, &found) == 0)
        *this = ItemNumber(found);
}
