#include "corvina/Source/Workspace/Standard/Render/Texture/DecodePicture.h"

#include <openjpeg.h>

#include <QBuffer>
#include <QImageReader>
#include <QThreadPool>
#include <algorithm>
#include <memory>
#include <span>

#include "corvina/Source/Workspace/Standard/Render/Texture/JPEG2000Cost.h"
#include "platform/model/application/PictureFormats.h"

namespace {

using Stream = std::unique_ptr<opj_stream_t, decltype(&opj_stream_destroy)>;

Stream streamFrom(QBuffer& file)
{
    Stream stream(opj_stream_default_create(OPJ_TRUE), opj_stream_destroy);
    opj_stream_set_user_data(stream.get(), &file, nullptr);
    opj_stream_set_user_data_length(stream.get(), OPJ_UINT64(file.size()));
    opj_stream_set_read_function(stream.get(), [](void* bytes, OPJ_SIZE_T count, void* from) {
        const auto read = static_cast<QBuffer*>(from)->read(static_cast<char*>(bytes), qint64(count));
        return OPJ_SIZE_T(read > 0 ? read : -1);
    });
    opj_stream_set_skip_function(stream.get(), [](OPJ_OFF_T count, void* from) -> OPJ_OFF_T {
        const auto skipped = static_cast<QBuffer*>(from)->skip(count);
        return skipped > 0 ? skipped : -1;
    });
    opj_stream_set_seek_function(stream.get(), [](OPJ_OFF_T position, void* from) -> OPJ_BOOL {
        auto& buffer = *static_cast<QBuffer*>(from);
        return position >= 0 && position <= buffer.size() && buffer.seek(position);
    });
    return stream;
}

// Grey or three colours, each with or without alpha. A component may have fewer samples than the first.
QImage imageOfComponents(std::span<const opj_image_comp_t> components, bool isYCC)
{
    const auto isUsable = [](const auto& part) {
        return part.data && part.w && part.h && part.prec && part.prec <= 24;
    };
    if (components.empty() || components.size() > 4 || !std::ranges::all_of(components, isUsable))
        return {};
    QImage image(int(components[0].w), int(components[0].h), QImage::Format_ARGB32);
    const bool hasColor = components.size() >= 3, hasAlpha = components.size() % 2 == 0;
    const auto byte = [](double value) { return int(std::clamp(value + 0.5, 0.0, 255.0)); };
    for (int y = 0; y < image.height(); ++y) {
        auto* row = reinterpret_cast<QRgb*>(image.scanLine(y));
        for (int x = 0; x < image.width(); ++x) {
            const auto sample = [&](size_t index) {
                const auto& part = components[index];
                const auto at = size_t(y) * part.h / components[0].h * part.w + size_t(x) * part.w / components[0].w;
                return (double(part.data[at]) + (part.sgnd ? 1 << (part.prec - 1) : 0)) * 255 / ((1 << part.prec) - 1);
            };
            const double a = sample(0), b = hasColor ? sample(1) : a, c = hasColor ? sample(2) : a;
            const int alpha = hasAlpha ? byte(sample(components.size() - 1)) : 255;
            row[x] = isYCC && hasColor ? qRgba(byte(a + 1.402 * (c - 128)),
                         byte(a - 0.344 * (b - 128) - 0.714 * (c - 128)), byte(a + 1.772 * (b - 128)), alpha)
                                       : qRgba(byte(a), byte(b), byte(c), alpha);
        }
    }
    return image;
}

// How often to halve the picture while it is read, so that it takes no more memory than allowed, and is not much larger
// than asked for. -1 if it would still be too large.
int timesToHalve(opj_codec_t& codec, const opj_image_t& picture, int longestSide)
{
    auto* info = opj_get_cstr_info(&codec);
    const auto* components = info ? info->m_default_tile_info.tccp_info : nullptr;
    const int most = components ? int(components->numresolutions) - 1 : 0;
    opj_destroy_cstr_info(&info);
    constexpr double bytesOfSample = 12;  // it is held up to three times
    double megabytes = 0;
    int side = 0;
    for (const auto& part : std::span(picture.comps, picture.numcomps)) {
        megabytes += bytesOfSample * part.w * part.h / (1 << 20);
        side = std::max({side, int(part.w), int(part.h)});
    }
    int times = 0;
    for (; times < most && (megabytes > QImageReader::allocationLimit() || side / 2 >= longestSide); ++times) {
        megabytes /= 4;
        side /= 2;
    }
    return megabytes > QImageReader::allocationLimit() ? -1 : times;
}

QImage decodeJPEG2000(QBuffer& file, int longestSide)
{
    const auto& bytes = file.data();
    if (!isCheapJPEG2000({reinterpret_cast<const uint8_t*>(bytes.data()), size_t(bytes.size())}))
        return {};
    const auto stream = streamFrom(file);
    const std::unique_ptr<opj_codec_t, decltype(&opj_destroy_codec)> codec(
        opj_create_decompress(OPJ_CODEC_JP2), opj_destroy_codec);
    opj_dparameters_t parameters;
    opj_set_default_decoder_parameters(&parameters);
    opj_image_t* header = nullptr;
    const bool hasHeader =
        opj_setup_decoder(codec.get(), &parameters) && opj_read_header(stream.get(), codec.get(), &header);
    const std::unique_ptr<opj_image_t, decltype(&opj_image_destroy)> picture(header, opj_image_destroy);
    if (!hasHeader || !picture || picture->numcomps > 4)
        return {};
    const int halvings = timesToHalve(*codec, *picture, longestSide);
    if (halvings < 0 || !opj_set_decoded_resolution_factor(codec.get(), OPJ_UINT32(halvings))
        || !opj_decode(codec.get(), stream.get(), picture.get()))
        return {};
    return imageOfComponents({picture->comps, picture->numcomps}, picture->color_space == OPJ_CLRSPC_SYCC);
}

QSize fitted(const QSize& size, int longestSide)
{
    if (std::max(size.width(), size.height()) <= longestSide)
        return size;
    return size.scaled(longestSide, longestSide, Qt::KeepAspectRatio).expandedTo({1, 1});
}

QImage decodeByQt(QBuffer& file, int longestSide)
{
    QImageReader reader(&file);
    if (!hasPictureFormat(reader))
        return {};
    reader.setAutoTransform(true);
    const QSize size = reader.size();
    // That of a damaged file is invalid, and its format undefined.
    if (fitted(size, longestSide) == size)
        return reader.read();
    // Qt scales pictures with a palette without their transparency, and those with one bit per pixel without colors.
    const auto format = reader.imageFormat();
    if (format == QImage::Format_Indexed8 || format == QImage::Format_Mono || format == QImage::Format_MonoLSB)
        return reader.read();
    // For most formats, Qt applies its memory limit only to the scaled result, so the source is limited here.
    constexpr qint64 mostPixels = 128 << 20;
    if (qint64(size.width()) * size.height() > mostPixels)
        return {};
    reader.setScaledSize(fitted(size, longestSide));
    return reader.read();
}

}  // namespace

QImage decodePicture(const QByteArray& data, int longestSide)
{
    // Qt reads PNGs with 16 bits per color whole, with 8 bytes per pixel: enough for 32 megapixels.
    constexpr int mostMegabytes = 256;
    [[maybe_unused]] static const bool isSet = (QImageReader::setAllocationLimit(mostMegabytes), true);
    QBuffer file;
    file.setData(data);
    file.open(QIODevice::ReadOnly);
    const auto image = data.mid(4, 4) == "jP  " ? decodeJPEG2000(file, longestSide) : decodeByQt(file, longestSide);
    const auto size = fitted(image.size(), longestSide);
    if (size == image.size())
        return image;
    return image.convertToFormat(QImage::Format_ARGB32_Premultiplied)
        .scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
}

QThreadPool& picturePool()
{
    static QThreadPool pool;
    // Each may take some hundred megabytes.
    constexpr int mostAtOnce = 4;
    [[maybe_unused]] static const bool isLimited =
        (pool.setMaxThreadCount(std::min(pool.maxThreadCount(), mostAtOnce)), true);
    // At the end, the program waits for the pictures that are just being decoded, while all that they use still exists.
    [[maybe_unused]] static const bool isEnded = (qAddPostRoutine([] {
        pool.clear();
        pool.waitForDone();
    }),
        true);
    return pool;
}
