// Recording what is heard.
#include <QCoreApplication>

#include "corvina/Source/Controllers/DocumentError.h"
#include "corvina/Source/Mixer/Models/WsMixerModelController.h"
#include "platform/base/Log.h"

namespace {

// TODO(PnRecordStart): record.
bool refuse(DocumentError* error)
{
    if (error)
        error->message = QCoreApplication::translate("WsMixerModelController", "Recording is not possible yet.");
    return false;
}

} // namespace

bool WsMixerModelController::startRecordingOutErrorFromMapping(
    DocumentError* error, const std::shared_ptr<WsParameterMapping>& /*mapping*/)
{
    return satisfied(!isRecording(), "!self.isRecording") && refuse(error);
}

bool WsMixerModelController::stopRecordingOutErrorFromMapping(
    DocumentError* error, const std::shared_ptr<WsParameterMapping>& /*mapping*/)
{
    return satisfied(isRecording(), "self.isRecording") && refuse(error);
}
