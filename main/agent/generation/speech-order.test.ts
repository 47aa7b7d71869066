/*
 * Runs the generate_audio tool against stub voice lists and a stub gateway, so that each case can
 * look at the body that would be sent, the refusal or the card. The helper goes through the tool's
 * steps in their order: refusal, price, then the run with that price. The tables give the call's
 * arguments, the model chosen for the run and what must come out; where a speech is refused, no
 * body may exist.
 */
import { expect, test } from "vitest";
import type { MiraboAudioRequest } from "../../../common/gateway";
import type { ToolArgs } from "../../base/tools/record";
import { speechBody } from "../../gateway/speech-bodies";
import { createToolRegistry } from "../tools";
import type { AgentContext } from "../types";
import { createAudioTool } from "./audio";
import { createCanvas } from "./canvas.fixture";

const [QWEN, CLONE, SEED] = ["qwen-audio-3.1-tts-next", "indextts2-v1", "seed-audio-1.0"];
/**
 * Both recordings carry a voice id, but of the two only v1 is in the stub's list of cloned voices,
 * so voice_77 must not lead to the clone model.
 */
const recordings = [
  { id: "mine", type: "audio", src: "kelvo-media://media/a.mp3", audioVoiceId: "v1" },
  { id: "designed", type: "audio", src: "kelvo-media://media/b.mp3", audioVoiceId: "voice_77" },
];

/** Orders a speech as a run does, and answers what the gateway is sent for it. */
async function order(args: ToolArgs, audioModelId: string, meanwhile = (_: { fails: boolean }) => {}) {
  const canvas = createCanvas(recordings);
  const bodies: any[] = [];
  const synthesizeAudio = async (request: MiraboAudioRequest) => {
    const { model = "", prompt } = request;
    bodies.push(
      speechBody(request, { model, prompt: prompt!, references: [], emotionAudio: undefined }).body,
    );
    return { taskId: "t", pollUrl: "/v1/tasks/t" } as any;
  };
  // An object and not a plain flag, because meanwhile has to make both listings fail after the
  // price has been estimated.
  const voices = { fails: false };
  async function listed<Voice>(...list: Voice[]) {
    if (voices.fails) throw new Error("网络中断");
    return list;
  }
  const context = {
    canvas,
    audioModelId,
    mediaDir: "/media",
    emit: () => undefined,
    mirabo: {
      listAudioVoices: () => listed({ id: "v1", name: "老板" }),
      listMinimaxVoices: () => listed({ id: "gentleman", name: "温润绅士", description: "有磁性的男声" }),
    },
    generation: {
      // A clone costs 9 and the others 2, so that a change of model between estimate and run shows
      // in the price.
      creditsForSpeech: async ({ model }: { model: string }) => (model === CLONE ? 9 : 2),
      audio: createAudioTool({
        gateway: { synthesizeAudio, getTask: async () => ({}) as any },
        generations: { beginSubmit: () => undefined, endSubmit: () => undefined } as any,
      }),
    },
  } as unknown as AgentContext;
  const speak = createToolRegistry().get("generate_audio")!;
  const given = { prompt: "早", ...args };
  const refusal = await speak.whyRefused!(given, context);
  const plannedCredits = await speak.estimateCredits!(given, context);
  meanwhile(voices);
  const answer = refusal ? undefined : await speak.run(given, { ...context, plannedCredits });
  return { refusal, answer, body: bodies[0], card: canvas.writes()[0] };
}

test.each<[string, ToolArgs, string, object]>([
  [
    "a system voice by its description, at its pace",
    { voiceId: "gentleman", speed: 0.7 },
    QWEN!,
    { model: QWEN, input: { voice_desc: "有磁性的男声", rate: 0.7 } },
  ],
  ["a system voice that is called by its name", { voiceId: "温润绅士" }, SEED!, { model: SEED }],
  ["a cloned voice by its own model", { voiceId: "v1" }, QWEN!, { model: CLONE, voice: "v1" }],
  ["a cloned voice that is called by its name", { voiceId: "老板" }, QWEN!, { voice: "v1" }],
  [
    "the voice that was cloned from a connected recording",
    { reference_node_ids: ["mine"] },
    QWEN!,
    { model: CLONE, voice: "v1" },
  ],
  [
    "a voice that was only described like its recording",
    { reference_node_ids: ["designed"] },
    QWEN!,
    { model: QWEN },
  ],
  ["by the model that the call names", { model: SEED, pitch: 3 }, QWEN!, { audio_config: { pitch_rate: 3 } }],
])("speaks %s", async (_, args, chosen, body) => {
  expect(await order(args, chosen)).toMatchObject({ refusal: undefined, body });
});

// The voice v1 alone goes to the clone model, which takes no speed; with a named model it stays
// with that one, which takes no voiceId. The unknown id female is emptied without a named model
// and kept with one, hence two different refusals.
test.each<[ToolArgs, string, string]>([
  [
    { emotion: "happy", pitch: 2 },
    QWEN!,
    "不认 emotion、pitch，念出来不会有变化。把想要的声音、语速和情绪写进 voiceDesc",
  ],
  [{ speed: 0.7 }, SEED!, "不认 speed"],
  [
    { reference_node_ids: ["designed"] },
    SEED!,
    "不认 参考音频，念出来不会有变化。用户要的是参考音频里的声音时",
  ],
  [{ voiceId: "v1", speed: 0.7 }, QWEN!, "就去掉 voiceId"],
  [{ voiceId: "v1", model: QWEN }, QWEN!, "克隆的音色不要写 model"],
  [{ voiceId: "female", model: QWEN }, QWEN!, "不认 voiceId"],
  [{ voiceId: "female" }, QWEN!, "去掉 voiceId，把声音写进 voiceDesc"],
  [{ voiceDesc: "低沉" }, CLONE!, "先选择或克隆一个音色"],
])("what would not be heard is refused before its price: %j with %s", async (args, chosen, why) => {
  const { refusal, body } = await order(args, chosen);
  expect([refusal, body]).toEqual([expect.stringContaining(why), undefined]);
});

test("the card keeps the voice and the pace that were ordered", async () => {
  const { card } = await order({ voiceDesc: "低沉的男声", speed: 0.7 }, QWEN!);
  expect(card).toMatchObject({ modelId: QWEN, audioVoiceDesc: "低沉的男声", audioRate: 0.7 });
});

// With both lists failing, gentleman is no longer found as a system voice and is taken for a
// cloned one: 2 credits were planned for SEED, the clone model would cost 9, so the run must stop
// before a body is made.
test("a speech for which the voices are not known any more is not bought from another model at its price", async () => {
  const { answer, body } = await order({ voiceId: "gentleman" }, SEED!, (voices) => {
    voices.fails = true;
  });
  expect([answer, body]).toEqual([expect.objectContaining({ ok: false, code: "PRICE_CHANGED" }), undefined]);
});
