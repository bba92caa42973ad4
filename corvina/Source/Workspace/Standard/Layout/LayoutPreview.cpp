/*
 * Turns a picture into a JPEG 2000 file in memory with OpenJPEG. The pixels are split into three
 * colour planes, and the codec writes through stream callbacks into a QBuffer, whose bytes are the
 * result. The last file and the checksum of its picture are kept between calls behind a mutex, so
 * an unchanged picture costs only a hash. A failure at any step gives an empty array.
 */
#include "corvina/Source/Workspace/Standard/Layout/LayoutPreview.h"

#include <openjpeg.h>

#include <QBuffer>
#include <QCryptographicHash>
#include <QImage>
#include <algorithm>
#include <array>
#include <bit>
#include <memory>
#include <mutex>

namespace {

// Relative to the raw 24 bits per pixel: 16 leaves about 1.5 bits for each.
constexpr float compressionRatio = 16;

using Image = std::unique_ptr<opj_image_t, decltype(&opj_image_destroy)>;
using Codec = std::unique_ptr<opj_codec_t, decltype(&opj_destroy_codec)>;
using Stream = std::unique_ptr<opj_stream_t, decltype(&opj_stream_destroy)>;

Image planesOf(const QImage& picture)
{
    std::array<opj_image_cmptparm_t, 3> planes {};
    for (auto& plane : planes) {
        plane.dx = plane.dy = 1;
        plane.w = OPJ_UINT32(picture.width());
        plane.h = OPJ_UINT32(picture.height());
        plane.prec = 8;
    }
    Image image(opj_image_create(planes.size(), planes.data(), OPJ_CLRSPC_SRGB), opj_image_destroy);
    if (!image)
        return image;
    // The codec takes the picture's extent from here, not from the planes' sizes.
    image->x1 = planes[0].w;
    image->y1 = planes[0].h;
    // This drops the alpha channel. Lines are padded to multiples of four bytes, 15 to 16 for a
    // width of 5, so each is fetched by itself while `pixel` counts on without gaps.
    const auto rgb = picture.convertToFormat(QImage::Format_RGB888);
    size_t pixel = 0;
    for (int y = 0; y < rgb.height(); ++y) {
        const uchar* sample = rgb.constScanLine(y);
        for (int x = 0; x < rgb.width(); ++x, ++pixel)
            for (size_t plane = 0; plane < planes.size(); ++plane)
                image->comps[plane].data[pixel] = *sample++;
    }
    return image;
}

Stream streamInto(QBuffer& buffer)
{
    Stream stream(opj_stream_default_create(OPJ_FALSE), opj_stream_destroy);
    if (!stream)
        return stream;
    opj_stream_set_user_data(stream.get(), &buffer, nullptr);
    opj_stream_set_write_function(stream.get(), [](void* bytes, OPJ_SIZE_T count, void* file) {
        return OPJ_SIZE_T(static_cast<QBuffer*>(file)->write(static_cast<const char*>(bytes), qint64(count)));
    });
    // The codec goes back to fill in box lengths that it learns only after writing the contents.
    opj_stream_set_seek_function(stream.get(),
        [](OPJ_OFF_T position, void* file) -> OPJ_BOOL { return static_cast<QBuffer*>(file)->seek(position); });
    opj_stream_set_skip_function(stream.get(), [](OPJ_OFF_T count, void* file) -> OPJ_OFF_T {
        auto& target = *static_cast<QBuffer*>(file);
        return target.seek(target.pos() + count) ? count : -1;
    });
    return stream;
}

QByteArray encoded(const QImage& picture)
{
    opj_cparameters_t parameters;
    opj_set_default_encoder_parameters(&parameters);
    parameters.tcp_numlayers = 1;
    parameters.tcp_rates[0] = compressionRatio;
    parameters.cp_disto_alloc = 1;
    parameters.irreversible = 1;
    parameters.tcp_mct = 1;
    // Each resolution level halves the picture.
    const auto shorterSide = unsigned(std::min(picture.width(), picture.height()));
    // A shorter side of 20 has a bit width of 5, so at most 5 levels: 20 halved four times still
    // leaves a pixel.
    parameters.numresolution = std::min(parameters.numresolution, int(std::bit_width(shorterSide)));

    // Declared before the stream, which holds a bare pointer to it and so must be destroyed first.
    QBuffer file;
    file.open(QIODevice::WriteOnly);
    const auto image = planesOf(picture);
    const Codec codec(opj_create_compress(OPJ_CODEC_JP2), opj_destroy_codec);
    const auto stream = streamInto(file);
    if (!image || !codec || !stream || !opj_setup_encoder(codec.get(), &parameters, image.get()))
        return {};
    constexpr int threads = 4;  // the user waits for it
    opj_codec_set_threads(codec.get(), threads);
    const bool isWritten = opj_start_compress(codec.get(), image.get(), stream.get())
        && opj_encode(codec.get(), stream.get()) && opj_end_compress(codec.get(), stream.get());
    return isWritten ? file.data() : QByteArray();
}

QByteArray checksumOf(const QImage& picture)
{
    QCryptographicHash hash(QCryptographicHash::Blake2b_256);
    // Without the width, plain pictures of 4 by 2 and 2 by 4 pixels would have equal checksums.
    hash.addData(QByteArray::number(picture.width()));
    hash.addData(QByteArrayView(picture.constBits(), picture.sizeInBytes()));
    return hash.result();
}

}  // namespace

// Encoding takes as long as the rest of a save, and the stage often looks as it did at the last one.
QByteArray encodeLayoutPreview(const QImage& picture)
{
    static std::mutex mutex;
    static QByteArray lastChecksum, lastFile;
    if (picture.isNull())
        return {};
    const auto checksum = checksumOf(picture);
    // Held during the encoding too: a second call with the same picture waits, then gets the
    // finished file.
    const std::scoped_lock lock(mutex);
    if (checksum != lastChecksum)
        lastFile = encoded(picture);
    // After a failure the checksum is cleared. No digest equals an empty array, so the next call
    // tries again.
    lastChecksum = lastFile.isEmpty() ? QByteArray() : checksum;
    return lastFile;
}
