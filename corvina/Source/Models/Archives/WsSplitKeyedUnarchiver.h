// Reads what WsSplitKeyedArchiver wrote: decoding code opens the same packages and archives in the same order. An
// archive that encloses packages stays open while they are read.
//
// Throws ArchiveError when a package or an archive is missing or damaged, or holds a reference to an object that the
// delegate does not find. Not thread-safe.
#pragma once

#include <memory>

#include "corvina/Source/Models/Archives/ValuesOfConcert.h"
#include "corvina/Source/Models/Archives/WsKeyedUnarchiver.h"
#include "platform/model/files/FileWrapper.h"

// A file or a folder is missing from a package.
struct MissingMemberError : ArchiveError {
    MissingMemberError(const QString& text, const QString& path) : ArchiveError(text), path(path) {}
    QString path;  // relative to the outermost package
};

class WsSplitKeyedUnarchiver : public Coder {
public:
    // Reads from the directory, which must outlive the unarchiver.
    explicit WsSplitKeyedUnarchiver(const FileWrapper& directory);
    ~WsSplitKeyedUnarchiver() override;

    CoderDelegate* delegate() const override { return m_delegate; }
    void setDelegate(CoderDelegate* delegate);
    // Applies to every archive that is open or opened later.
    void setClassForClassName(const ClassInfo* readAs, const QString& className) override;

    // The version of the document, which its reader sets and decoding code queries.
    int version() const override { return m_version; }
    void setVersion(int version) { m_version = version; }

    // Reads a document of the older form, which is one archive: the file `name` + `compressedSuffix` or `name`.plist.
    // Returns false if there is neither. Packages and archives are ignored then. Auxiliary data is looked up in
    // `auxiliaryDirectory`, if there is one, and else in the archive.
    bool useCombinedArchiveNamedCompressedSuffixAuxiliaryDirectory(
        const QString& name, const QString& compressedSuffix, const FileWrapper* auxiliaryDirectory);

    bool allowsSplitCoding() const override { return !m_usesCombinedArchive; }
    QString openPackageNamed(const QString& name) override;
    void closePackage() override;
    void openArchiveNamed(const QString& name) override;
    void closeArchive() override;
    bool hasOpenPackage() const { return m_packageUnarchiver != nullptr; }
    bool hasOpenArchive() const { return m_fileUnarchiver != nullptr; }
    // Closes the combined archive. Packages and archives are closed by their own calls.
    void finishDecoding();

    using Coder::decodeObjectForKey;
    bool containsValueForKey(const QString& key) override;
    QVariant decodeObjectForKey(const QString& key) override;
    QVariant decodePlainForKey(const QString& key) override;
    QVariant decodeExternalObjectForKey(const QString& key) override;
    QVariant decodeExternalCollectionForKey(const QString& key) override;
    QByteArray decodeAuxiliaryDataForKeyOfType(const QString& key, const QString& type) override;
    int versionForClassName(const QString& className) override;

private:
    class FileUnarchiver;

    void openFile(const QByteArray& data, const FileWrapper* auxiliaryDirectory);
    Coder* openCoder() const;

    const FileWrapper& m_directory;
    std::shared_ptr<ValuesOfConcert> m_values = std::make_shared<ValuesOfConcert>();  // also of the packages around it
    QString m_path;  // of the directory in the outermost one, with a slash at its end
    CoderDelegate* m_delegate = nullptr;
    bool m_usesCombinedArchive = false;
    int m_version = 0;
    QHash<QString, const ClassInfo*> m_classForClassName;
    std::unique_ptr<WsSplitKeyedUnarchiver> m_packageUnarchiver;
    std::unique_ptr<FileUnarchiver> m_fileUnarchiver;
};
