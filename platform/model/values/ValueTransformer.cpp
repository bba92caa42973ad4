/*
 * Keeps one table of transformers for the whole process, with a mutex around each access.
 */
#include "platform/model/values/ValueTransformer.h"

#include <QHash>
#include <QMutex>

namespace {

QMutex mutex;
QHash<QString, std::shared_ptr<const ValueTransformer>> transformers;

}  // namespace

void ValueTransformer::setForName(std::shared_ptr<const ValueTransformer> transformer, const QString& name)
{
    const QMutexLocker lock(&mutex);
    // Replaces an earlier transformer of that name; callers that hold the old one keep it alive.
    transformers[name] = std::move(transformer);
}

std::shared_ptr<const ValueTransformer> ValueTransformer::forName(const QString& name)
{
    const QMutexLocker lock(&mutex);
    return transformers.value(name);
}
