/*
 * Settles which model speaks and with which voice, and then tells what of the call that model
 * would ignore. speechOrder turns the arguments into a copy with a fixed model and, where needed,
 * a changed voiceId or voiceDesc; whyUnheard takes that result, not the raw arguments, and answers
 * a refusal text or undefined. Both may read reference nodes from the canvas, and HEARD decides
 * which wishes count as ignored.
 */
import { EMOTION_FROM_VOICE } from "../../../common/models/audio-roles";
import { CLONE_AUDIO_MODEL, DEFAULT_AUDIO_MODEL, SEED_AUDIO_MODEL } from "../../../common/models/catalogue";
import { isMinimaxAudioModel, mediaModelName } from "../../../common/models/catalogue-rules";
import { trimmedText } from "../../../common/values";
import type { AgentContext } from "../types";
import { audioReferences, readReferenceNodes } from "./references";

interface Wishes {
  model?: string;
  voiceId?: string;
  voiceDesc?: string;
  emotion?: string;
  emotionMode?: string;
  speed?: number;
  pitch?: number;
  pitchRate?: number;
  reference_node_ids?: unknown[];
}

/** What is heard of a wish, by the model that speaks. */
const HEARD: Record<string, readonly string[]> = {
  [DEFAULT_AUDIO_MODEL]: ["voiceDesc", "speed"],
  [SEED_AUDIO_MODEL]: ["voiceDesc", "pitch", "pitchRate"],
  [CLONE_AUDIO_MODEL]: ["voiceId"],
};

/**
 * A listing that fails counts as not found, so a connected recording then leaves the model as it
 * was.
 */
const idIn = (voices: Promise<{ id: string }[]>, id: string) =>
  voices.then(
    (list) => list.some((voice) => voice.id === id),
    () => false,
  );

/**
 * Which model speaks, and in whose voice: a cloned one has its own model. A system voice, with whose id no model speaks
 * any more, goes along by its description.
 */
export async function speechOrder<Args extends Wishes>(
  args: Args,
  context: AgentContext,
): Promise<Args & { model: string }> {
  const { mirabo, canvas, audioModelId } = context;
  const named = trimmedText(args.model);
  const wanted = named || audioModelId;
  // A Minimax model, or none at all, gives way to SEED_AUDIO_MODEL.
  const model = wanted && !isMinimaxAudioModel(wanted) ? wanted : SEED_AUDIO_MODEL;
  const wish = trimmedText(args.voiceId);
  if (wish) {
    // Models write a voice's name, too, and ids that they have made up.
    const isMeant = ({ id, name }: { id: string; name: string }) => id === wish || name === wish;
    const system = await mirabo.listMinimaxVoices("all").catch(() => []);
    const voice = system.find(isMeant);
    if (!voice) {
      // A failed listing answers the wish itself, so that a cloned id still gets through; an empty
      // list would turn it into no voice at all.
      const cloned = await mirabo.listAudioVoices().catch(() => [{ id: wish, name: "" }]);
      const speaker = named ? model : CLONE_AUDIO_MODEL;
      // An unknown voice is emptied for the clone model, which whyUnheard then refuses for want of
      // a voice; with another named model it stays, so that whyUnheard can name it.
      const otherwise = speaker === CLONE_AUDIO_MODEL ? "" : wish;
      return { ...args, model: speaker, voiceId: cloned.find(isMeant)?.id ?? otherwise };
    }
    const voiceDesc = [voice.description || voice.name, trimmedText(args.voiceDesc)].filter(Boolean);
    return { ...args, model, voiceId: "", voiceDesc: voiceDesc.join("，") };
  }
  if (trimmedText(args.voiceDesc) || (named && model !== CLONE_AUDIO_MODEL)) return { ...args, model };
  const connected = audioReferences(await readReferenceNodes(args.reference_node_ids, canvas)).voiceId;
  // A recording can carry a voice id that is not in the list of cloned voices, so the id alone
  // does not switch the model. With the clone model already chosen the list is not asked.
  const isCloned =
    connected !== "" && (model === CLONE_AUDIO_MODEL || (await idIn(mirabo.listAudioVoices(), connected)));
  return isCloned ? { ...args, model: CLONE_AUDIO_MODEL, voiceId: connected } : { ...args, model };
}

/** What would be paid for and not be heard; nothing when all of it will. */
export async function whyUnheard(
  order: Wishes & { model: string },
  { canvas }: AgentContext,
): Promise<string | undefined> {
  const { model, voiceId, emotionMode } = order;
  const heard = HEARD[model];
  // A model without an entry in HEARD is never refused here.
  if (!heard) return undefined;
  if (model === CLONE_AUDIO_MODEL && !voiceId)
    return `没有提交，也没有扣费：「${mediaModelName("audio", model)}」要先选择或克隆一个音色。用 audio_voice_op 列出或克隆，把它的 id 写进 voiceId；用户没有要用克隆的音色时，去掉 voiceId，把声音写进 voiceDesc，还是不行就请他在输入框下方换一个语音模型`;
  const sounds =
    model === SEED_AUDIO_MODEL
      ? audioReferences(await readReferenceNodes(order.reference_node_ids, canvas)).audios
      : [];
  // The keys are matched against HEARD and shown in the refusal as they stand. Falsy values are no
  // wish, so pitch 0 passes, and so does speed 1.
  const wishes = {
    参考音频: sounds.length > 0,
    voiceId,
    voiceDesc: order.voiceDesc,
    emotion: order.emotion,
    emotionMode: emotionMode !== EMOTION_FROM_VOICE && emotionMode,
    speed: order.speed !== 1 && order.speed,
    pitch: order.pitch,
    pitchRate: order.pitchRate,
  };
  const unheard = Object.entries(wishes).flatMap(([name, wish]) =>
    wish && !heard.includes(name) ? [name] : [],
  );
  if (unheard.length === 0) return undefined;
  const wayOut = () => {
    if (unheard.includes("voiceId")) return "克隆的音色不要写 model，会用能念它的模型";
    if (model === CLONE_AUDIO_MODEL)
      return "要用这个克隆的音色，就去掉它们，并告诉用户做不到；要换声音、语速或情绪，就去掉 voiceId 和参考音频，写进 voiceDesc";
    if (sounds.length > 0)
      return `用户要的是参考音频里的声音时，请他在输入框下方换成「${mediaModelName("audio", DEFAULT_AUDIO_MODEL)}」，或用 audio_voice_op 克隆它，再把 id 写进 voiceId`;
    return "把想要的声音、语速和情绪写进 voiceDesc，例如 开心的年轻女声，语速偏慢";
  };
  return `没有提交，也没有扣费：「${mediaModelName("audio", model)}」不认 ${unheard.join("、")}，念出来不会有变化。${wayOut()}`;
}
