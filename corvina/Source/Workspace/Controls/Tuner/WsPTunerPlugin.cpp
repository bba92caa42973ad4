/*
 * Polls the tuner at each tick, turns the reading into texts and light levels, and draws them on a
 * mesh. The calculate step places the face when asked to regenerate, refreshes the reference pitch
 * if the setting has changed, and then updates the note, the octave and the lights. Drawing uses
 * the matrix, the strings and the brightness left by that step. The settings observer does no more
 * than raise an atomic flag, so the text itself is changed in the calculate step.
 */
#include "corvina/Source/Workspace/Controls/Tuner/WsPTunerPlugin.h"

#include <QCoreApplication>

#include "corvina/Source/UI/Formatters/WsValueTransformers.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLDeallocHelper.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMeshLoad.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLShaderUtility.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextSingleNoteRender.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "platform/model/application/UserSettings.h"

namespace {

// Indexes m_texts, so the order must match the table in the constructor.
enum TextIndex { NoteName, Octave, NoteTitle, OctaveTitle, Reference };

constexpr char tuningPreference[] = "globalTuning";
constexpr glColor unlit {0.152941F, 0.152941F, 0.152941F, 1};
constexpr glColor inTune {0.235294F, 1, 0.996078F, 1};
constexpr glColor offTune {0.956863F, 0, 0, 1};

QString tr(const char* text) { return QCoreApplication::translate("WsPTunerPlugin", text); }

QString nameOfNote(int note)
{
    // The index is the note number, so 7 gives F sharp, with the sharp sign on a line of its own.
    // Zero and numbers outside the list give the dash.
    static const QStringList names {"-", "C", "C\n♯", "D", "D\n♯", "E", "F", "F\n♯", "G", "G\n♯", "A", "A\n♯", "B"};
    return names.value(note, names.first());
}

template <typename Renderer = WsTextAutoSizing>
std::shared_ptr<WsTextAutoSizing> renderer(const QSizeF& size, int lines = 1)
{
    auto text = std::make_shared<Renderer>(TextureTarget::Texture2D, size, true);
    text->setTextLines(lines);
    return text;
}

glColor mixed(const glColor& dark, const glColor& lit, float share)
{
    return {std::lerp(dark.r, lit.r, share), std::lerp(dark.g, lit.g, share), std::lerp(dark.b, lit.b, share), 1};
}

std::string nameOfLight(int fromMiddle) { return "Light " + std::to_string(fromMiddle); }

}  // namespace

WsPTunerPlugin::WsPTunerPlugin(WsStandardWorkspace& workspace, Source source)
    : m_workspace(workspace),
      m_source(std::move(source)),
      m_texts {{
          {renderer<WsTextSingleNoteRender>({1024, 512}), 0.015F, {0.112, 0.056}},
          {renderer({512, 256}), -0.0275F, {0.065, 0.0325}},
          {renderer({256, 64}), 0.0475F, {0.05, 0.01}},
          {renderer({256, 64}), -0.0475F, {0.05, 0.01}},
          {renderer({256, 128}, 2), -0.07725F, {0.04, 0.02}},
      }}
{
    m_texts[NoteTitle].renderer->setString(tr("Note"));
    m_texts[OctaveTitle].renderer->setString(tr("Octave"));
    // The observation is the last member, so it is destroyed before the flag that its callback
    // sets.
    m_referenceObservation =
        UserSettings::standard().observe(tuningPreference, [this](const auto&) { m_hasNewReference = true; });
}

WsPTunerPlugin::~WsPTunerPlugin()
{
    // The renderers go to the workspace's helper while m_texts still holds them, since the members
    // are destroyed after this body.
    for (const auto& text : m_texts)
        m_workspace.glDeallocHelper()->addAndReleaseObject(text.renderer);
}

// ---- Contents ----

void WsPTunerPlugin::calculateDynamicsWithIntervalTransformMatrixRegenerate(
    double interval, const WsMatrix& transform, bool regenerate)
{
    if (regenerate)
        place(transform);
    // The flag is cleared before the setting is read. A change that arrives in between raises it
    // again and is shown at the next tick, instead of being lost. It starts out true, so the first
    // tick fills in the text.
    if (m_hasNewReference.exchange(false))
        showReference();
    const auto reading = m_source();
    const bool hasNote = reading && reading->note != 0;
    // This must come before the lights advance, because it may reset where their trail starts.
    // Silence is passed on as an empty reading, whatever octave or cents came with it.
    show(hasNote ? *reading : TunerReading());
    // With a tuner but no note the lights fade out; with no tuner they are not advanced and keep
    // their brightness.
    if (reading)
        m_lights.advance(float(interval), hasNote ? std::optional(reading->cents) : std::nullopt);
    m_workspace.enqueueRenderCommand(RIS_REDRAW);
    m_workspace.setNeedsCalculate();
}

void WsPTunerPlugin::show(const TunerReading& reading)
{
    if (reading.note != m_shown.note)
        m_texts[NoteName].renderer->setString(nameOfNote(reading.note));
    // A new note in the same octave keeps its trail from the old position. After a silence or a
    // change of octave the trail starts at the middle light.
    if (reading.note == 0 || reading.octave != m_shown.octave)
        m_lights.startFromMiddle();
    // Octave 0 is a real octave, so comparing numbers is not enough to tell it from silence. The
    // last condition covers the first call: a note in octave 0 would otherwise look unchanged
    // against the initial -1, 0, 0.
    if (reading.octave != m_shown.octave || (reading.note == 0) != (m_shown.note == 0) || m_shown.note < 0)
        m_texts[Octave].renderer->setString(reading.note == 0 ? "-" : QString::number(reading.octave));
    m_shown = reading;
}

void WsPTunerPlugin::showReference()
{
    const int cents = UserSettings::standard().intForKey(tuningPreference);
    m_texts[Reference].renderer->setString("A\n" + WsCentToHertzTransformer::transformedValue(cents).toString());
}

// ---- Drawing ----

void WsPTunerPlugin::place(const WsMatrix& transform)
{
    const auto viewState = m_workspace.viewState();
    const QSizeF view = viewState->viewSize();
    const auto center = m_workspace.glViewSize();
    const auto shorterSide = float(std::min(view.width(), view.height()));
    constexpr float share = 1.25F;
    // Scales the mesh so that a length of measures::tuner::size becomes 1.25 times the shorter
    // side of the view, before the caller's transform applies. The loop below needs the finished
    // matrix to work out texture sizes.
    m_renderMatrix = transform * WsMatrix::translation(float(center.width()), float(center.height()))
        * WsMatrix::scale(shorterSide * share / measures::tuner::size);
    for (const auto& text : m_texts) {
        // Centred sideways, and around the text's own center in height: the note name, at 0.015
        // and 0.056 high, reaches from -0.013 to 0.043.
        const QRectF area({-text.size.width() / 2, text.center - text.size.height() / 2}, text.size);
        text.renderer->setTargetRectTextureSize(
            area, m_workspace.projectSizeToWindowWithSizeWithMatrix(area.size(), m_renderMatrix));
    }
}

void WsPTunerPlugin::draw(GLContext& gl, WsGLRenderer& renderer)
{
    const auto key = m_workspace.contextKey();
    const auto mesh = WsGLMeshLoad::meshForNameWithKey("Tuner", key);
    if (!mesh)
        return;
    drawing::loadMatrix(gl, m_renderMatrix);
    gl.glUseProgram(
        WsGLShaderUtility::shaderUtilityForCGLContextObjWithKey(gl, key)->programForVertProgramNameAndFragProgramName(
            "LambTop", "Lambert"));
    mesh->bindMeshInContext(gl);
    gl.glMaterialfv(GL_FRONT_AND_BACK, GL_DIFFUSE, drawing::grey(0.2F).raw());
    gl.glMaterialf(GL_FRONT_AND_BACK, GL_SHININESS, 8.192F);
    gl.glColor4fv(drawing::grey(0.15F).raw());
    mesh->fastDrawObjectInCGLContextObj("Back Plate", gl);
    {
        // GL_ALWAYS lets the display pass the depth test whatever depth the plate has written. The
        // block keeps the guard from lasting into the lights.
        const drawing::DepthFunction overPlate(gl, GL_ALWAYS);
        mesh->fastDrawObjectInCGLContextObj("Display", gl);
    }

    drawing::useProgram(gl, renderer.shaders.PureColor);
    const auto drawLight = [&](int fromMiddle, const glColor& color) {
        drawing::setPureColor(gl, renderer, color);
        mesh->fastDrawObjectInCGLContextObj(nameOfLight(fromMiddle), gl);
    };
    constexpr int end = int(TunerLights::middle) + 1;
    // The mesh has one more light at either end, -16 and 16, which TunerLights does not cover.
    // They stay unlit.
    for (const int cap : {-end, end})
        drawLight(cap, unlit);
    // Mesh names count from the middle and brightness from the flat end, so light -15 reads entry
    // 0, light 0 entry 15 and light 15 entry 30.
    for (int light = 1 - end; light < end; ++light)
        drawLight(light, mixed(unlit, light == 0 ? inTune : offTune, m_lights.brightness()[size_t(light + end - 1)]));

    // Lasts to the end of the method, so the readout and then the texts cover what was drawn
    // before them, whatever their depth.
    const drawing::Disabled onTop(gl, GL_DEPTH_TEST);
    drawing::setPureColor(gl, renderer, drawing::grey(0.25F));
    mesh->fastDrawObjectInCGLContextObj("Readout", gl);
    mesh->unbindMeshInContext(gl);
    drawing::useProgram(gl, renderer.shaders.PureTexture);
    for (const auto& text : m_texts) {
        text.renderer->updateInContextObj(gl);
        text.renderer->bindAndDrawInContextObj(gl);
    }
}
