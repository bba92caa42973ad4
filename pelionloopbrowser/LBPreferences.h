// Folders of loops, index files and instrument libraries, and the user's settings of the loop browser.
//
//     const auto loops = LBPreferences::sharedPreferences().userLoopLibraryFolder();
//
// Each call reads the current settings, so changes take effect at once. Folders are not created here, and need not
// exist. Main thread only.
#pragma once

#include <QString>
#include <QStringList>

class LBPreferences {
public:
    static LBPreferences& sharedPreferences();

    // The keywords on the buttons of the two layouts that come with the program, row by row.
    static QStringList defaultButtons();
    static QStringList defaultButtons2();

    QStringList customKeywords() const;
    void setCustomKeywords(const QStringList& keywords);
    QStringList customKeywords2() const;
    void setCustomKeywords2(const QStringList& keywords);
    QStringList favoritePaths() const;
    void setFavoritePaths(const QStringList& paths);

    // The tag of the button for the selected view: 0 for columns, 1 and 2 for the two layouts of buttons.
    int loopBrowserSelectedView() const;
    void setLoopBrowserSelectedView(int tag);
    bool isLoopSearchKeyLimited() const { return false; }
    // Whether new loops are added to the user's own library instead of the shared one.
    bool indexToUserDirectoryEnabled() const;
    void setIndexToUserDirectoryEnabled(bool enabled);

    // Folders of loops. Factory folders are shared by all users; "old" ones are those of the consumer product.
    QString factoryLoopLibraryFolder() const;
    void setFactoryLoopLibraryFolder(const QString& path);
    QString korvanFactoryLoopLibraryFolder() const;  // the loops that came with a product
    QString sharedUserLoopLibraryFolder() const;     // those that were added for all users
    QString factoryLoopLibrarySingleFileFolder() const;
    QString userLoopLibraryFolder() const;  // those that this user has added
    QString userLoopLibrarySingleFileFolder() const;
    QString oldFactoryLoopLibraryFolder() const;
    QString oldFactoryLoopLibrarySingleFileFolder() const;

    // Folders of index files.
    QString factoryLoopIndexFolder() const;
    void setFactoryLoopIndexFolder(const QString& path);
    QString oldFactoryLoopIndexFolder() const;
    QString userLoopIndexFolder() const;

    // Settings of plug-ins and channel strips, and the sampler's instruments.
    QString factoryInstrLibFolder() const;
    QString userInstrLibFolder() const;
    QString factoryPlugInFolder() const;
    QString userPlugInFolder() const;
    QString factoryTrackSettingsFolder() const;

    // Returns the path with ".localized" appended if such a folder exists, otherwise the path itself.
    static QString checkLocalizedFolder(const QString& path);

    // ---- Offered: Corvina does not call these ----

    QString userTrackSettingsFolder() const;
    QString factorySamplerFolder() const;
    QString factorySamplerInstrumentsFolder() const;
    void setUserLoopIndexFolder(const QString& path);

private:
    LBPreferences();
};
