// Audio files in memory, each loaded once for all that use it.
//     CFileServer server(100);
//     const auto client = server.CreateNewClientId();
//     if (server.Register(client, &file) > 0)
//         play(server.GetFileInfo(&file).samples);  // until the client unregisters
//     server.UnRegister(client);
// Compressed files need XStreamInitialize(). One thread at a time; never a real-time thread, though such threads may
// read the samples.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "kxfiles/Source/CFileRef.h"

class CFileServer {
public:
    using ClientIDs = std::vector<uint32_t>;  // in ascending order where the server keeps them

    // What clients get to know of a file. The samples belong to the server, and stay where they are while the file has
    // a client.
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

    // Loads the file, unless it is here already, and adds the client to those who use it, whose number is the answer. 0
    // for a file that cannot be loaded; -1 for the client 0, a missing file, and whenever the server is full, even if
    // it has that file.
    int32_t Register(uint32_t client, const CFileRef* file);
    // Takes the client away from all its files, and frees those without another. Always returns 0.
    int32_t UnRegister(uint32_t client);

    // The smallest number that no client has. It is free until the client registers a file.
    uint32_t CreateNewClientId() const;
    // Each of the two gets the files of the other.
    void SwapClients(uint32_t a, uint32_t b);

    TFileInfo GetFileInfo(const CFileRef* file) const;
    std::vector<TFileInfo> GetFileInfoVector(uint32_t client) const;
    // The name of the client's first file, or nothing.
    std::string GetFileNameFromFirstRef(uint32_t client, bool keepExtension) const;

    // To be told where a file now is that was copied or moved: the first loaded one with its name and format goes on
    // under the new reference. Returns its clients, and its former reference in `oldRef`; nothing when there is none.
    ClientIDs UpdateAudioFileInfo(const CFileRef* newRef, CFileRef& oldRef);

    // ---- what the above do with a single file

    // A settings file, of a drum synthesizer, needs to be readable, but has no samples.
    static bool Open(const CFileRef* file, TContainer& container, bool isSettingsFile);
    static void Close(TContainer& container) { container.samples.reset(); }
    // Both answer the number of clients that it then has.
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
