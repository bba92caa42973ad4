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

    // None while it is being decoded; the control is asked to calculate when that is done. Null for data that are empty
    // or no picture. Data are told apart by their address, not by their bytes. On the calculate thread.
    std::optional<Texture> textureForData(const QByteArray& data);
    // Forgets the picture. When this returns, the worker no longer touches the control.
    void cancel();

private:
    struct Job;

    WsPluginFactory& m_control;
    std::shared_ptr<Job> m_job;
};
