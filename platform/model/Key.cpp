/*
 * Makes a key from the object in a variant, or else from its text.
 */
#include "platform/model/Key.h"

Key Key::fromVariant(const QVariant& value)
{
    if (const auto object = objectIn(value))
        return Key(object);
    return Key(value.toString());
}
