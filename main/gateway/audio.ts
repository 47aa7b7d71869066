import { createSpeech, type SpeechOptions } from "./speech";
import { createTranscription, type TranscriptionOptions } from "./transcription";
import { createVoices } from "./voices";

export { publicAudioModels } from "./audio-models";
export { ASR_MAX_SECONDS, ASR_MODEL } from "./transcription";

/** Everything that the gateway does with sound. */
export const createAudio = (options: SpeechOptions & TranscriptionOptions) => ({
  transcribeAudio: createTranscription(options),
  ...createVoices(options),
  ...createSpeech(options),
});
