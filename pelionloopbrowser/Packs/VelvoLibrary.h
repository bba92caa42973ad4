// A library of sounds: a content pack, a folder of loops, or the user's own settings. It can contain settings (for
// channel strips and plug-ins) and loops, which are enabled separately.
#pragma once

#include <QList>
#include <QMap>
#include <QString>
#include <QStringList>
#include <QVariantMap>

enum class VelvoSide { Instruments, Loops };

struct VelvoLibrary {
    QString key;  // one of velvoKey, or the name under which the pack was installed
    QString displayName;
    QString manufacturer;
    bool hasInstrumentsEnabled = false;
    bool hasLoopsEnabled = false;

    // Settings are either in the library's own folder, in "Track Settings" and "Plug-In Settings", or were installed
    // into the factory instrument library and are listed individually.
    QString instrumentLibrary;
    QStringList listedChannelStrips;
    QStringList listedPlugInSettings;

    QString loopsLibrary;     // the folder that is indexed
    QStringList loopFolders;  // possible locations of loopsLibrary

    QString receipt;        // folder with the installer's receipt
    QString templates;      // a folder
    bool isKept = false;    // keep it even if none of its files are found
    bool isHidden = false;  // because another library contains its files
    QVariantMap others;     // other entries of the property list

    bool isInstrumentLibrary() const;
    bool isLoopLibrary() const { return !isHidden && !loopsLibrary.isEmpty(); }
    bool isEnabled(VelvoSide side) const
    {
        return side == VelvoSide::Instruments ? hasInstrumentsEnabled : hasLoopsEnabled;
    }
    bool isByKorvan() const { return manufacturer.startsWith("Korvan"); }

    // Conversion from and to the property lists that are stored, and that installers write.
    static VelvoLibrary fromPropertyList(const QString& key, const QVariantMap& entry);
    QVariantMap toPropertyList() const;
};

using VelvoLibraries = QMap<QString, VelvoLibrary>;

// Keys of the libraries that are not content packs.
namespace velvoKey {
inline const QString brimble = "_DfBrimbleAll";           // what came with the consumer product
inline const QString user = "_DfBrimbleUser";             // what this user has saved
inline const QString oldUser = "_DfBrimbleUnknownLocal";  // settings in the shared folders that no pack has put there
inline const QString sharedLoops = "_DfBrimbleSharedLoops";  // single loops for all users
}  // namespace velvoKey

// The maker of a library that does not name one.
inline const QString unknownManufacturer = "_DfUnknownManufacturer";

// In the order in which the user sees them: his own, those shared on this computer, the maker's, then other makers' by
// name.
QList<VelvoLibrary> sorted(const VelvoLibraries& libraries);
bool haveSameManufacturer(const VelvoLibrary& one, const VelvoLibrary& other);
