// Writes a document as a folder of small archives: packages are folders in it, archives are files in them. Encoding
// code uses it like any other coder; what it encodes goes to the archive that was opened last, in the innermost open
// package.
//
//     FileWrapper directory;
//     WsSplitKeyedArchiver archiver(directory);
//     archiver.setDelegate(&delegate);
//     archiver.openArchiveNamed("base");
//     archiver.encodeExternalObjectForKey(currentNode, "currentNode");
//     archiver.closeArchive();
//     archiver.finishEncoding();
//
// Throws ArchiveError when something cannot be stored; the save has failed then. Not thread-safe.
#pragma once

#include <memory>

#include "corvina/Source/Models/Archives/ValuesOfConcert.h"
#include "corvina/Source/Models/Archives/WsKeyedArchiver.h"
#include "platform/model/files/FileWrapper.h"

class WsSplitKeyedArchiver : public Coder {
public:
    // Writes to the directory, which must outlive the archiver.
    explicit WsSplitKeyedArchiver(FileWrapper& directory);
    ~WsSplitKeyedArchiver() override;

    // These settings apply to everything that is open or opened later. By default archives are XML and not compressed.
    CoderDelegate* delegate() const override { return m_settings.delegate; }
    void setDelegate(CoderDelegate* delegate);
    void setOutputFormat(PropertyListFormat format);
    void setShouldCompressFiles(bool compresses);

    bool allowsSplitCoding() const override { return !m_usesCombinedArchive; }
    QString openPackageNamed(const QString& name) override;
    void closePackage() override;
    void openArchiveNamed(const QString& name) override;
    void closeArchive() override;
    // Writes the combined archive. Packages and archives are finished by closing them.
    void finishEncoding();

    using Coder::encodeConditionalObjectForKey;
    using Coder::encodeExternalObjectForKey;
    using Coder::encodeObjectForKey;
    void encodeObjectForKey(const QVariant& value, const QString& key) override;
    void encodeConditionalObjectForKey(const QVariant& value, const QString& key) override;
    void encodePlainForKey(const QVariant& value, const QString& key) override;
    void encodeExternalObjectForKey(const QVariant& object, const QString& key) override;
    void encodeExternalCollectionForKey(const QVariant& collection, const QString& key) override;
    // Writes a separate file, `key`.`type`, beside the open archive.
    void encodeAuxiliaryDataOfTypeForKey(const QByteArray& data, const QString& type, const QString& key) override;

    // ---- Offered: Corvina does not call these ----

    bool shouldCompressFiles() const { return m_settings.compressesFiles; }
    // From now on, writes everything into a single archive, the file `name`.plist or, compressed, `name` +
    // `compressedSuffix`. Packages and archives are ignored then, and external objects written in full.
    void useCombinedArchiveNamedCompressedSuffix(const QString& name, const QString& compressedSuffix);

private:
    class FileArchiver;
    struct Settings {
        CoderDelegate* delegate = nullptr;
        PropertyListFormat format = PropertyListFormat::Xml;
        bool compressesFiles = false;
    };

    void applySettings(const Settings& settings);
    Coder* openCoder() const;

    FileWrapper& m_directory;
    std::shared_ptr<ValuesOfConcert> m_values = std::make_shared<ValuesOfConcert>();  // also of the packages around it
    Settings m_settings;
    bool m_usesCombinedArchive = false;
    QString m_combinedName;
    QString m_combinedCompressedSuffix;
    QString m_archiveName;
    std::unique_ptr<WsSplitKeyedArchiver> m_packageArchiver;
    std::unique_ptr<FileArchiver> m_fileArchiver;
};
