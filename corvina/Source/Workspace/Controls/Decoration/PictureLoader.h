// Decodes the picture of a screen control on a worker thread, as a large photo would hold up the whole stage. The
// control goes on showing its old picture until the new one is ready:
//
//     if (const auto texture = m_loader.textureForData(data))
//         m_item.setTexture(*texture);
#pragma once

#include <QByteArray>
#include <memory>
#include <optional>

class WsGLTexture;
class WsPluginFactory;

class PictureLoader {
public:
    using Texture = std::shared_ptr<WsGLTexture>;

    explicit PictureLoader(WsPluginFactory& control) : m_control(control) {}
    ~PictureLoader() { cancel(); }
    PictureLoader(const PictureLoader&) = delete;

    // Returns nullopt while the picture is being decoded; the control is then recalculated as soon as it is ready.
    // Returns null if the data is empty or not a picture. Data is compared by address, not by content. Call on the
    // calculate thread.
    std::optional<Texture> textureForData(const QByteArray& data);
    // Drops the picture. After this returns, the worker no longer accesses the control.
    void cancel();

private:
    struct Job;

    WsPluginFactory& m_control;
    std::shared_ptr<Job> m_job;
};
