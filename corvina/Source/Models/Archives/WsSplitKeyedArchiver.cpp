/*
 * Passes each encoding call down a chain of nested archivers, one for each open package, to the
 * FileArchiver of the innermost one. Closing an archive turns what was collected into data, adds
 * its number of values to a count that the whole chain shares, and stores the data in the folder
 * of that package. External objects become references on the way, except in a combined archive. An
 * archive must be closed before the next one is opened at the same level, but packages can be
 * opened and closed while it stays open.
 */
#include "corvina/Source/Models/Archives/WsSplitKeyedArchiver.h"

#include "corvina/Source/Models/Archives/CompressedData.h"
#include "corvina/Source/Models/Archives/ExternalCollection.h"
#include "corvina/Source/Models/Archives/WsExternalObjectReference.h"
#include "platform/base/Log.h"

namespace {

// Adds a file under exactly this name, because the reader looks it up by its name.
void addFile(FileWrapper& directory, const QString& name, const QByteArray& contents)
{
    // add() returns the name that the file got. If that is not the expected one, the reader would
    // not find the file, so the save fails here.
    if (directory.add(name, std::make_shared<FileWrapper>(contents)) != FileWrapper::fileName(name))
        throw ArchiveError(QStringLiteral("The document holds \"%1\" twice.").arg(name));
}

QVariant referenceToExternalObject(const QVariant& object, CoderDelegate* delegate)
{
    const auto target = objectIn(object);
    // A value that holds no object, such as a null, needs neither a reference nor a delegate.
    if (!target)
        return object;
    if (!delegate)
        failArchiving(QStringLiteral("Delegate does not resolve external objects"));
    const auto identity = delegate->identityForExternalObject(object);
    if (!identity.isValid())
        failArchiving(QStringLiteral("Delegate cannot create external object identity"));
    // The delegate returns the object itself if nothing outside can stand for it, as
    // WsArchiverDelegate does for a channel without a parent. It is then written in full.
    if (objectIn(identity) == target)
        return object;
    return variantOf(std::make_shared<WsExternalObjectReference>(identity, ClassRegistry::nameOf(*target)));
}

}  // namespace

// Writes one archive. The objects in it see this coder.
class WsSplitKeyedArchiver::FileArchiver : public WsKeyedArchiver {
public:
    FileArchiver(FileWrapper& directory, bool isCombined) : m_directory(directory), m_isCombined(isCombined) {}

    bool allowsSplitCoding() const override { return !m_isCombined; }

    void encodeExternalObjectForKey(const QVariant& object, const QString& key) override
    {
        encodeObjectForKey(m_isCombined ? object : referenceToExternalObject(object, delegate()), key);
    }

    void encodeExternalCollectionForKey(const QVariant& collection, const QString& key) override
    {
        const auto convert = [this](const QVariant& object) { return referenceToExternalObject(object, delegate()); };
        encodeObjectForKey(m_isCombined ? collection : convertedExternalCollection(collection, convert), key);
    }

    // Objects that encode themselves see this coder and not the split archiver, so their data
    // arrives here. The key "icon" with the type "png" becomes the file "icon.png" in the folder
    // of the archive.
    void encodeAuxiliaryDataOfTypeForKey(const QByteArray& data, const QString& type, const QString& key) override
    {
        addFile(m_directory, key + '.' + type, data);
    }

private:
    FileWrapper& m_directory;
    bool m_isCombined;
};

WsSplitKeyedArchiver::WsSplitKeyedArchiver(FileWrapper& directory) : m_directory(directory) {}

// Only logs: an archive that is still open is not written, and its values are lost.
WsSplitKeyedArchiver::~WsSplitKeyedArchiver()
{
    if (m_packageArchiver)
        logText("Archiver released while inside package");
    if (m_fileArchiver)
        logText("Archiver released with open archive.");
}

void WsSplitKeyedArchiver::setDelegate(CoderDelegate* delegate)
{
    auto settings = m_settings;
    settings.delegate = delegate;
    applySettings(settings);
}

void WsSplitKeyedArchiver::setOutputFormat(PropertyListFormat format)
{
    auto settings = m_settings;
    settings.format = format;
    applySettings(settings);
}

void WsSplitKeyedArchiver::setShouldCompressFiles(bool compresses)
{
    auto settings = m_settings;
    settings.compressesFiles = compresses;
    applySettings(settings);
}

// Reaches the open packages by recursion. Compression is not passed to the FileArchiver, because
// it is read only when the archive is closed; a change therefore still affects an archive that is
// already open.
void WsSplitKeyedArchiver::applySettings(const Settings& settings)
{
    m_settings = settings;
    if (m_packageArchiver)
        m_packageArchiver->applySettings(settings);
    if (m_fileArchiver) {
        m_fileArchiver->setDelegate(settings.delegate);
        m_fileArchiver->setOutputFormat(settings.format);
    }
}

// Can be called once, and before any archive is opened: an open one would be replaced without
// being written.
void WsSplitKeyedArchiver::useCombinedArchiveNamedCompressedSuffix(const QString& name, const QString& compressedSuffix)
{
    satisfied(!m_usesCombinedArchive, "!_usesCombinedArchive");
    m_usesCombinedArchive = true;
    m_combinedName = name;
    m_combinedCompressedSuffix = compressedSuffix;
    m_fileArchiver = std::make_unique<FileArchiver>(m_directory, true);
    applySettings(m_settings);
}

QString WsSplitKeyedArchiver::openPackageNamed(const QString& name)
{
    if (m_usesCombinedArchive)
        return name;
    if (m_packageArchiver)
        return m_packageArchiver->openPackageNamed(name);
    // A patch may be called "mappings.plist" and must not take that file's place.
    auto folderName = FileWrapper::fileName(name);
    // "Lead.plist" becomes "Lead.plist_". The caller must keep the returned name, because the
    // reader opens the package by it.
    for (const auto* ending : {".plist", ".plistZ", ".cst"})
        if (folderName.endsWith(ending, Qt::CaseInsensitive))
            folderName += '_';
    const auto package = std::make_shared<FileWrapper>();
    // The name can change once more here, so the result of add() is the one to return.
    folderName = m_directory.add(folderName, package);
    m_packageArchiver = std::make_unique<WsSplitKeyedArchiver>(*package);
    // Sharing the counter, not copying it, makes the limit hold for all packages together.
    m_packageArchiver->m_values = m_values;
    m_packageArchiver->applySettings(m_settings);
    return folderName;
}

void WsSplitKeyedArchiver::closePackage()
{
    // Closes the innermost package. With A open and B open in it, the call goes to A, which finds
    // nothing open inside B and releases B; the next call releases A.
    if (m_packageArchiver && m_packageArchiver->m_packageArchiver)
        m_packageArchiver->closePackage();
    else
        m_packageArchiver.reset();
}

void WsSplitKeyedArchiver::openArchiveNamed(const QString& name)
{
    if (m_usesCombinedArchive)
        return;
    if (m_packageArchiver) {
        m_packageArchiver->openArchiveNamed(name);
        return;
    }
    satisfied(!m_fileArchiver, "!_fileArchiver");
    m_archiveName = name;
    m_fileArchiver = std::make_unique<FileArchiver>(m_directory, false);
    // The new FileArchiver knows neither the delegate nor the format until this call.
    applySettings(m_settings);
}

void WsSplitKeyedArchiver::closeArchive()
{
    if (m_usesCombinedArchive)
        return;
    if (m_packageArchiver) {
        m_packageArchiver->closeArchive();
        return;
    }
    if (!satisfied(m_fileArchiver != nullptr, "_fileArchiver"))
        return;
    const auto data = m_fileArchiver->finishEncoding();
    // Counts before storing, so that an archive that exceeds the limit throws before its file is
    // added.
    m_values->add(m_fileArchiver->numValues());
    m_fileArchiver.reset();
    if (m_settings.compressesFiles)
        addFile(m_directory, m_archiveName + ".plistZ", compressed(data));
    else
        addFile(m_directory, m_archiveName + ".plist", data);
}

void WsSplitKeyedArchiver::finishEncoding()
{
    // A second call finds no archiver and does nothing, so the file is not added twice.
    if (!m_usesCombinedArchive || !m_fileArchiver)
        return;
    const auto data = m_fileArchiver->finishEncoding();
    m_values->add(m_fileArchiver->numValues());
    m_fileArchiver.reset();
    // The suffix takes the place of ".plist": "a" with the suffix ".z" gives "a.z".
    if (m_settings.compressesFiles)
        addFile(m_directory, m_combinedName + m_combinedCompressedSuffix, compressed(data));
    else
        addFile(m_directory, m_combinedName + ".plist", data);
}

// The coder of the open archive. Returns null, and logs that, if nothing is open.
Coder* WsSplitKeyedArchiver::openCoder() const
{
    // An open package comes first, even if an archive is open at this level, too. That archive
    // gets no values until the package is closed.
    Coder* coder = m_packageArchiver ? static_cast<Coder*>(m_packageArchiver.get()) : m_fileArchiver.get();
    satisfied(coder != nullptr, "_packageArchiver || _fileArchiver");
    return coder;
}

void WsSplitKeyedArchiver::encodeObjectForKey(const QVariant& value, const QString& key)
{
    if (auto* coder = openCoder())
        coder->encodeObjectForKey(value, key);
}

void WsSplitKeyedArchiver::encodeConditionalObjectForKey(const QVariant& value, const QString& key)
{
    if (auto* coder = openCoder())
        coder->encodeConditionalObjectForKey(value, key);
}

void WsSplitKeyedArchiver::encodePlainForKey(const QVariant& value, const QString& key)
{
    if (auto* coder = openCoder())
        coder->encodePlainForKey(value, key);
}

void WsSplitKeyedArchiver::encodeExternalObjectForKey(const QVariant& object, const QString& key)
{
    if (auto* coder = openCoder())
        coder->encodeExternalObjectForKey(object, key);
}

void WsSplitKeyedArchiver::encodeExternalCollectionForKey(const QVariant& collection, const QString& key)
{
    if (auto* coder = openCoder())
        coder->encodeExternalCollectionForKey(collection, key);
}

void WsSplitKeyedArchiver::encodeAuxiliaryDataOfTypeForKey(
    const QByteArray& data, const QString& type, const QString& key)
{
    // Needs no open archive, because the file is stored beside it and not in it.
    if (m_packageArchiver)
        m_packageArchiver->encodeAuxiliaryDataOfTypeForKey(data, type, key);
    else
        addFile(m_directory, key + '.' + type, data);
}
