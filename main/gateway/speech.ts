/*
 * Submits speech tasks and follows them until their audio is in the media folder. synthesizeAudio
 * checks the request, resolves its recordings and sends it with a generation key; getAudioTask
 * later asks at the poll address and, on success, saves the file before it answers. The two share
 * the formats map and the task keys bound in config, both filled before a submission returns. A
 * poll without a map entry still works, but has one hint fewer for the file extension.
 */
import type { MiraboAudioRequest, MiraboAudioSubmission, MiraboAudioTask } from "../../common/gateway";
import { CLONE_AUDIO_MODEL, DEFAULT_AUDIO_MODEL, SEED_AUDIO_MODEL } from "../../common/models/catalogue";
import {
  asText,
  at,
  type Fields,
  fieldsOf,
  isRecord,
  numberOrNull,
  textOrNull,
  trimmedText,
} from "../../common/values";
import { AUDIO_MODEL_ALLOWLIST } from "./audio-models";
import { resolveAudioData } from "./audio-references";
import { billingOf } from "./billing";
import { MiraboError, missingId, taskErrorOf } from "./errors";
import { withGenerationKeys } from "./generation-keys";
import type { Pace } from "./pacing";
import { speechBody, voiceIdOf } from "./speech-bodies";
import type {
  GatewayConfig,
  GatewayRequests,
  GenerationSubmission,
  MediaFolder,
  MiraboModelCatalog,
  SavedMediaFile,
} from "./types";

export interface SpeechOptions {
  config: GatewayConfig;
  requests: GatewayRequests;
  media: MediaFolder;
  pace: Pace;
  listModels(): Promise<MiraboModelCatalog>;
  /** Hears of every task that the gateway accepted; must not throw. */
  onSubmitted(submission: GenerationSubmission): void;
}

const SUBMIT_TIMEOUT = 300_000;
const POLL_TIMEOUT = 60_000;
const DOWNLOAD_TIMEOUT = 300_000;

/** The extension that a format, a media type or an address tells; empty when it tells none. */
function audioExtension(value: unknown): string {
  const told = trimmedText(value).toLowerCase();
  // Each pattern knows an address, a media type and a bare name. The text is in lower case by now,
  // so /a/Take.MP3?x=1 gives .mp3.
  const known: [extension: string, pattern: RegExp][] = [
    [".mp3", /\.mp3(?:$|[?#])|^audio\/(?:mpeg|mp3)\b|^mp3$/],
    [".ogg", /\.ogg(?:$|[?#])|^audio\/ogg\b|^ogg$/],
    [".flac", /\.flac(?:$|[?#])|^audio\/flac\b|^flac$/],
    [".pcm", /\.pcm(?:$|[?#])|^audio\/pcm\b|^pcm$/],
    [".wav", /\.wav(?:$|[?#])|^audio\/wave?\b|^wav$/],
  ];
  return known.find(([, pattern]) => pattern.test(told))?.[0] ?? "";
}

/** Speech is made by tasks: a submission answers with an address to ask for the result. */
export function createSpeech(options: SpeechOptions) {
  const { config, requests, media, pace, listModels, onSubmitted } = options;

  /** The format asked for, by poll address: some replies do not name it. */
  const formats = new Map<string, string>();

  // The cheap checks come first; the catalogue is fetched for one model only, and a failure to
  // fetch it rejects the request.
  async function checkText(prompt: string, model: string) {
    if (!prompt) throw new MiraboError("音频描述或文本不能为空", { code: "BAD_REQUEST" });
    if (!AUDIO_MODEL_ALLOWLIST.has(model)) {
      throw new MiraboError("当前音频模型未接入", { code: "MODEL_NOT_ALLOWED" });
    }
    // The length counts UTF-16 units, so many emoji count as two. A text of exactly the limit
    // passes.
    const limit = model === CLONE_AUDIO_MODEL ? 2048 : 3000;
    if (prompt.length > limit) {
      throw new MiraboError(`音频文本不能超过 ${limit} 字`, { code: "PROMPT_TOO_LONG" });
    }
    if (model === SEED_AUDIO_MODEL && !(await listModels()).audio.some(({ id }) => id === model)) {
      throw new MiraboError("该音频模型尚未接入账户额度，请选择其他音频模型", { code: "MODEL_NOT_ALLOWED" });
    }
  }

  async function synthesizeAudio(request: MiraboAudioRequest): Promise<MiraboAudioSubmission> {
    await requests.requireModelLogin();
    // Taken now: the account may change while the request is put together, and its successor must not pay.
    const keys = config.orderedKeysForGeneration();
    const prompt = trimmedText(request.prompt);
    const model = trimmedText(request.model) || DEFAULT_AUDIO_MODEL;
    await checkText(prompt, model);

    const mediaDir = media.mediaDir();
    const references: string[] = [];
    // Other models' bodies have no place for these recordings, so they are not even read. Empty
    // entries go before the cut to three: an empty one followed by A, B, C and D leaves A, B and
    // C, in that order.
    if (model === DEFAULT_AUDIO_MODEL && Array.isArray(request.references)) {
      for (const { audioData } of request.references.filter((one) => one?.audioData).slice(0, 3)) {
        references.push(await resolveAudioData(audioData, mediaDir));
      }
    }
    const emotionAudio = request.emotionAudio && (await resolveAudioData(request.emotionAudio, mediaDir));
    const { body, format } = speechBody(request, { model, prompt, references, emotionAudio });

    // The body is built once outside the callback, so the request is the same whichever key sends
    // it.
    return withGenerationKeys({ config, keys }, async (key) => {
      await pace();
      const answer = await requests.apiRequest("/v1/audio/speech", {
        method: "POST",
        body,
        key,
        timeout: SUBMIT_TIMEOUT,
      });
      const said = fieldsOf(answer);
      const taskId = trimmedText(said.id || said.task_id);
      const pollUrl = trimmedText(said.poll_url);
      // Either name is enough to go on. With neither, the task could not be followed although it
      // may have been charged, hence the hint to check first.
      if (!taskId && !pollUrl) throw missingId(answer, requests.checkFirst);
      config.markKeyOk(key);
      if (pollUrl) formats.set(pollUrl, format);
      // A poll names its task by this address, so the key is bound to it as well as to the id. One
      // of the two may be empty.
      config.bindTaskKey(pollUrl, key);
      config.bindTaskKey(taskId, key);
      const client = request.client ?? null;
      // Comes after the bindings, so a listener that polls at once finds key and format. A throw
      // here would make an accepted task look like a failed submission.
      onSubmitted({
        kind: "audio",
        taskKey: taskId,
        pollUrl,
        vendor: "gateway",
        model,
        seconds: null,
        client,
      });
      const billing = billingOf(answer);
      // A reply without a state counts as queued, and one without a voice id keeps the voice asked
      // for.
      return {
        taskId,
        pollUrl,
        state: asText(said.state) || "queued",
        model,
        voiceId: trimmedText(said.voice_id) || voiceIdOf(request),
        voiceName: trimmedText(said.voice_name),
        reserved: billing.reserved,
        budget: billing.budget,
        credits: billing.credits,
      };
    });
  }

  /** Only ever on the gateway itself: a key must not travel to another host. */
  function audioPollPath(pollUrl: string): string {
    if (!pollUrl) throw new MiraboError("音频任务缺少查询地址", { code: "BAD_REQUEST" });
    const { origin } = new URL(config.readConfig().baseUrl);
    // A relative address is resolved against the gateway, while "//other/x" resolves to another
    // host and is refused below. The origin covers scheme and port too, so a different port is
    // also refused.
    const address = URL.canParse(pollUrl, origin) ? new URL(pollUrl, origin) : undefined;
    if (address?.origin !== origin) {
      throw new MiraboError("音频任务查询地址无效", { code: "BAD_REQUEST" });
    }
    // apiRequest strips a leading /v1 before it joins a path to the base address, so both
    // spellings end up alike: /audio/7?x=1 becomes /v1/audio/7?x=1.
    const path = address.pathname.startsWith("/v1/") ? address.pathname : `/v1${address.pathname}`;
    return path + address.search;
  }

  async function saveResult(
    output: Fields,
    requested: string | undefined,
    prefix: string,
  ): Promise<SavedMediaFile> {
    const audio = isRecord(output.audio) ? output.audio : {};
    const address = output.audio_url || output.url || audio.url;
    const format = output.format || audio.format;
    // The address is consulted only when the reply names no format. If neither tells an extension,
    // the requested format decides, then .wav.
    const extension = audioExtension(format || address) || audioExtension(requested) || ".wav";
    if (address) return media.downloadToMedia(String(address), prefix, extension, DOWNLOAD_TIMEOUT);
    const inline = output.audio_base64 || output.audio_data || audio.data;
    if (!inline) {
      throw new MiraboError("音频任务成功但没有返回音频文件", { code: "EMPTY_RESULT" });
    }
    // The data prefix must go first: the base64 decoder skips characters it does not know but
    // would decode the prefix's letters as audio.
    const bytes = Buffer.from(trimmedText(inline).replace(/^data:audio\/[^,]*,/i, ""), "base64");
    return media.saveMedia(bytes, prefix, extension);
  }

  async function getAudioTaskUncached(pollUrl: string): Promise<MiraboAudioTask> {
    const reply = await requests.apiRequestForTask(audioPollPath(pollUrl), pollUrl, {
      timeout: POLL_TIMEOUT,
    });
    const task = fieldsOf(at(reply, "task") ?? reply);
    const output = isRecord(task.output) ? task.output : {};
    // A reply without a state counts as running, not as an end.
    const state = trimmedText(task.state || task.status || "running").toLowerCase();
    // Cancelled states are not among these, so taskErrorOf is told of no failure for them.
    const failed = ["failed", "fail", "error"].includes(state);
    const cost = isRecord(task.cost) ? task.cost.credits : task.cost;
    const result: MiraboAudioTask = {
      taskId: trimmedText(task.id || task.task_id),
      state,
      durationSec: numberOrNull(output.duration_sec ?? task.duration_sec),
      voiceId: textOrNull(output.voice_id ?? task.voice_id),
      credits: numberOrNull(cost) ?? billingOf(task.mirabo ? task : reply).credits,
      error: taskErrorOf(task, failed, "音频生成失败"),
      files: [],
    };
    if (["succeeded", "success", "completed"].includes(state)) {
      // The base address is part of the name because two gateways may use the same relative poll
      // address.
      const file = await media.saveOnce(`${config.readConfig().baseUrl} ${pollUrl}`, "audio", (prefix) =>
        saveResult(output, formats.get(pollUrl), prefix),
      );
      result.files = [{ ...file, kind: "audio" }];
      // Reached only after the save. If that throws, the format is still known to the next poll.
      formats.delete(pollUrl);
    } else if (failed || state === "cancelled" || state === "canceled") {
      formats.delete(pollUrl);
    }
    return result;
  }

  /** Everyone who asks at once shares one query; a finished result is in the media folder with the answer. */
  async function getAudioTask(
    pollUrl: string,
    { source }: { source?: string } = {},
  ): Promise<MiraboAudioTask> {
    // Trimmed as on submission, so the format and the key are looked up under the same text.
    const address = trimmedText(pollUrl);
    const task = await config.withTaskQuery(`audio:${address}`, source, () => getAudioTaskUncached(address));
    // Whoever follows the task may know it by its id alone.
    config.markTaskTouch(task.taskId && `audio:${task.taskId}`, source);
    return task;
  }

  return { synthesizeAudio, getAudioTask };
}
