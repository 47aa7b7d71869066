import { type FieldsOf, kept, unlessEmpty } from "../node-fields";
import { asNumber } from "../values";

/**
 * The generation fields that every media node of the canvas carries. They are optional because stored projects and
 * planners leave many of them out; `ensureGeneration` fills them.
 */
export const generationSettings = {
  modelId: kept<string>({ isRead: true, take: unlessEmpty }),
  model: kept<string>({ isRead: true, take: unlessEmpty }),
  prompt: kept<string>({ take: String, mayChange: true }),
  count: kept<number>(),
  params: kept<string>(),
  /** The chat model that rewrites its prompt. */
  optimizeModel: kept<string>(),

  imageRatio: kept<string>(),
  imageTier: kept<string>(),
  imageQuality: kept<string>(),
  imageBackground: kept<string>(),
  imageSize: kept<string>(),

  videoSeconds: kept<number>(),
  videoOrientation: kept<string>(),
  videoTier: kept<string>(),
  videoRatio: kept<string>(),
  /** The user has chosen the shape, be it the usual one. */
  videoShapeChosen: kept<boolean>(),
  videoResolution: kept<string>(),
  videoStyleMode: kept<number>(),
  videoSeed: kept<number | "">(),
  videoRefOrder: kept<string[]>(),
  videoAudioOrder: kept<string[]>(),
  videoVideoOrder: kept<string[]>(),
  videoSubjectToReplace: kept<string>({ isRead: true, take: String }),
  allowRefOverrun: kept<boolean>(),

  audioFormat: kept<string>(),
  audioSampleRate: kept<number>(),
  audioEmotionMode: kept<string>(),
  audioVoiceId: kept<string>({ isRead: true, take: String }),
  audioVoiceDesc: kept<string>({ take: String }),
  audioVoiceName: kept<string>(),
  audioVoiceReferenceId: kept<string>(),
  audioVoiceCandidateId: kept<string>(),
  audioEmotionReferenceId: kept<string>(),
  generatedVoiceId: kept<string>(),
  audioChannels: kept<number>(),
  audioVolume: kept<number>(),
  audioRate: kept<number>({ take: asNumber }),
  audioPitch: kept<number>({ take: asNumber }),
  audioBitRate: kept<number>(),
  audioQuality: kept<number>(),
  audioSeed: kept<number | string>(),
  audioEnableCbr: kept<boolean>(),
  audioEnableAigcTag: kept<boolean>(),
  audioEmotion: kept<string>(),
  audioEmotionVector: kept<Record<string, number>>(),
  audioLanguage: kept<string>(),
  audioMinimaxBitrate: kept<number>(),
  audioMinimaxVol: kept<number>(),
};

export interface GenerationSettings extends FieldsOf<typeof generationSettings> {}
