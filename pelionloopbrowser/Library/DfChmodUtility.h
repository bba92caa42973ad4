// Lets the user write into the folders of loops for all users while loops are added, with the administrator's password
// if need be, and gives the folders their former permissions back in the end. From any thread, one at a time.
//
//     DfChmodUtility rights;
//     if (!rights.createMissingPathsAndEnableFileRights())
//         return refuse();
#pragma once

#include <QMap>
#include <QStringList>
#include <functional>

class DfChmodUtility {
public:
    // How folders are reached that are not the user's. By default pkexec runs the tools, and asks for the password.
    struct System {
        std::function<bool(const QString& path)> isWritable;
        std::function<void(const QStringList& command)> runAsAdministrator;
        static System standard();
    };

    // Of the folders for loops and for their index that all users share.
    explicit DfChmodUtility(const System& system = System::standard());
    DfChmodUtility(const QStringList& managedPaths, const System& system);
    ~DfChmodUtility() { disableFileRights(); }
    DfChmodUtility(const DfChmodUtility&) = delete;
    DfChmodUtility& operator=(const DfChmodUtility&) = delete;

    // False when the user may not do that, or does not want to give the password.
    bool createMissingPathsAndEnableFileRights();
    bool enableFileRights();
    // Does nothing for folders that were not opened.
    void disableFileRights();

private:
    const System m_system;
    const QStringList m_managedPaths;
    QMap<int, QStringList> m_openedPaths;  // by their former permissions
};
