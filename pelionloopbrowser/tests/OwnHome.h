// A user with a home of his own, on a machine whose folder for all users is empty, and with no settings.
#pragma once

#include <QByteArray>
#include <QDir>
#include <QString>

#include "platform/model/application/UserSettings.h"
#include "platform/testing/TemporaryFolder.h"

inline namespace loopbrowser_testing {

class OwnHome {
public:
    OwnHome()
    {
        for (const auto& [variable, name] : places) {
            std::filesystem::create_directories(m_folder.path() / name);
            qputenv(variable, (m_folder.path() / name).c_str());
        }
        forgetSettings();
    }
    ~OwnHome()
    {
        for (const auto& [variable, name] : places)
            qunsetenv(variable);
        forgetSettings();
    }

    QString user() const { return path("data"); }        // what the programs of this user share
    QString machine() const { return path("machine"); }  // and those of all users
    QString preferences() const { return path("config"); }
    static UserSettings& settings() { return UserSettings::standard(); }

    // Makes a file with the folders above it, and returns its path.
    static QString write(const QString& path, const QByteArray& contents = {})
    {
        std::filesystem::create_directories(std::filesystem::path(path.toStdString()).parent_path());
        std::ofstream(path.toStdString(), std::ios::binary) << contents.toStdString();
        return path;
    }

private:
    static constexpr std::pair<const char*, const char*> places[] {
        {"HOME", "home"}, {"XDG_DATA_HOME", "data"}, {"XDG_CONFIG_HOME", "config"}, {"XDG_DATA_DIRS", "machine"}};

    static void forgetSettings()
    {
        for (const auto& key : settings().keysWithPrefix({}))
            settings().remove(key);
    }
    QString path(const char* name) const { return QString::fromStdString((m_folder.path() / name).string()); }

    const TemporaryFolder m_folder;
};

}  // namespace loopbrowser_testing
