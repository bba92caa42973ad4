// Turns a short text into a texture on a quad. Any thread can change the text, which lays it out and draws it on that
// thread. The finished picture waits in a mailbox for the draw thread, which never waits for a lock.
//
//     label->setTargetRectTextureSize(rect, pixels);  // the calculate thread
//     label->setString("Cutoff\n2.4 kHz");
//
//     label->updateInContextObj(gl);  // the draw thread
//     label->bindAndDrawInContextObj(gl);
//
// A renderer that has been drawn must be passed to the context's WsGLDeallocHelper when it is no longer needed.
#pragma once

#include <QImage>
#include <atomic>
#include <mutex>
#include <vector>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLResource.h"
#include "corvina/Source/Workspace/Standard/Render/Geometry/WsQuad.h"
#include "corvina/Source/Workspace/Standard/Render/Geometry/glColor.h"
#include "corvina/Source/Workspace/Standard/Render/Text/TextLine.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/PictureMemory.h"

enum class TextureTarget : unsigned {
    Texture2D = 0x0DE1,  // sizes are powers of two, coordinates fractions
    Rectangle = 0x84F5,  // coordinates are pixels
};

class WsCoreTextRenderer : public WsGLResource {
public:
    // White and centred, in the stage's font at 36 pixels.
    WsCoreTextRenderer(TextureTarget target, QSizeF size, bool mipmap = false);
    ~WsCoreTextRenderer() override;

    // ---- Any thread ------------------------------------------------------------------------------------------------

    // Every function locks by itself. Use std::scoped_lock to make several calls atomic.
    void lock() const { m_lock.lock(); }
    void unlock() const { m_lock.unlock(); }

    // Lines end at "\n". A line that is too wide is shortened in the middle. Extremely long texts are cut.
    void setString(const QString& string);
    QString displayString() const;
    // These settings take effect with the next setString(), even if it passes the same text.
    void setFont(const QFont& font);
    virtual void setColor(const QColor& color);
    void setAlignment(TextAlignment alignment);
    void setBackgroundColor(const QColor& color);

    // The text's area in pixels: at least 1 × 1, and scaled down when no texture can be as large. Returns false if out
    // of memory.
    virtual bool setSize(QSizeF size);
    // Sets the size of the text's area, and where the quad is drawn, in the caller's units. Returns true if either has
    // changed.
    bool setTargetRectTextureSize(const QRectF& rect, QSizeF textureSize);
    // The size of the texture in pixels, and the part of it that the text's area takes, in texture coordinates.
    QSizeF size() const;
    QRectF textureRect() const;
    virtual double textHeight() const;

    // ---- The thread that has the context ---------------------------------------------------------------------------

    // Uploads the newest picture with its quad. Returns false when there was nothing new.
    bool updateInContextObj(GLContext& gl);
    // Returns false when there is no picture yet.
    bool bindTextureInContextObj(GLContext& gl) const;
    // With the caller's program and matrix. Draws nothing before the first update.
    void bindAndDrawInContextObj(GLContext& gl);
    // A later update uploads the picture again.
    void freeInContextObj(GLContext& gl) override;

protected:
    using Lines = std::vector<TextLine>;
    enum class VerticalAlignment { Top, Center, Bottom };

    // The steps that derived classes can override. They are called with the lock held.
    virtual void regenerateContexts() {}  // the area has changed
    virtual void regenerateStyle();       // lays the text out and draws it
    virtual Lines modifyStringArray(Lines lines) { return lines; }
    virtual void performRedrawIfNeeded();  // draws the lines as they are
    virtual VerticalAlignment verticalAlignment() const { return VerticalAlignment::Center; }
    virtual void drawTextAtPointWithY(QPainter& painter, double top) const;

    // Changes a setting that takes effect with the next setString().
    template <typename Value>
    void setStyle(Value& setting, const Value& value)
    {
        const std::scoped_lock guard(*this);
        m_stringNeedsSetup |= std::exchange(setting, value) != value;
    }
    void setFontDisplaySize(double size) { m_fontDisplaySize = size; }
    // setSize() without drawing. Returns true if the area has changed.
    bool setAdjustedSize(QSizeF size);
    QSizeF trueLabelAreaSize() const { return m_trueLabelAreaSize; }
    // Below 1 when the area had to be scaled down.
    double areaReduction() const { return m_trueLabelAreaSize.width() / m_requestedSize.width(); }
    const Lines& coreTextLines() const { return m_coreTextLines; }

private:
    struct textureHolder {
        std::vector<QImage> levels;  // the top row first
        WsQuad vertices;
        glColor backingColor;
    };

    double topOfText() const;
    std::vector<QImage> levelsOf(QImage pixels) const;
    WsQuad quad() const;
    void renderTextureInContextObj(GLContext& gl);
    void renderVBOInContextObj(GLContext& gl);

    const TextureTarget m_textureTarget;
    const bool m_autoMipmap;

    mutable std::recursive_mutex m_lock;
    QString m_displayString;
    Lines m_coreTextLines;
    QFont m_font = stageFont();
    double m_fontDisplaySize = 36;
    QColor m_color = Qt::white;
    QColor m_backgroundColor = Qt::transparent;
    TextAlignment m_textAlignment = TextAlignment::Center;
    bool m_stringNeedsSetup = false;
    QSizeF m_requestedSize;
    QSizeF m_trueLabelAreaSize;
    QSize m_labelAreaSize;  // of the texture
    PictureMemory m_memory {PictureMemory::Texts};
    QRectF m_targetRect;
    bool m_hasBitmap = true;  // false if there was no memory for the last picture

    std::atomic<textureHolder*> m_dataPtr = nullptr;  // the mailbox, which owns what waits in it

    std::unique_ptr<textureHolder> m_currentData;
    unsigned m_texID = 0;
    unsigned m_vboID = 0;
};
