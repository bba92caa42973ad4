/*
 * Keeps the user's values in memory and saves them to a property list later, away from the thread
 * that changes them. setValue() changes the map, remembers the key and, for the first change since
 * the last save, queues a call on the main thread that hands synchronize() to the thread pool.
 * synchronize() merges the remembered keys into what the file holds by then and replaces the file.
 * One mutex guards the values and the other the file; where both are needed, the file's is locked
 * first, as the opposite order could deadlock.
 */
#include "platform/model/application/UserSettings.h"

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QThreadPool>
#include <optional>
#include <utility>

#include "platform/base/Log.h"
#include "platform/base/ReplaceFile.h"
#include "platform/model/application/SettingVariant.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/model/observing/NotificationCenter.h"

UserSettings& UserSettings::standard()
{
    // Never destroyed: threads that are still running at exit read it.
    static const auto& settings = *new std::shared_ptr(std::make_shared<UserSettings>());
    return *settings;
}

namespace {

// Nullopt if there is no file, or if it is damaged; then `error` has the reason.
std::optional<QVariantMap> valuesIn(const QString& path, QString* error = nullptr)
{
    QFile file(path);
    const auto content = file.open(QFile::ReadOnly) ? readPropertyList(file.readAll(), error) : QVariant();
    return content.typeId() == QMetaType::QVariantMap ? std::optional(content.toMap()) : std::nullopt;
}

}  // namespace

void UserSettings::open(const QString& path)
{
    QString damage;
    const auto values = valuesIn(path, &damage);
    // A missing file also gives no values, but only one that exists and can be read is treated as
    // damaged.
    if (!values && QFileInfo(path).isReadable()) {
        logMessage("The settings in %s are damaged: %s", qUtf8Printable(path), qUtf8Printable(damage));
        // QFile::rename() does not overwrite, so an earlier damaged copy has to go first.
        QFile::remove(path + ".damaged");
        QFile::rename(path, path + ".damaged");
    }
    const QMutexLocker fileLock(&m_fileMutex);
    const QMutexLocker valuesLock(&m_valuesMutex);
    m_path = path;
    m_values = values.value_or(QVariantMap());
    m_changedKeys.clear();
    m_isSaved = true;
}

void UserSettings::registerDefaults(const QVariantMap& defaults)
{
    const QMutexLocker lock(&m_valuesMutex);
    m_defaults.insert(defaults);
}

QVariant UserSettings::value(const QString& key) const
{
    const QMutexLocker lock(&m_valuesMutex);
    const auto found = m_values.find(key);
    return found != m_values.end() ? *found : m_defaults.value(key);
}

Setting UserSettings::setting(const QString& key) const
{
    return settingFrom(value(key));
}

void UserSettings::setValue(const QVariant& value, const QString& key)
{
    // One value that the file cannot hold would keep all others from being saved.
    const bool canBeStored = !value.isValid() || !writePropertyList(value, PropertyListFormat::Binary).isEmpty();
    if (!satisfied(canBeStored, "canBeStored"))
        return;
    // willChange() and didChange() run without the mutex, which is not recursive: an observer that
    // calls value() would otherwise deadlock.
    willChange(key);
    bool wasSaved = false;
    {
        const QMutexLocker lock(&m_valuesMutex);
        if (value.isValid())
            m_values.insert(key, value);
        else
            m_values.remove(key);
        // Removed keys are remembered too, so that synchronize() also deletes them from the file.
        m_changedKeys.insert(key);
        // Of three changes in a row, the first gets true and queues the save; the other two get
        // false and are written along with it.
        wasSaved = std::exchange(m_isSaved, false);
    }
    // All changes of one event are written together.
    if (wasSaved)
        QMetaObject::invokeMethod(
            QCoreApplication::instance(),
            [this, keep = shared_from_this()] {
                QThreadPool::globalInstance()->start([this, keep] { synchronize(); });
            },
            Qt::QueuedConnection);
    didChange(key);
}

bool UserSettings::setValueForKey(const QVariant& value, const QString& key)
{
    setValue(value, key);
    return true;
}

void UserSettings::synchronize()
{
    const QMutexLocker fileLock(&m_fileMutex);
    QVariantMap values;
    QSet<QString> changedKeys;
    {
        const QMutexLocker lock(&m_valuesMutex);
        const bool hasFailed = !m_problem.isEmpty();
        if ((std::exchange(m_isSaved, true) && !hasFailed) || m_path.isEmpty())
            return;
        // Work on copies from here, so that value() and setValue() need not wait for the disk.
        values = m_values;
        changedKeys = std::exchange(m_changedKeys, {});
    }
    // With one home folder on several computers, other programs change other values there.
    if (auto present = valuesIn(m_path)) {
        // If the file held A=1 and B=2, this program set A=5 and another wrote B=3, the result is
        // A=5 and B=3. The merged map goes only to the file, not into m_values.
        for (const auto& key : std::as_const(changedKeys)) {
            if (values.contains(key))
                present->insert(key, values[key]);
            else
                present->remove(key);
        }
        values = *std::move(present);
    }
    QString error;
    const auto data = writePropertyList(values, PropertyListFormat::Xml, &error);
    if (!data.isEmpty()) {
        QDir().mkpath(QFileInfo(m_path).path());
        const std::string_view text(data.data(), size_t(data.size()));
        if (const auto failure = replaceFile(m_path.toStdString(), text, NewFile::OnlyForThisUser))
            error = QString::fromStdString(failure.message());
    }
    if (!error.isEmpty()) {
        error = m_path + ": " + error;
        logMessage("The settings could not be saved in %s", qUtf8Printable(error));
    }
    const QMutexLocker lock(&m_valuesMutex);
    // The next attempt must merge these keys again. Keys that were changed during the write are
    // already in the set and stay there.
    if (!error.isEmpty())
        m_changedKeys.unite(changedKeys);
    // The exchange comes first because it has to run on success too, where it clears the problem.
    // Only a step from no problem to a problem posts the notification.
    if (std::exchange(m_problem, error).isEmpty() && !error.isEmpty() && QCoreApplication::instance())
        QMetaObject::invokeMethod(
            QCoreApplication::instance(),
            [this, keep = shared_from_this()] { NotificationCenter::defaultCenter().post(notSavedNotification, this); },
            Qt::QueuedConnection);
}

QString UserSettings::problem() const
{
    const QMutexLocker lock(&m_valuesMutex);
    return m_problem;
}

QStringList UserSettings::keysWithPrefix(const QString& prefix) const
{
    const QMutexLocker lock(&m_valuesMutex);
    QStringList keys;
    // The map is sorted, so keys with the same prefix lie next to each other and the loop can stop
    // at the first other key.
    for (auto found = m_values.lowerBound(prefix); found != m_values.end() && found.key().startsWith(prefix); ++found)
        keys.append(found.key());
    return keys;
}
