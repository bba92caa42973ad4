// A user with a home of his own, on a machine whose folder for all users is empty, and with no settings.
#pragma once

#include <QByteArray>
#include <QDir>
#include <QString>

#include "platform/model/application/UserSettings.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/TemporaryFolder.h"

inline namespace loopbrowser_testing {

class OwnHome {
public:
    OwnHome()
    {
        for (const char* name : {"home", "data", "config", "machine"})
            std::filesystem::create_directories(m_folder.path() / name);
        forgetSettings();
    }
    ~OwnHome() { forgetSettings(); }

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
    static void forgetSettings()
    {
        for (const auto& key : settings().keysWithPrefix({}))
            settings().remove(key);
    }
    QString path(const char* name) const { return QString::fromStdString((m_folder.path() / name).string()); }

    const TemporaryFolder m_folder;
    const EnvironmentVariable m_home {"HOME", m_folder.path() / "home"};
    const EnvironmentVariable m_data {"XDG_DATA_HOME", m_folder.path() / "data"};
    const EnvironmentVariable m_config {"XDG_CONFIG_HOME", m_folder.path() / "config"};
    const EnvironmentVariable m_machine {"XDG_DATA_DIRS", m_folder.path() / "machine"};
};

}  // namespace loopbrowser_testing
