/*
 * Passes an error's two texts to a critical alert and runs it above the window.
 */
#include "corvina/Source/Controllers/Document/presentError.h"

#include "corvina/Source/Models/DocumentError.h"
#include "platform/ui/Alert.h"

void presentError(const DocumentError& error, QWidget* window)
{
    if (error)
        Alert(Alert::Critical, error.message, error.suggestion).runModalAbove(window);
}
