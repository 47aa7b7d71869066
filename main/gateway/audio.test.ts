/*
 * Runs speech, transcription and voice calls against a scripted gateway and checks both what is
 * sent and what comes back. Such a test hands startGeneration a handler that answers requests,
 * then reads the recorded posts, paths or ledger. Expected failures are caught as values and
 * matched by message, code or hint. Request bodies, reference data, transcripts and the model list
 * are also tested directly, without a gateway.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { publicAudioModels } from "./audio-models";
import { resolveAudioData } from "./audio-references";
import type { Received } from "./gateway.fixture";
import { failure, startGeneration } from "./generation.fixture";
import { speechBody } from "./speech-bodies";
import { normalizeTranscription } from "./transcription";

const POLL = "/v1/audio/tasks/t1?sig=1";
const SUBMITTED = { task_id: "t1", poll_url: POLL, mirabo: { reserved_credits: 2 } };
const sound = (text: string) => `data:audio/mpeg;base64,${Buffer.from(text).toString("base64")}`;

test("speech is submitted once, followed at its address, and saved with the format asked for", async () => {
  let task: object = { state: "running" };
  const { synthesizeAudio, getAudioTask, posts, ledger, gateway, ...core } = await startGeneration(
    ({ method, path }) => {
      if (method === "POST") return { body: SUBMITTED };
      return path === POLL ? { body: { task: { id: "t1", ...task } } } : { body: "song" };
    },
    ["k1", "k2"],
  );
  const client = { nodeId: "n1" };
  const request = { prompt: "你好", format: "mp3", references: [{ audioData: sound("voice") }], client };
  expect(await synthesizeAudio(request)).toMatchObject({
    taskId: "t1",
    pollUrl: POLL,
    state: "queued",
    reserved: 2,
  });
  expect(posts()).toHaveLength(1);
  expect(posts()[0].body).toEqual({
    model: "qwen-audio-3.1-tts-next",
    input: {
      text_prompt: "你好",
      format: "mp3",
      sample_rate: 24000,
      channels: 1,
      references: [{ audio_data: sound("voice") }],
    },
  });
  expect(ledger).toMatchObject([{ kind: "audio", taskKey: "t1", pollUrl: POLL, seconds: null, client }]);

  const polls = () => gateway.paths().filter((path) => path.startsWith("GET /v1/audio"));
  // Two polls of one address in flight share a single request: both calls yield the very same
  // object, and only one GET is recorded.
  const [first, second] = await Promise.all([getAudioTask(POLL), getAudioTask(POLL, { source: "watch" })]);
  expect(first).toBe(second);
  expect(first).toMatchObject({ state: "running", files: [] });
  expect(polls()).toEqual([`GET ${POLL}`]);
  expect(core.config.lastTaskTouch("t1")).not.toBeNull();

  // The handler reads this variable at each poll, so the assignment moves the task on. The
  // finished reply has `status` with a capital letter where the running one had `state`; both have
  // to be understood. Its audio address has no extension, so the .mp3 of the saved name cannot
  // come from there.
  task = {
    status: "Succeeded",
    cost: { credits: 2 },
    output: { audio_url: `${gateway.url}/result`, duration_sec: 3 },
  };
  const done = await getAudioTask(POLL);
  expect(done).toMatchObject({ state: "succeeded", credits: 2, durationSec: 3, files: [{ kind: "audio" }] });
  expect(done.files[0].name).toMatch(/^audio-.*\.mp3$/);
  expect(readFileSync(done.files[0].filePath, "utf8")).toBe("song");
  expect((await getAudioTask(POLL)).files).toEqual(done.files);
});

// Failure details, inline sound and an empty success in turn. The word inline has six letters,
// hence 6 bytes; a finished task without sound is an error rather than an empty list of files.
test.each([
  [{ state: "failed", error: { msg: "嗓子坏了" } }, { error: { message: "嗓子坏了", code: null } }],
  [{ state: "succeeded", output: { format: "ogg", audio_data: sound("inline") } }, { files: [{ bytes: 6 }] }],
  [{ state: "completed", output: {} }, { code: "EMPTY_RESULT" }],
])("a task that answers %o", async (body, expected) => {
  const { getAudioTask } = await startGeneration(() => ({ body }));
  expect(await getAudioTask("audio/tasks/1").catch((error) => error)).toMatchObject(expected);
});

test("a key is never sent to a poll address elsewhere", async () => {
  const { getAudioTask, gateway } = await startGeneration(() => ({}));
  // A full address on another host, one that inherits the scheme, and one that cannot be parsed.
  // The count at the end proves that they are refused before a request leaves.
  for (const address of ["https://elsewhere.test/v1/x", "//elsewhere.test/x", "http://"]) {
    expect(await failure(getAudioTask(address))).toMatchObject({ message: "音频任务查询地址无效" });
  }
  expect(await failure(getAudioTask(" "))).toMatchObject({ message: "音频任务缺少查询地址" });
  expect(gateway.received).toHaveLength(0);
});

// The last column spells the keys in the order they were used. A 401 lets key b try, giving `ab`;
// a 500 may already have been billed, so b is not asked; a 204 is a success status with no task in
// it and also ends the matter.
test.each([
  ["the next key serves", { a: 401, b: 200 }, undefined, "ab"],
  ["a failure that may be paid is final", { a: 500, b: 200 }, { status: 500 }, "a"],
  ["success without a task is a failure", { a: 204, b: 200 }, { code: "GATEWAY_BAD_RESPONSE" }, "a"],
])("keys: %s", async (_, answers: Record<string, number>, expected, asked) => {
  const { synthesizeAudio, posts, ledger } = await startGeneration(
    ({ key }: Received) => ({ status: answers[key], body: answers[key] === 200 ? { poll_url: POLL } : "" }),
    Object.keys(answers),
  );
  const outcome = await synthesizeAudio({ prompt: "你好" }).catch((error) => error);
  expect(outcome).toMatchObject(expected ?? { pollUrl: POLL, taskId: "" });
  expect(
    posts()
      .map(({ key }) => key)
      .join(""),
  ).toBe(asked);
  expect(ledger).toHaveLength(expected ? 0 : 1);
});

// The long prompt is one character over the limit of 2048. The last two rows show that references
// are resolved before the submission, so a bad one costs nothing.
test.each([
  [{ prompt: " " }, "音频描述或文本不能为空"],
  [{ prompt: "x", model: "unknown" }, "当前音频模型未接入"],
  [{ prompt: "x".repeat(2049), model: "indextts2-v1" }, "音频文本不能超过 2048 字"],
  [{ prompt: "x", model: "indextts2-v1" }, "先选择或克隆一个音色"],
  [{ prompt: "x", model: "seed-audio-1.0" }, "该音频模型尚未接入账户额度，请选择其他音频模型"],
  [{ prompt: "x", model: "speech-2.8-hd" }, "请输入角色音色描述，或选择一个系统/已生成的 MiniMax 音色"],
  [{ prompt: "x", references: [{ audioData: "https://x.test/a.mp3" }] }, "请先下载并上传参考音频文件"],
  [{ prompt: "x", references: [{ audioData: "/gone.mp3" }] }, "无法读取参考音频文件"],
])("%o is refused before anything is sent", async (request, message) => {
  const { synthesizeAudio, posts } = await startGeneration(() => ({ body: [] }));
  expect(await failure(synthesizeAudio(request))).toMatchObject({ message });
  expect(posts()).toHaveLength(0);
});

/**
 * Builds a body directly, past the checks that synthesizeAudio makes, which is why a model refused
 * there can still be examined here.
 */
const body = (model: string, request: object, prompt = "你好") =>
  speechBody({ prompt, ...request }, { model, prompt, references: [], emotionAudio: undefined }).body as any;

test("each model family gets its own form", () => {
  // Here `ogg` gives way to wav, while the bit rate and the empty seed are left out instead of
  // being sent.
  const qwen = body("qwen-audio-3.1-tts-next", { format: "ogg", bit_rate: 9, volume: 5, seed: "" });
  expect(qwen.input).toEqual({
    text_prompt: "你好",
    format: "wav",
    sample_rate: 24000,
    channels: 1,
    volume: 5,
  });

  // Pitch is brought to a whole number no higher than 12: 20 becomes 12 and -3.6 becomes -4. The
  // voice description goes before the text, but not in the second case, where the prompt 你好
  // already contains 你.
  const seed = (request: object, prompt?: string) => body("seed-audio-1.0", request, prompt);
  expect(seed({ voiceDesc: "老人", pitch: 20 }, "“你好”")).toMatchObject({
    text_prompt: "老人 说：“你好”",
    audio_config: { format: "mp3", sample_rate: 48000, pitch_rate: 12 },
  });
  expect(seed({ voiceDesc: "你", pitch: -3.6 })).toMatchObject({
    text_prompt: "你好",
    audio_config: { pitch_rate: -4 },
  });

  expect(
    body("speech-2.8-hd", { voiceId: "v", pitch: 0, emotion: " Happy ", format: "wav", bitrate: 1 }),
  ).toEqual({
    model: "speech-2.8-hd",
    input: "你好",
    voice_id: "v",
    format: "wav",
    channels: 1,
    emotion: "happy",
  });
  expect(() => body("speech-2.8-hd", { voiceId: "v", voiceDesc: "d" })).toThrow("请二选一");
  expect(body("indextts2-v1", { voiceId: "v" })).toMatchObject({
    voice: "v",
    emo_method: "与音色参考音频相同",
  });
});

test("a recording travels as its bytes, up to 20 MB", async () => {
  // At 132 characters the bare base64 passes the 128 mark and counts as sound; at 100 it is taken
  // for a path, which is not absolute and so names no file.
  const base64 = "A".repeat(132);
  expect(await resolveAudioData(`${base64}\n`, "/")).toBe(`data:audio/wav;base64,${base64}`);
  expect(await failure(resolveAudioData("A".repeat(100), "/"))).toMatchObject({
    code: "AUDIO_REFERENCE_NOT_FOUND",
  });
  // 28 Mi characters decode to 21 MiB, which is over the limit of 20.
  const long = `data:audio/wav;base64,${"A".repeat(28 * 1024 * 1024)}`;
  expect(await failure(resolveAudioData(long, "/"))).toMatchObject({ code: "AUDIO_REFERENCE_TOO_LARGE" });
});

test("a transcription comes in seconds, each word in the segment that it falls into", () => {
  // Times come in milliseconds and leave as seconds with two decimals: 2005 becomes 2.01. Blank
  // segments and words are dropped, so the duration is 2.6 from the last word and not 3 from the
  // blank segment.
  const answer = {
    text: " 你好 世界 ",
    segments: [
      { start: 0, end: 1000, text: "你好" },
      { start_ms: 1000, end_ms: 2005, text: "世界" },
      { start: 3000, end: 3000, text: " " },
    ],
    words: [
      { start: 100, end: 900, text: "你好", prob: 0 },
      { start: 1500, end: 1400, word: "世界", prob: 0.5 },
      { start: 2500, end: 2600, text: "！" },
      { start: 0, end: 1, text: "" },
    ],
  };
  const hello = { start: 0.1, end: 0.9, word: "你好", prob: 1 };
  // The word is said to end at 1400, before its start, so its end is raised to 1.5.
  const world = { start: 1.5, end: 1.5, word: "世界", prob: 0.5 };
  // The mark at 2.5 lies past the last kept segment, so it stays only in the flat word list.
  expect(normalizeTranscription(answer)).toEqual({
    text: "你好 世界",
    duration: 2.6,
    segments: [
      { start: 0, end: 1, text: "你好", words: [hello] },
      { start: 1, end: 2.01, text: "世界", words: [world] },
    ],
    words: [hello, world, { start: 2.5, end: 2.6, word: "！", prob: 1 }],
  });
  expect(normalizeTranscription(null)).toEqual({ text: "", duration: 0, segments: [], words: [] });
});

// Readable JSON with empty text or no segments means that nothing was said. A cut-off or HTML
// reply proves nothing about the sound and may have been billed, so it must fail with a bar on
// repeating the request.
test.each([
  ['{"text":"你好","segm', false],
  ["<html>登录</html>", false],
  [{ text: "" }, true],
  [{ segments: [] }, true],
])("a transcription answered with %j is silence: %s", async (body, isSilence) => {
  const { transcribeAudio } = await startGeneration(() => ({ body }));
  const heard = await transcribeAudio({ audioBase64: sound("say") }).catch((error) => error);
  const failed = { hint: expect.stringContaining("可能已经生成并计费"), noRetrySameRequest: true };
  expect(heard).toMatchObject(isSilence ? { text: "", segments: [] } : failed);
});

test("a transcription is sent once, and never on the quota of an account that was left", async () => {
  const user = { username: "ann" };
  const { transcribeAudio, config, posts } = await startGeneration(
    () => ({ body: { text: "好", duration_ms: 1234, elapsed_ms: 5, mirabo: { billed_credits: 1 } } }),
    ["k1"],
    { account: () => ({ requireSignedIn: async () => ({ user }), _readState: () => ({ user }) }) },
  );
  expect(await transcribeAudio({ audioBase64: sound("say") })).toMatchObject({
    duration: 1.23,
    credits: 1,
    elapsedMs: 5,
  });
  expect(posts()[0].body).toEqual({
    model: "qwen-audio-3.0-asr-flash",
    audio_base64: Buffer.from("say").toString("base64"),
    language: "zh",
  });
  // One byte more than 14 MiB (14680064), in base64. The message rounds it to 14.0 MB.
  const large = "A".repeat(Math.ceil((14680065 * 4) / 3));
  expect(await failure(transcribeAudio({ audioBase64: large }))).toMatchObject({
    message: "音频有 14.0 MB，超过 14 MB 上限",
  });
  // The key now belongs to bob while ann is signed in, so the call is refused.
  config.writeConfig({ apiKeys: ["k1"], accountKeyOwner: "bob" });
  expect(await failure(transcribeAudio({ audioBase64: "AAAA" }))).toMatchObject({
    code: "ACCOUNT_QUOTA_REQUIRED",
  });
  expect(posts()).toHaveLength(1);
});

test("voices are listed, cloned and deleted", async () => {
  const { listAudioVoices, createAudioVoice, deleteAudioVoice, listMinimaxVoices, gateway, posts } =
    await startGeneration(({ method, path }) => {
      // `posts` is read only when a request arrives, by which time it is assigned. The first clone
      // gets an id, and from the second POST on the body is empty.
      if (method === "POST") return { body: posts().length > 1 ? "" : { data: { voice_id: "v2" } } };
      if (method === "DELETE") return { status: 200, body: "" };
      if (path.includes("minimax")) return { body: { data: [{ id: "m", created_time: 5 }] } };
      return { body: { data: [{ voice_id: "v1", duration_sec: 4 }, { name: "无名" }] } };
    });
  expect(await listAudioVoices()).toEqual([{ id: "v1", name: "v1", durationSec: 4, previewUrl: "" }]);
  expect(await listMinimaxVoices("")).toMatchObject([
    { id: "m", name: "m", description: "", createdTime: 5 },
  ]);
  expect(await createAudioVoice({ name: " 旁白 ", audioBase64: sound("v") })).toMatchObject({
    id: "v2",
    name: "旁白",
  });
  expect(posts()[0].body).toEqual({ name: "旁白", audio_base64: sound("v") });
  expect(await failure(createAudioVoice({ name: "旁白", audioBase64: sound("v") }))).toMatchObject({
    message: "音色服务未返回 voice_id",
    hint: expect.stringContaining("可能已经生成并计费"),
  });
  expect(await failure(createAudioVoice({ name: "", audioBase64: "x" }))).toMatchObject({
    message: "请给克隆音色命名",
  });
  // The slash in the id must be encoded, or it would split the path into another segment.
  expect(await deleteAudioVoice("v/1")).toEqual({ id: "v/1", deleted: true });
  expect(gateway.paths()).toContain("DELETE /v1/audio/voices/v%2F1");
  expect(gateway.paths()).toContain("GET /v1/audio/minimax/voices?voice_type=all");
});

test.each([["<html>登录</html>"], [""], ['{"data":[{"id":"v1"']])(
  "%j in place of a list does not say that there is nothing",
  async (body) => {
    const { listAudioVoices, listMinimaxVoices, models } = await startGeneration(() => ({ body }));
    // An empty list would tell the user that no voices or models exist, so an unreadable body has
    // to reject instead.
    for (const list of [listAudioVoices, listMinimaxVoices, models.listModels]) {
      expect(await failure(list())).toMatchObject({ code: "GATEWAY_BAD_RESPONSE" });
    }
  },
);

test("two gateway names of one speech model show once", () => {
  const entry = (id: string, display_name: string) => ({ id, type: "audio", display_name });
  const listed = [
    entry("indextts2-v1", "旧"),
    entry("other", "?"),
    entry("seed-audio-1.0", "Seed"),
    entry("indextts2-voice", "新"),
  ];
  // Both IndexTTS2 entries end up under `indextts2-v1`. The later one supplies the data, the
  // earlier one the place, and `other` is not on the allowlist.
  expect(publicAudioModels(listed).map(({ id, displayName }) => [id, displayName])).toEqual([
    ["indextts2-v1", "IndexTTS2 · 声音克隆与情感控制"],
    ["seed-audio-1.0", "Seed"],
  ]);
});
