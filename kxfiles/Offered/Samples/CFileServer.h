// Keeps audio files in memory; each is loaded only once for all of its clients.
//     CFileServer server(100);
//     const auto client = server.CreateNewClientId();
//     if (server.Register(client, &file) > 0)
//         play(server.GetFileInfo(&file).samples);  // until the client unregisters
//     server.UnRegister(client);
// Compressed files need XStreamInitialize(). Use it from one thread at a time. Not real-time safe, except for reading
// the samples.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "kxfiles/Source/CFileRef.h"

class CFileServer {
public:
    using ClientIDs = std::vector<uint32_t>;  // in ascending order where the server keeps them

    // A file as seen by its clients. The samples are owned by the server, and valid while the file has a client.
    struct TFileInfo {
        CFileRef fileRef;                // invalid for a file that is not registered
        const float* samples = nullptr;  // interleaved; null for settings files
        float rate = 0;
        uint32_t channels = 0;
        int64_t frames = 0;
    };

    struct TContainer {
        ClientIDs clients;  // in the order in which they registered
        CFileRef fileRef;
        std::unique_ptr<float[]> samples;
        float rate = 0;
        uint32_t channels = 0;
        int64_t frames = 0;
    };

    explicit CFileServer(int32_t maxFiles) : m_maxFiles(maxFiles) {}
    CFileServer(const CFileServer&) = delete;
    CFileServer& operator=(const CFileServer&) = delete;

    // Loads the file if necessary and adds the client. Returns the file's number of clients; 0 if it cannot be loaded;
    // -1 for client 0, for a missing file, and if the server is full (even if the file is already loaded).
    int32_t Register(uint32_t client, const CFileRef* file);
    // Removes the client from all its files, and frees those that have no other client. Always returns 0.
    int32_t UnRegister(uint32_t client);

    // Returns the smallest unused client number. It stays unused until the client registers a file.
    uint32_t CreateNewClientId() const;
    // Exchanges the files of two clients.
    void SwapClients(uint32_t a, uint32_t b);

    TFileInfo GetFileInfo(const CFileRef* file) const;
    std::vector<TFileInfo> GetFileInfoVector(uint32_t client) const;
    // The name of the client's first file, or nothing.
    std::string GetFileNameFromFirstRef(uint32_t client, bool keepExtension) const;

    // Call it after a file was copied or moved: the first loaded file with the same name and format is assigned the new
    // reference. Returns its clients, and its old reference in `oldRef`; an empty list if there is none.
    ClientIDs UpdateAudioFileInfo(const CFileRef* newRef, CFileRef& oldRef);

    // ---- Implementation of the above for a single file

    // A settings file, of a drum synthesizer, needs to be readable, but has no samples.
    static bool Open(const CFileRef* file, TContainer& container, bool isSettingsFile);
    static void Close(TContainer& container) { container.samples.reset(); }
    // Both return the resulting number of clients.
    static int32_t Retain(uint32_t client, TContainer& container);
    static int32_t Release(uint32_t client, TContainer& container);
    static uint32_t MaxClientId(const ClientIDs& clients);
    static bool ClientIsRegistered(uint32_t client, const ClientIDs& clients);

private:
    TContainer* containerOf(const CFileRef& file) const;
    void noteClient(uint32_t client);

    std::vector<std::unique_ptr<TContainer>> m_files;  // in the order in which they were loaded
    ClientIDs m_clients;
    const int32_t m_maxFiles;
};
