/*
 * Runs a critical alert for this error, unless it is empty.
 */
#include "corvina/Source/Controllers/DocumentError.h"

#include "platform/ui/Alert.h"

void DocumentError::present() const
{
    if (*this)
        Alert(Alert::Critical, message, suggestion).runModal();
}
