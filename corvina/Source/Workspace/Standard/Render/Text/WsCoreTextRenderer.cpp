/*
 * Lays a short text out in lines, paints them into an image and brings that to OpenGL as a texture
 * on a quad. A change of text runs through regenerateStyle() to performRedrawIfNeeded(), under the
 * recursive lock, and ends with a new textureHolder in the atomic m_dataPtr. updateInContextObj()
 * takes it out without the lock, uploads it and keeps it in m_currentData. That member and the two
 * GL names are therefore for the thread with the context alone, while the lock guards the text,
 * the style and the sizes.
 */
#include "corvina/Source/Workspace/Standard/Render/Text/WsCoreTextRenderer.h"

#include <QPainter>
#include <QStringTokenizer>
#include <bit>
#include <cmath>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLUtilities.h"
#include "platform/base/Log.h"
#include "platform/ui/GLContext.h"

namespace {

// Together they limit a text to 64 × 512 = 32768 UTF-16 units.
constexpr size_t mostLines = 64;
constexpr qsizetype longestLine = 512;

// Control characters become blanks.
QString printable(QStringView line)
{
    QString text = line.left(longestLine).toString();
    // The cut can split a surrogate pair, whose first half means nothing alone. A text that was
    // cut has 512 units, so back() is valid.
    if (text.size() < line.size() && text.back().isHighSurrogate())
        text.chop(1);
    for (QChar& character : text) {
        const auto category = character.category();
        if (category == QChar::Other_Control || category == QChar::Separator_Line
            || category == QChar::Separator_Paragraph)
            character = ' ';
    }
    return text;
}

// NaN and infinity become 1 as well, so that the divisions and conversions to int that follow are
// defined.
double usableLength(double length) { return std::isfinite(length) ? std::max(length, 1.0) : 1; }

}  // namespace

WsCoreTextRenderer::WsCoreTextRenderer(TextureTarget target, QSizeF size, bool mipmap)
    : m_textureTarget(target), m_autoMipmap(mipmap && target == TextureTarget::Texture2D)
{
    // Doesn't draw: the mailbox stays empty until a later call paints the first picture.
    setAdjustedSize(size);
}

WsCoreTextRenderer::~WsCoreTextRenderer()
{
    // The destructor has no context in which to delete the texture, so freeInContextObj() has to
    // come first.
    if (m_texID != 0)
        logMessage("WsTextRender not properly destroyed before dealloc (%s).", qUtf8Printable(m_displayString));
    // A picture that was never fetched still belongs to the mailbox.
    delete m_dataPtr.load();
}

// ---- Text and style ------------------------------------------------------------------------------------------------

void WsCoreTextRenderer::setString(const QString& string)
{
    const std::scoped_lock guard(*this);
    // The same text is laid out again only if setStyle() has noted a change since the last time.
    if (std::exchange(m_displayString, string) != string || m_stringNeedsSetup)
        regenerateStyle();
}

QString WsCoreTextRenderer::displayString() const
{
    const std::scoped_lock guard(*this);
    return m_displayString;
}

void WsCoreTextRenderer::setFont(const QFont& font)
{
    const std::scoped_lock guard(*this);
    setStyle(m_font, font);
    // Kept apart, since a TextLine ignores the size of its font. The number is used as pixels
    // whatever its unit: 12 points give 12 pixels.
    setStyle(m_fontDisplaySize, font.pointSizeF() > 0 ? font.pointSizeF() : double(font.pixelSize()));
}

// QColor's comparison includes the colour model. In RGB, the same red given as HSV doesn't count
// as a change.
void WsCoreTextRenderer::setColor(const QColor& color) { setStyle(m_color, color.toRgb()); }

void WsCoreTextRenderer::setAlignment(TextAlignment alignment) { setStyle(m_textAlignment, alignment); }

void WsCoreTextRenderer::setBackgroundColor(const QColor& color)
{
    const std::scoped_lock guard(*this);
    const QColor rgb = color.isValid() ? color.toRgb() : QColor(Qt::transparent);
    // Redraws at once, unlike the settings that go through setStyle().
    if (std::exchange(m_backgroundColor, rgb) != rgb)
        regenerateStyle();
}

void WsCoreTextRenderer::regenerateStyle()
{
    m_stringNeedsSetup = false;
    Lines lines;
    // Empty parts are kept, so a blank line takes up its height. Lines after the 64th are dropped.
    for (const QStringView line : qTokenize(m_displayString, u'\n')) {
        if (lines.size() == mostLines)
            break;
        lines.push_back({printable(line), m_font, m_fontDisplaySize, m_color});
    }
    m_coreTextLines = modifyStringArray(std::move(lines));

    const double width = m_labelAreaSize.width();
    // If not even an ellipsis fits, shortening would leave nothing of use, so the lines stay whole
    // and the picture's edge cuts them.
    if (TextLine {QStringLiteral("…"), m_font, m_fontDisplaySize, m_color}.width() < width)
        for (TextLine& line : m_coreTextLines)
            line = line.truncatedTo(width);
    performRedrawIfNeeded();
}

double WsCoreTextRenderer::textHeight() const
{
    const std::scoped_lock guard(*this);
    double height = 0;
    for (const TextLine& line : m_coreTextLines)
        height += line.height();
    return std::ceil(height);
}

// ---- The area ------------------------------------------------------------------------------------------------------

bool WsCoreTextRenderer::setAdjustedSize(QSizeF size)
{
    size = {usableLength(size.width()), usableLength(size.height())};
    // Compares what was asked for, not the reduced size, so repeating a request that was scaled
    // down changes nothing. The first call always passes, as a new QSizeF is -1 × -1.
    if (std::exchange(m_requestedSize, size) == size)
        return false;

    m_memory.setSize(0);
    const double limit = PictureMemory::longestSide(PictureMemory::Texts);
    // One factor for both sides keeps the proportions: with a limit of 4096, 8192 × 1024 would
    // become 4096 × 512. The clamp then lifts a very thin side back to 1.
    size *= std::min(1.0, limit / std::max(size.width(), size.height()));
    m_trueLabelAreaSize = {std::clamp(size.width(), 1.0, limit), std::clamp(size.height(), 1.0, limit)};
    // Rounds up, so that the texture holds the whole area. 100 × 30 becomes 128 × 32 for a
    // Texture2D and stays 100 × 30 for a Rectangle.
    const auto textureLength = [&](double length) {
        const auto pixels = unsigned(std::ceil(length));
        return int(m_textureTarget == TextureTarget::Texture2D ? std::bit_ceil(pixels) : pixels);
    };
    m_labelAreaSize = {textureLength(m_trueLabelAreaSize.width()), textureLength(m_trueLabelAreaSize.height())};
    constexpr qint64 bytesOfPixel = 2 * 4;  // in the texture, and in the picture from which it is made again
    // 128 × 32 pixels count as 32768 bytes. The 64-bit factor stands first, so the whole product
    // is computed in 64 bits.
    m_memory.setSize(bytesOfPixel * m_labelAreaSize.width() * m_labelAreaSize.height());
    return true;
}

bool WsCoreTextRenderer::setSize(QSizeF size)
{
    const std::scoped_lock guard(*this);
    if (setAdjustedSize(size)) {
        regenerateContexts();
        performRedrawIfNeeded();
    }
    // If the size is unchanged, this is the result of the last drawing.
    return m_hasBitmap;
}

bool WsCoreTextRenderer::setTargetRectTextureSize(const QRectF& rect, QSizeF textureSize)
{
    const std::scoped_lock guard(*this);
    // Stored before setSize(), whose redraw already takes the new place into its quad. A move
    // alone needs a redraw too, because a quad reaches the draw thread only together with a
    // picture.
    const bool hasMoved = std::exchange(m_targetRect, rect) != rect;
    const QSizeF oldSize = m_requestedSize;
    setSize(textureSize);
    if (m_requestedSize != oldSize)
        return true;
    if (hasMoved)
        performRedrawIfNeeded();
    return hasMoved;
}

QSizeF WsCoreTextRenderer::size() const
{
    const std::scoped_lock guard(*this);
    return m_labelAreaSize;
}

QRectF WsCoreTextRenderer::textureRect() const
{
    const std::scoped_lock guard(*this);
    if (m_textureTarget == TextureTarget::Rectangle)
        return {{0, 0}, m_trueLabelAreaSize};
    // The area is at the bottom left of the texture, where topOfText() puts it. For 100 × 30 in
    // 128 × 32, the result is x 0, y 0.0625, width 0.78125 and height 0.9375.
    const double height = m_trueLabelAreaSize.height() / m_labelAreaSize.height();
    return {0, 1 - height, m_trueLabelAreaSize.width() / m_labelAreaSize.width(), height};
}

WsQuad WsCoreTextRenderer::quad() const
{
    // The picture's rows run downwards, and so does t.
    const QRectF place = m_targetRect, texture = textureRect();
    const auto corner = [](qreal x, qreal y, qreal s, qreal t) {
        return WsQuadVertex {float(x), float(y), float(s), float(t)};
    };
    const qreal low = place.y(), high = place.y() + place.height();
    // The lowest y gets the picture's last row. The corners go round the quad, starting at the
    // right end of that row.
    return {corner(place.right(), low, texture.right(), texture.bottom()),
        corner(place.right(), high, texture.right(), texture.top()),
        corner(place.left(), high, texture.left(), texture.top()),
        corner(place.left(), low, texture.left(), texture.bottom())};
}

// ---- The picture ---------------------------------------------------------------------------------------------------

void WsCoreTextRenderer::performRedrawIfNeeded()
{
    QImage pixels(m_labelAreaSize, QImage::Format_ARGB32_Premultiplied);
    m_hasBitmap = !pixels.isNull();
    // The mailbox isn't touched, so an earlier picture stays in use.
    if (!m_hasBitmap) {
        logText("Memory not allocated!");
        return;
    }
    pixels.fill(m_backgroundColor);
    {
        // The block ends the painter before the image is moved away below.
        QPainter painter(&pixels);
        painter.setRenderHints(QPainter::Antialiasing | QPainter::TextAntialiasing);
        drawTextAtPointWithY(painter, topOfText());
    }
    // The border has to match the pixels, which are premultiplied: white at half opacity becomes
    // 0.5 in all four channels.
    const glColor back = glColor::from(m_backgroundColor);
    const glColor premultiplied {back.r * back.a, back.g * back.a, back.b * back.a, back.a};
    // Replaces a picture that the draw thread hasn't fetched, and deletes it. As both sides
    // exchange the pointer, each picture has one owner.
    delete m_dataPtr.exchange(new textureHolder {levelsOf(std::move(pixels)), quad(), premultiplied});
}

// Not computed by OpenGL: without a graphics card, that would take the draw thread half a frame.
std::vector<QImage> WsCoreTextRenderer::levelsOf(QImage pixels) const
{
    std::vector<QImage> levels {std::move(pixels)};
    // Down to 1 × 1, since a mipmap filter needs the complete chain. 128 × 32 gives eight levels,
    // and the shorter side stays at 1 once it gets there.
    while (m_autoMipmap && std::max(levels.back().width(), levels.back().height()) > 1) {
        const QSize half = (levels.back().size() / 2).expandedTo({1, 1});
        levels.push_back(levels.back().scaled(half, Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
    }
    return levels;
}

double WsCoreTextRenderer::topOfText() const
{
    // The rows above the area: 2 for a height of 30 in a texture of 32. If the text is taller than
    // the area, room is negative, and centred text sticks out equally at both ends.
    const double topOfArea = m_labelAreaSize.height() - std::ceil(m_trueLabelAreaSize.height());
    const double room = m_trueLabelAreaSize.height() - textHeight();
    switch (verticalAlignment()) {
    case VerticalAlignment::Top: return topOfArea;
    case VerticalAlignment::Center: return topOfArea + room / 2;
    case VerticalAlignment::Bottom: break;
    }
    return topOfArea + room;
}

void WsCoreTextRenderer::drawTextAtPointWithY(QPainter& painter, double top) const
{
    // The share of a line's free room that goes to its left: a centred line of 60 in an area of
    // 100 starts at 20. Justified text is drawn like left-aligned text.
    const double flush = m_textAlignment == TextAlignment::Right ? 1
        : m_textAlignment == TextAlignment::Center               ? 0.5
                                                                 : 0;
    for (const TextLine& line : m_coreTextLines) {
        line.draw(painter, (m_trueLabelAreaSize.width() - line.width()) * flush, top);
        top += line.height();
    }
}

// ---- In the context ------------------------------------------------------------------------------------------------

bool WsCoreTextRenderer::updateInContextObj(GLContext& gl)
{
    // With nothing new in the mailbox, the kept picture is uploaded again if freeInContextObj()
    // has deleted the texture.
    if (auto* newest = m_dataPtr.exchange(nullptr))
        m_currentData.reset(newest);
    else if (m_texID != 0 || !m_currentData)
        return false;
    renderTextureInContextObj(gl);
    renderVBOInContextObj(gl);
    return true;
}

void WsCoreTextRenderer::renderTextureInContextObj(GLContext& gl)
{
    const auto target = GLenum(m_textureTarget);
    // These parameters belong to the texture object, so they are set once. The border colour below
    // can change with every picture.
    if (m_texID == 0) {
        gl.glGenTextures(1, &m_texID);
        gl.glBindTexture(target, m_texID);
        gl.glTexParameteri(target, GL_TEXTURE_MIN_FILTER, m_autoMipmap ? GL_LINEAR_MIPMAP_LINEAR : GL_LINEAR);
        gl.glTexParameteri(target, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
        // Zone names are drawn with coordinates beyond the texture, over which a letter at its edge would smear.
        gl.glTexParameteri(target, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_BORDER);
        gl.glTexParameteri(target, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_BORDER);
        if (m_autoMipmap && WsGLHasExtension(gl, "GL_EXT_texture_filter_anisotropic"))
            gl.glTexParameterf(target, GL_TEXTURE_MAX_ANISOTROPY_EXT, 2);
    }
    gl.glBindTexture(target, m_texID);
    gl.glTexParameterfv(target, GL_TEXTURE_BORDER_COLOR, m_currentData->backingColor.raw());
    // This pair of format and type reads each pixel as one 32-bit number, as QImage stores ARGB32,
    // so it fits either byte order.
    for (GLint level = 0; const QImage& pixels : m_currentData->levels)
        gl.glTexImage2D(target, level++, GL_RGBA, pixels.width(), pixels.height(), 0, GL_BGRA,
            GL_UNSIGNED_INT_8_8_8_8_REV, pixels.constBits());
}

void WsCoreTextRenderer::renderVBOInContextObj(GLContext& gl)
{
    if (m_vboID == 0)
        gl.glGenBuffers(1, &m_vboID);
    WsGLUploadQuads(gl, m_vboID, m_currentData->vertices, GL_STREAM_DRAW);
}

bool WsCoreTextRenderer::bindTextureInContextObj(GLContext& gl) const
{
    gl.glBindTexture(GLenum(m_textureTarget), m_texID);
    return m_texID != 0;
}

void WsCoreTextRenderer::bindAndDrawInContextObj(GLContext& gl)
{
    // The first upload has to come from updateInContextObj(), also after freeInContextObj(). From
    // then on, drawing fetches new pictures by itself.
    if (m_vboID == 0)
        return;
    updateInContextObj(gl);
    bindTextureInContextObj(gl);
    WsGLDrawQuad(gl, m_vboID);
}

void WsCoreTextRenderer::freeInContextObj(GLContext& gl)
{
    // The buffer is made right after the texture, so one test covers both. m_currentData stays for
    // a later upload.
    if (m_texID == 0)
        return;
    gl.glDeleteTextures(1, &m_texID);
    gl.glDeleteBuffers(1, &m_vboID);
    m_texID = m_vboID = 0;
}
