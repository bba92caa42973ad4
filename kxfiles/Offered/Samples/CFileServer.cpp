/*
 * Keeps the samples of audio files in memory once per path and shares them among clients, which
 * are plain numbers. Register() loads a file on first use and adds the client to the file's list;
 * UnRegister() takes the client off all lists and frees the files that nobody uses any more. The
 * lists of the files decide what stays loaded, while m_clients only notes who has registered. File
 * infos point into the loaded samples without owning them, so they must not be used after the file
 * is freed.
 */
#include "kxfiles/Offered/Samples/CFileServer.h"

#include <algorithm>
#include <new>

#include "kxfiles/Source/CAudioFileIO.h"

namespace {

constexpr int32_t kRefused = -1, kNotLoaded = 0;

bool isSettingsFile(const CFileRef& file) { return file.HasExtension("dws"); }

CFileServer::TFileInfo infoOf(const CFileServer::TContainer& file)
{
    // For a settings file there are no samples, as Open() loads none.
    return {file.fileRef, file.samples.get(), file.rate, file.channels, file.frames};
}

bool hasFormatOf(const CFileRef& file, const CFileServer::TContainer& loaded)
{
    AudioFileInfo info;  // got as for loading, or the length of compressed files could differ
    return GetAudioFileInfo(file, kAcceptsEstimatedLength, &info) == kFileOk && float(info.sampleRate) == loaded.rate
        && info.numChannels == int64_t(loaded.channels) && info.numFrames == loaded.frames;
}

}  // namespace

CFileServer::TContainer* CFileServer::containerOf(const CFileRef& file) const
{
    const std::string path(file);
    const auto found = std::ranges::find_if(m_files, [&](auto& loaded) { return path == loaded->fileRef.GetPath(); });
    // The containers are held by pointer, so this address stays valid when m_files grows, until
    // the file itself is erased.
    return found != m_files.end() ? found->get() : nullptr;
}

void CFileServer::noteClient(uint32_t client)
{
    // Keeps m_clients sorted and free of duplicates.
    if (!ClientIsRegistered(client, m_clients))
        m_clients.insert(std::ranges::lower_bound(m_clients, client), client);
}

int32_t CFileServer::Register(uint32_t client, const CFileRef* file)
{
    // Client 0 is refused because MaxClientId() uses 0 for an empty list.
    if (!file || !file->GetPath() || !file->IsFile() || client == 0 || std::ssize(m_files) >= m_maxFiles)
        return kRefused;
    auto* known = containerOf(*file);
    if (!known) {
        auto loaded = std::make_unique<TContainer>();
        loaded->fileRef = *file;
        if (!Open(file, *loaded, isSettingsFile(*file)))
            return kNotLoaded;
        known = m_files.emplace_back(std::move(loaded)).get();
    }
    // Comes after loading, so a file that fails to load leaves no trace of the client.
    noteClient(client);
    // The result is the number of the file's clients: 1 for the first, 2 for the second, and still
    // 2 if one of them registers again.
    return Retain(client, *known);
}

int32_t CFileServer::UnRegister(uint32_t client)
{
    std::erase(m_clients, client);
    // The test itself takes the client off each file's list, then has the file erased if the list
    // is empty. Files that already had no clients would go as well.
    std::erase_if(m_files, [client](auto& file) { return Release(client, *file) == 0; });
    return 0;
}

uint32_t CFileServer::CreateNewClientId() const
{
    // After a swap, a client can have files without ever having registered one.
    const auto isTaken = [this](uint32_t client) {
        return ClientIsRegistered(client, m_clients)
            || std::ranges::any_of(m_files, [=](auto& file) { return ClientIsRegistered(client, file->clients); });
    };
    // Finds the lowest free number: with 1, 2 and 4 taken it is 3. Nothing is reserved, so a
    // second call gives the same number until a client registers with it.
    uint32_t client = 1;
    while (isTaken(client))
        ++client;
    return client;
}

void CFileServer::SwapClients(uint32_t a, uint32_t b)
{
    // Each entry is changed at most once, so swapping 1 and 2 turns the list 1, 2, 3 into 2, 1, 3.
    // m_clients is left as it is.
    for (const auto& file : m_files)
        for (auto& client : file->clients)
            client = client == a ? b : client == b ? a : client;
}

CFileServer::TFileInfo CFileServer::GetFileInfo(const CFileRef* file) const
{
    const auto* loaded = file ? containerOf(*file) : nullptr;
    return loaded ? infoOf(*loaded) : TFileInfo();
}

std::vector<CFileServer::TFileInfo> CFileServer::GetFileInfoVector(uint32_t client) const
{
    std::vector<TFileInfo> infos;
    for (const auto& file : m_files)
        if (ClientIsRegistered(client, file->clients))
            infos.push_back(infoOf(*file));
    return infos;
}

std::string CFileServer::GetFileNameFromFirstRef(uint32_t client, bool keepExtension) const
{
    const auto first =
        std::ranges::find_if(m_files, [client](auto& file) { return ClientIsRegistered(client, file->clients); });
    if (first == m_files.end())
        return {};
    // A copy, so that removing the extension does not touch the reference of the loaded file.
    CFileRef file = (*first)->fileRef;
    if (!keepExtension)
        file.ReplaceExtensionBy("");
    return file.GetFileName();
}

CFileServer::ClientIDs CFileServer::UpdateAudioFileInfo(const CFileRef* newRef, CFileRef& oldRef)
{
    if (!newRef || !newRef->GetPath())
        return {};
    // A file that is loaded from there already keeps its place: no other may take it from its clients.
    const auto* present = containerOf(*newRef);
    for (const auto& file : m_files) {
        // A moved file is recognized by an equal file name and, unless it holds settings, equal
        // rate, channels and length. The format comes last, as it requires looking into the file.
        // On a match only the reference changes; the samples stay in memory and are not read
        // again.
        if ((present && present != file.get()) || file->fileRef.GetFileName() != newRef->GetFileName()
            || !(isSettingsFile(*newRef) || hasFormatOf(*newRef, *file)))
            continue;
        oldRef = file->fileRef;
        file->fileRef = *newRef;
        return file->clients;
    }
    return {};
}

bool CFileServer::Open(const CFileRef* file, TContainer& container, bool isSettingsFile)
{
    Close(container);
    if (!file)
        return false;
    if (isSettingsFile)
        return CFileIO(*file, CFileIO::kReadOnly).isOpen();
    CAudioFileIO audio(*file, kAcceptsEstimatedLength);
    const auto& info = audio.info();
    if (!audio.isOpen() || info.numFrames <= 0 || info.numChannels <= 0 || info.sampleRate <= 0)
        return false;
    const auto count = int64_t(info.numFrames) * info.numChannels;
    // Without enough memory this gives null instead of throwing, and the file counts as not
    // loaded.
    std::unique_ptr<float[]> samples(new (std::nothrow) float[size_t(count)]);
    if (!samples || audio.Read(samples.get(), 0, info.numFrames) != kFileOk)
        return false;
    // The container is filled only after everything has been read, so a failure never leaves it
    // half loaded.
    container.samples = std::move(samples);
    container.rate = float(info.sampleRate);
    container.channels = uint32_t(info.numChannels);
    container.frames = info.numFrames;
    return true;
}

int32_t CFileServer::Retain(uint32_t client, TContainer& container)
{
    if (!ClientIsRegistered(client, container.clients))
        container.clients.push_back(client);
    return int32_t(container.clients.size());
}

int32_t CFileServer::Release(uint32_t client, TContainer& container)
{
    std::erase(container.clients, client);
    return int32_t(container.clients.size());
}

uint32_t CFileServer::MaxClientId(const ClientIDs& clients)
{
    return clients.empty() ? 0 : *std::ranges::max_element(clients);
}

bool CFileServer::ClientIsRegistered(uint32_t client, const ClientIDs& clients)
{
    return std::ranges::find(clients, client) != clients.end();
}
