/*
 * Serves the audio routes: speech from text, transcription, and a list of cloned voices. Speech is
 * only queued by the route; the worker from `createSpeaker` writes the file later, and the client
 * polls the task. Spoken lines are remembered in the shared state, and `transcribe` is given them
 * to work with. Transcription and cloning do their work within the call: they charge first, then
 * settle on success or refund on failure.
 */
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import type { Accounts } from "./accounts";
import { hash } from "./drawing/random";
import { ffmpeg } from "./ffmpeg";
import { type Call, Refusal, type Routes } from "./http";
import { newId } from "./ids";
import type { Ledger } from "./ledger";
import { modelOf } from "./models";
import { readReference } from "./references";
import { music } from "./sound/music";
import { murmur, schedule } from "./sound/speech";
import { transcribe } from "./sound/transcript";
import { toPcm, toWav } from "./sound/wav";
import type { Store, Voice } from "./store";
import type { Tasks, Worker } from "./tasks";

const SYSTEM_VOICES = [
  ["Chinese (Mandarin)_Warm_Bestie", "温暖闺蜜", "亲切自然的年轻女声"],
  ["Chinese (Mandarin)_News_Anchor", "新闻主播", "沉稳清晰的播音女声"],
  ["Chinese (Mandarin)_Gentleman", "温润绅士", "温和有磁性的男声"],
  ["Chinese (Mandarin)_Sweet_Lady", "甜美女声", "轻快甜美的女声"],
  ["Chinese (Mandarin)_Radio_Host", "电台主持", "娓娓道来的男声"],
];
const REMEMBERED_LINES = 120;

/**
 * A request after `speak` has read and clamped its numbers; the worker relies on that and does not
 * check them again.
 */
interface SpeechRequest {
  text: string;
  voice: string;
  speed: number;
  format: string;
  rate: number;
  channels: number;
}

/** Speaks: text becomes a murmur of the right length, a description of music becomes music. */
export function createSpeaker(store: Store): Worker {
  return async (task, { text, voice, speed, format, rate, channels }: SpeechRequest) => {
    // Words for music or sound make the text a description, unless an opening quotation mark shows
    // that something is to be said. "30秒的纯音乐" becomes music; the same with a quoted line in it is
    // spoken.
    const wordless = /音乐|配乐|纯音乐|BGM|音效|环境声/i.test(text) && !/[“「"]/.test(text);
    // The first number before 秒 or s counts, so "30秒" gives 30. No such number, or a zero, gives
    // 10. The length matters only for music, which is cut at 120 seconds; speech takes its length
    // from `schedule`.
    const seconds = Number(text.match(/(\d+)\s*(?:秒|s\b)/i)?.[1]) || 10;
    const spoken = schedule(text, speed);
    const samples = wordless
      ? music(Math.min(120, seconds), text, rate)
      : murmur(spoken.marks, spoken.seconds, voice, rate);
    if (!wordless) remember(store, text, speed);
    const name = `${newId("speech")}.${format}`;
    const file = store.file(name);
    // Raw samples need no container, so this format skips ffmpeg.
    if (format === "pcm") writeFileSync(file, toPcm(samples));
    else {
      // The suffix keeps the draft apart from the result even when the format is wav; ffmpeg
      // cannot read and write the same file.
      const draft = `${file}.draft.wav`;
      writeFileSync(draft, toWav(samples, rate));
      const quality = format === "mp3" ? ["-b:a", "128k"] : [];
      // The draft is removed whether or not the conversion worked, and a failure still reaches the
      // caller.
      await ffmpeg(["-i", draft, "-ac", String(channels), ...quality, file]).finally(() =>
        rmSync(draft, { force: true }),
      );
    }
    return {
      file: name,
      format,
      durationSec: Math.round((samples.length / rate) * 100) / 100,
      voiceId: task.voiceId,
    };
  };
}

/** Lines stay known, so that a transcription can give them back. */
export function remember({ state }: Store, text: string, speed = 1) {
  // A text spoken again moves to the front with its latest speed instead of standing there twice.
  // Beyond 120 lines the oldest drop out.
  state.lines = [{ text, speed }, ...state.lines.filter((line) => line.text !== text)].slice(
    0,
    REMEMBERED_LINES,
  );
}

interface Options {
  store: Store;
  accounts: Accounts;
  ledger: Ledger;
  tasks: Tasks;
}

export function createAudio({ store, accounts, ledger, tasks }: Options): Routes {
  const { state, save } = store;

  function speak(call: Call) {
    const key = accounts.keyOf(call);
    const { body } = call;
    const model = modelOf("audio", body.model);
    if (!model) throw new Refusal(400, "model_not_found", `未知音频模型「${body.model}」`);
    // Each model family has a body of its own.
    const settings = {
      ...body,
      ...(body.audio_config as object),
      ...(typeof body.input === "object" ? body.input : {}),
    };
    const text = String(settings.text_prompt ?? settings.input ?? "").trim();
    if (!text) throw new Refusal(400, "invalid_request", "音频文本不能为空");
    // The id comes from the description alone, so the same words always name the same voice.
    const designed =
      settings.voice_desc && !settings.voice_id ? `voice_${hash(String(settings.voice_desc))}` : "";
    // The first that is not empty wins: a named voice, a voice id, the described voice, then the
    // audio of the first reference.
    const voice = String(
      settings.voice ||
        settings.voice_id ||
        designed ||
        (settings.references as { audio_data?: string }[] | undefined)?.[0]?.audio_data ||
        "",
    );
    const format = String(settings.format ?? settings.response_format ?? "wav");
    const request: SpeechRequest = {
      text,
      voice: voice.length > 200 ? String(hash(voice)) : voice,
      speed: Math.min(2, Math.max(0.5, Number(settings.speed ?? settings.rate) || 1)),
      format: ["wav", "mp3", "pcm"].includes(format) ? format : "wav",
      rate: Math.min(48_000, Math.max(8000, Number(settings.sample_rate) || 24_000)),
      channels: settings.channels === 2 ? 2 : 1,
    };
    // A block that is begun is paid in full: with 100 characters to a block, 250 characters make 3
    // blocks. The text is not empty here, so the price is at least one block.
    const blocks = Math.ceil(text.length / model.pricing.chars_per_block!);
    const price = {
      bucket: "tokens",
      units: blocks,
      credits: blocks,
      model: model.id,
      kind: "speech",
    } as const;
    const task = tasks.submit(key, { kind: "speech", price, request });
    // Set after `submit`, hence the save that follows. A voice that comes only from reference
    // audio has no id to report, so the field stays undefined.
    task.voiceId = String(settings.voice_id || settings.voice || designed) || undefined;
    save();
    return {
      json: {
        id: task.id,
        poll_url: `/v1/tasks/${task.id}`,
        state: task.state,
        model: task.model,
        voice_id: task.voiceId,
        mirabo: { reserved_credits: price.credits, request_id: task.billId },
      },
    };
  }

  async function listen(call: Call) {
    const key = accounts.keyOf(call);
    // Decoding base64 skips characters that do not belong instead of throwing, so an empty result
    // is the sign of unusable input.
    const audio = Buffer.from(String(call.body.audio_base64 ?? ""), "base64");
    if (audio.length === 0) throw new Refusal(400, "invalid_request", "没有可转写的音频");
    const started = Date.now();
    // A flat price, whatever the length of the audio.
    const price = {
      bucket: "tokens",
      units: 1,
      credits: 0.1,
      model: String(call.body.model),
      kind: "transcription",
    } as const;
    const bill = ledger.charge(key, price);
    try {
      const { seconds, segments } = await transcribe(audio, state.lines);
      // Somebody spoke into the microphone: silence as an answer would look like a broken one.
      const recorded = segments.length === 0 && audio.subarray(0, 4).toString() === "RIFF";
      const note = `（练习网关只听得懂它自己合成的语音，这段录音有 ${seconds.toFixed(1)} 秒）`;
      // One segment spans the whole recording. It has no marks, so the note appears in `text` and
      // `segments` but adds nothing to `words`.
      if (recorded) segments.push({ text: note, start: 0, end: seconds, marks: [] });
      // Seconds to whole milliseconds, with times before the start pulled up to 0: 1.25 gives 1250
      // and -0.02 gives 0.
      const milli = (value: number) => Math.round(Math.max(0, value) * 1000);
      ledger.settle(bill);
      return {
        json: {
          text: segments.map((segment) => segment.text).join(""),
          duration_ms: milli(seconds),
          segments: segments.map(({ text, start, end }) => ({ text, start: milli(start), end: milli(end) })),
          words: segments.flatMap(({ marks }) =>
            marks.map(({ word, start, end }) => ({
              text: word,
              start: milli(start),
              end: milli(end),
              prob: 0.99,
            })),
          ),
          elapsed_ms: Date.now() - started,
          mirabo: { cost_credits: price.credits, request_id: bill.id },
        },
      };
    } catch (failure) {
      ledger.refund(bill);
      // A refusal keeps its own status and message; whatever else went wrong is reported as
      // unreadable audio.
      if (failure instanceof Refusal) throw failure;
      throw new Refusal(400, "invalid_audio", "无法读取这段音频");
    }
  }

  // What a client sees of a voice. The owner's uid and the file name as a field of its own are
  // left out.
  const voiceRecord = ({ id, name, durationSec, file }: Voice, origin: string) => ({
    id,
    name,
    duration_sec: durationSec,
    preview_url: `${origin}/files/${file}`,
  });

  async function cloneVoice(call: Call) {
    const key = accounts.keyOf(call);
    const name = String(call.body.name ?? "").trim();
    const audio = await readReference(call.body.audio_base64);
    // Checked before the charge, so a request without a name or audio costs nothing.
    if (!name || !audio) throw new Refusal(400, "invalid_request", "克隆音色需要名称和参考音频");
    const id = newId("voice");
    const [upload, file] = [store.file(`${id}.upload`), `${id}.mp3`];
    const price = { bucket: "tokens", units: 10, credits: 1, model: "indextts2-v1", kind: "voice" } as const;
    const bill = ledger.charge(key, price);
    try {
      writeFileSync(upload, audio);
      // `-t` stands before `-i` and so limits what is read: only the first 30 seconds count. `-vn`
      // drops a cover picture or video track, and the result is mono.
      await ffmpeg([
        "-t",
        "30",
        "-i",
        upload,
        "-vn",
        "-ac",
        "1",
        "-ar",
        "24000",
        "-b:a",
        "96k",
        store.file(file),
      ]);
    } catch (failure) {
      ledger.refund(bill);
      throw failure instanceof Refusal ? failure : new Refusal(400, "invalid_audio", "无法读取这段参考音频");
    } finally {
      // The raw upload is only needed for the conversion and goes in either case.
      rmSync(upload, { force: true });
    }
    // At a constant 96 kbit/s the size tells the length.
    const durationSec = Math.round(readFileSync(store.file(file)).length / 1200) / 10;
    // Recorded only after the file was converted and read, so a failed conversion leaves no voice
    // in the list.
    state.voices[id] = { id, uid: key.uid, name, durationSec, file, createdAt: Date.now() };
    ledger.settle(bill);
    return { json: { data: voiceRecord(state.voices[id], call.origin) } };
  }

  return {
    "POST /v1/audio/speech": speak,
    "POST /v1/audio/transcriptions": listen,
    "POST /v1/audio/voices": cloneVoice,

    "GET /v1/audio/voices": (call) => {
      const { uid } = accounts.keyOf(call);
      const own = Object.values(state.voices).filter((voice) => voice.uid === uid);
      return { json: { data: own.map((voice) => voiceRecord(voice, call.origin)) } };
    },

    "DELETE /v1/audio/voices/:id": (call) => {
      const { uid } = accounts.keyOf(call);
      const voice = state.voices[call.params.id];
      // An unknown id and somebody else's voice get the same answer, so a caller cannot learn
      // which ids exist.
      if (voice?.uid !== uid) throw new Refusal(404, "voice_not_found", "没有这个音色");
      delete state.voices[voice.id];
      save();
      // With `force`, a file that is already gone is no error.
      rmSync(store.file(voice.file), { force: true });
      return { json: { id: voice.id, deleted: true } };
    },

    "GET /v1/audio/minimax/voices": (call) => {
      // Called only for its check: it throws if the key is unknown.
      accounts.keyOf(call);
      const wanted = call.query.get("voice_type") ?? "all";
      const voices = SYSTEM_VOICES.map(([id, name, description]) => ({
        id,
        name,
        description,
        category: "system",
      }));
      return { json: { data: ["all", "system"].includes(wanted) ? voices : [] } };
    },
  };
}
