/*
 * Provides the defaults for coders without split coding: external objects, collections and
 * auxiliary data are stored under their key like any other object.
 */
#include "platform/model/Coder.h"

Coder::~Coder() = default;

int Coder::versionForClassName(const QString&)
{
    return 0;
}

void Coder::encodeExternalObjectForKey(const QVariant& object, const QString& key)
{
    encodeObjectForKey(object, key);
}

QVariant Coder::decodeExternalObjectForKey(const QString& key)
{
    return decodeObjectForKey(key);
}

void Coder::encodeExternalCollectionForKey(const QVariant& collection, const QString& key)
{
    encodeObjectForKey(collection, key);
}

QVariant Coder::decodeExternalCollectionForKey(const QString& key)
{
    return decodeObjectForKey(key);
}

void Coder::encodeAuxiliaryDataOfTypeForKey(const QByteArray& data, const QString&, const QString& key)
{
    encodeObjectForKey(QVariant(data), key);
}

QByteArray Coder::decodeAuxiliaryDataForKeyOfType(const QString& key, const QString&)
{
    // The type is ignored, and an absent key gives an empty array.
    return decodeObjectForKey(key).toByteArray();
}
