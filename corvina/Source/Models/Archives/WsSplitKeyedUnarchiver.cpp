/*
 * Passes each decoding call through the nested unarchivers of the open packages to the
 * FileUnarchiver that holds the data of the open archive. A package starts with the settings of
 * the one around it and shares its count of values, so that the limit holds for the whole concert.
 * After decoding, references to external objects are exchanged for the objects that the delegate
 * finds; a combined archive skips this step, as its objects are stored in full. Missing folders
 * and files are reported with their path from the outermost package.
 */
#include "corvina/Source/Models/Archives/WsSplitKeyedUnarchiver.h"

#include "corvina/Source/Models/Archives/CompressedData.h"
#include "corvina/Source/Models/Archives/ExternalCollection.h"
#include "corvina/Source/Models/Archives/WsExternalObjectReference.h"
#include "platform/base/Log.h"

// Reads one archive. The objects in it see this coder.
class WsSplitKeyedUnarchiver::FileUnarchiver : public WsKeyedUnarchiver {
public:
    FileUnarchiver(const QByteArray& data, const FileWrapper* auxiliaryDirectory, const WsSplitKeyedUnarchiver& owner)
        : WsKeyedUnarchiver(data), m_auxiliaryDirectory(auxiliaryDirectory), m_owner(owner)
    {
    }

    // Asks the owner each time, so that a version set after the archive was opened is seen as
    // well.
    bool allowsSplitCoding() const override { return m_owner.allowsSplitCoding(); }
    int version() const override { return m_owner.version(); }

    QVariant decodeExternalObjectForKey(const QString& key) override
    {
        const auto object = decodeObjectForKey(key);
        return allowsSplitCoding() ? resolved(object) : object;
    }

    QVariant decodeExternalCollectionForKey(const QString& key) override
    {
        const auto collection = decodeObjectForKey(key);
        if (!allowsSplitCoding())
            return collection;
        return convertedExternalCollection(collection, [this](const QVariant& object) { return resolved(object); });
    }

    QByteArray decodeAuxiliaryDataForKeyOfType(const QString& key, const QString& type) override
    {
        // There is no directory only for a combined archive that was opened without one; the data
        // is then in the archive itself.
        if (!m_auxiliaryDirectory)
            return WsKeyedUnarchiver::decodeAuxiliaryDataForKeyOfType(key, type);
        const auto name = key + '.' + type;
        // The archiver stores its files under the name that fileName() returns, so this form is
        // tried first.
        auto member = m_auxiliaryDirectory->memberWithEquivalentName(FileWrapper::fileName(name));
        if (!member)
            member = m_auxiliaryDirectory->memberWithEquivalentName(name);  // as older versions wrote it
        // A missing file gives empty data and no error.
        return member ? member->contents() : QByteArray();
    }

private:
    QVariant resolved(const QVariant& object) const
    {
        const auto reference = objectIn<WsExternalObjectReference>(object);
        // An object that was written in full, such as a channel in no node, is already the result.
        if (!reference)
            return object;
        if (!delegate())
            failArchiving(QStringLiteral("Delegate cannot resolve external objects"));
        const auto target
            = delegate()->externalObjectForIdentityClassName(reference->identity(), reference->className());
        // One reference without a target makes the opening fail, so that no caller gets a null in
        // place of an object.
        if (!target.isValid())
            failArchiving(QStringLiteral("Delegate cannot resolve external object from identity"));
        return target;
    }

    const FileWrapper* m_auxiliaryDirectory;
    const WsSplitKeyedUnarchiver& m_owner;
};

WsSplitKeyedUnarchiver::WsSplitKeyedUnarchiver(const FileWrapper& directory) : m_directory(directory) {}

// Defined here because the header only declares FileUnarchiver, and a unique_ptr needs the
// complete type to delete it.
WsSplitKeyedUnarchiver::~WsSplitKeyedUnarchiver() = default;

void WsSplitKeyedUnarchiver::setDelegate(CoderDelegate* delegate)
{
    m_delegate = delegate;
    if (m_fileUnarchiver)
        m_fileUnarchiver->setDelegate(delegate);
}

void WsSplitKeyedUnarchiver::setClassForClassName(const ClassInfo* readAs, const QString& className)
{
    // The map is kept for archives that are opened later; those already open are told directly,
    // through the packages by recursion.
    m_classForClassName[className] = readAs;
    if (m_fileUnarchiver)
        m_fileUnarchiver->setClassForClassName(readAs, className);
    if (m_packageUnarchiver)
        m_packageUnarchiver->setClassForClassName(readAs, className);
}

bool WsSplitKeyedUnarchiver::useCombinedArchiveNamedCompressedSuffixAuxiliaryDirectory(
    const QString& name, const QString& compressedSuffix, const FileWrapper* auxiliaryDirectory)
{
    satisfied(!m_usesCombinedArchive, "!_usesCombinedArchive");
    // From here on, calls that open or close packages and archives do nothing, even if no file is
    // found and the result is false.
    m_usesCombinedArchive = true;
    const auto data = dataOfMember(m_directory, name + compressedSuffix, name + ".plist");
    if (!data)
        return false;
    openFile(*data, auxiliaryDirectory);
    return true;
}

QString WsSplitKeyedUnarchiver::openPackageNamed(const QString& name)
{
    if (m_usesCombinedArchive)
        return name;
    if (m_packageUnarchiver)
        return m_packageUnarchiver->openPackageNamed(name);
    const auto package = m_directory.memberWithEquivalentName(name);
    // A plain file of this name counts as missing, too, because nothing can be opened in it.
    if (!package || !package->isDirectory())
        throw MissingMemberError(
            QStringLiteral("Cannot find package named %1 -- concert package may be damaged.").arg(name), m_path + name);
    m_packageUnarchiver = std::make_unique<WsSplitKeyedUnarchiver>(*package);
    m_packageUnarchiver->m_values = m_values;
    m_packageUnarchiver->m_classForClassName = m_classForClassName;
    // Opening "Set" and in it "Lead" gives the paths "Set/" and "Set/Lead/". If the archive "base"
    // is missing there, the error names "Set/Lead/base.plist".
    m_packageUnarchiver->m_path = m_path + name + '/';
    m_packageUnarchiver->m_delegate = m_delegate;
    m_packageUnarchiver->m_version = m_version;
    return name;
}

void WsSplitKeyedUnarchiver::closePackage()
{
    if (m_usesCombinedArchive || !satisfied(m_packageUnarchiver != nullptr, "_packageUnarchiver"))
        return;
    // The recursion ends at the unarchiver whose package has no other one open inside, so the
    // innermost package is closed first.
    if (m_packageUnarchiver->hasOpenPackage())
        m_packageUnarchiver->closePackage();
    else
        m_packageUnarchiver.reset();
}

void WsSplitKeyedUnarchiver::openArchiveNamed(const QString& name)
{
    if (m_usesCombinedArchive)
        return;
    if (m_packageUnarchiver) {
        m_packageUnarchiver->openArchiveNamed(name);
        return;
    }
    satisfied(!m_fileUnarchiver, "!_fileUnarchiver");
    // Without this, a failed lookup below would leave the previous archive open, and decoding
    // could go on with its values.
    m_fileUnarchiver.reset();
    const auto data = dataOfMember(m_directory, name + ".plistZ", name + ".plist");
    // Also reached if the only file is a damaged compressed one. The path names the plain file in
    // both cases.
    if (!data)
        throw MissingMemberError(
            QStringLiteral("Cannot find archive named %1 -- concert package may be damaged.").arg(name),
            m_path + name + ".plist");
    openFile(*data, &m_directory);
}

void WsSplitKeyedUnarchiver::openFile(const QByteArray& data, const FileWrapper* auxiliaryDirectory)
{
    m_fileUnarchiver = std::make_unique<FileUnarchiver>(data, auxiliaryDirectory, *this);
    // Counts before a caller can decode anything, so that a concert over the limit fails early.
    m_values->add(m_fileUnarchiver->numValues());
    m_fileUnarchiver->setDelegate(m_delegate);
    // A new FileUnarchiver knows no replaced classes, so all that were set so far are repeated for
    // it.
    for (auto entry = m_classForClassName.begin(); entry != m_classForClassName.end(); ++entry)
        m_fileUnarchiver->setClassForClassName(entry.value(), entry.key());
}

void WsSplitKeyedUnarchiver::closeArchive()
{
    if (m_usesCombinedArchive)
        return;
    if (m_packageUnarchiver && m_packageUnarchiver->hasOpenArchive())
        m_packageUnarchiver->closeArchive();
    else if (satisfied(m_fileUnarchiver != nullptr, "_fileUnarchiver"))
        m_fileUnarchiver.reset();
}

// Does nothing for a split document, where closeArchive() releases each archive.
void WsSplitKeyedUnarchiver::finishDecoding()
{
    if (m_usesCombinedArchive)
        m_fileUnarchiver.reset();
}

// The coder of the open archive. Returns null, and logs that, if nothing is open.
Coder* WsSplitKeyedUnarchiver::openCoder() const
{
    // An open package hides the archive around it. If no archive is open in that package, the
    // nested unarchiver logs this and finds nothing; the enclosing archive is not asked instead.
    Coder* coder = m_packageUnarchiver ? static_cast<Coder*>(m_packageUnarchiver.get()) : m_fileUnarchiver.get();
    satisfied(coder != nullptr, "_fileUnarchiver || _packageUnarchiver || _isReadyToDecode");
    return coder;
}

bool WsSplitKeyedUnarchiver::containsValueForKey(const QString& key)
{
    auto* coder = openCoder();
    return coder && coder->containsValueForKey(key);
}

QVariant WsSplitKeyedUnarchiver::decodeObjectForKey(const QString& key)
{
    auto* coder = openCoder();
    // With nothing open, the caller gets an invalid value and no exception.
    return coder ? coder->decodeObjectForKey(key) : QVariant();
}

QVariant WsSplitKeyedUnarchiver::decodePlainForKey(const QString& key)
{
    auto* coder = openCoder();
    return coder ? coder->decodePlainForKey(key) : QVariant();
}

QVariant WsSplitKeyedUnarchiver::decodeExternalObjectForKey(const QString& key)
{
    auto* coder = openCoder();
    return coder ? coder->decodeExternalObjectForKey(key) : QVariant();
}

QVariant WsSplitKeyedUnarchiver::decodeExternalCollectionForKey(const QString& key)
{
    auto* coder = openCoder();
    return coder ? coder->decodeExternalCollectionForKey(key) : QVariant();
}

// Unlike its counterpart for writing, this needs an open archive, because the FileUnarchiver knows
// the directory to search.
QByteArray WsSplitKeyedUnarchiver::decodeAuxiliaryDataForKeyOfType(const QString& key, const QString& type)
{
    auto* coder = openCoder();
    return coder ? coder->decodeAuxiliaryDataForKeyOfType(key, type) : QByteArray();
}

// Versions are recorded in each archive, so the answer is that of the archive now open.
int WsSplitKeyedUnarchiver::versionForClassName(const QString& className)
{
    auto* coder = openCoder();
    return coder ? coder->versionForClassName(className) : 0;
}
