// Temporarily gives the shared loop folders to the user while loops are being added (asking for the administrator's
// password if necessary), and gives them back afterwards. Nobody else may write there meanwhile: who can put a link into
// them would choose what the administrator changes next. Can be used on any thread, but one at a time.
//
//     DfChmodUtility rights;
//     if (!rights.createMissingPathsAndEnableFileRights())
//         return refuse();
#pragma once

#include <sys/types.h>

#include <QMap>
#include <QStringList>
#include <functional>

class DfChmodUtility {
public:
    // How to change folders that the user does not own. By default pkexec runs the tools and asks for the password.
    struct System {
        std::function<bool(const QString& path)> isWritable;
        std::function<void(const QStringList& command)> runAsAdministrator;
        uid_t user;
        static System standard();
    };

    // For the folders that all users share: those of the loops and of their index.
    explicit DfChmodUtility(const System& system = System::standard());
    DfChmodUtility(const QStringList& managedPaths, const System& system);
    ~DfChmodUtility() { disableFileRights(); }
    DfChmodUtility(const DfChmodUtility&) = delete;
    DfChmodUtility& operator=(const DfChmodUtility&) = delete;

    // Returns false if the user has no permission or cancels the password dialog.
    bool createMissingPathsAndEnableFileRights();
    bool enableFileRights();
    // Does nothing for folders that were not opened.
    void disableFileRights();

private:
    const System m_system;
    const QStringList m_managedPaths;
    QMap<uid_t, QStringList> m_openedPaths;  // by their former owners
};
