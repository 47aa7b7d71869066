// One paid request for one voice file, with the user's own key at the speech service.
import { accessSync, constants, mkdirSync, statSync } from "node:fs";
import { dirname, join, parse } from "node:path";
import { replaceFile } from "../../_shared/files";
import { messageOf, runAsProgram } from "../../_shared/front";

function endpoint(): URL {
  const base = process.env.SEED_AUDIO_URL || "https://openspeech.bytedance.com";
  if (!URL.canParse(base)) throw new Error("环境变量 SEED_AUDIO_URL 不是语音服务的地址");
  const url = new URL("/api/v3/tts/create", base);
  // The key travels in a header, so plain http is accepted for the local machine alone. URL keeps
  // the brackets of an IPv6 host name, hence "[::1]".
  const isLocal = url.protocol === "http:" && ["127.0.0.1", "localhost", "[::1]"].includes(url.hostname);
  if (url.protocol !== "https:" && !isLocal) throw new Error("SEED_AUDIO_URL 必须是 https 地址");
  return url;
}

function defaultFile(): string {
  const { APPDATA } = process.env;
  const folder = APPDATA ? join(APPDATA, "kelvo-design", "media") : ".";
  // requireWritable later checks the parent folder and throws if it is missing, so the default one
  // has to be made here.
  mkdirSync(folder, { recursive: true });
  return join(folder, `seed-audio-${Date.now()}.mp3`);
}

/** Asked before the request: afterwards the audio is paid for, and would be lost. */
function requireWritable(file: string) {
  const found = statSync(file, { throwIfNoEntry: false });
  // A trailing slash names a folder even when nothing exists there yet, so the text is tested as
  // well as the entry found.
  if ((found && !found.isFile()) || /[\\/]$/.test(file)) throw new Error(`${file} 不是文件`);
  // This throws for a missing folder too, so a target like gone/a.mp3 fails before anything is
  // sent.
  accessSync(dirname(file), constants.W_OK);
  if (found) accessSync(file, constants.W_OK);
}

/** Answers where it is: on Windows a file that is being played cannot be replaced, and the voice is paid for. */
function keep(file: string, bytes: Buffer): string {
  try {
    replaceFile(file, bytes);
    return file;
  } catch {
    const { name, ext } = parse(file);
    const other = join(dirname(file), `${name}-${Date.now()}${ext}`);
    replaceFile(other, bytes);
    return other;
  }
}

function parsed(body: string): Record<string, unknown> | undefined {
  try {
    // Object() turns a valid but non-object body such as null into an object that main can
    // destructure; undefined is left to mean that the body was not JSON.
    return Object(JSON.parse(body));
  } catch {
    return undefined;
  }
}

async function main(args: string[]): Promise<number> {
  // The value is whatever follows the first occurrence of the name. A name at the very end gives
  // undefined, so "--out a.mp3 --prompt" counts as having no prompt.
  const option = (name: string) => (args.includes(name) ? args[args.indexOf(name) + 1] : undefined);
  const prompt = option("--prompt");
  const key = option("--key") || process.env.SEED_AUDIO_KEY;
  if (!prompt || !key) {
    console.error(prompt ? "缺少访问密钥：请设置环境变量 SEED_AUDIO_KEY" : "缺少 --prompt");
    return 1;
  }
  const keyless = (text: string) => text.replaceAll(key, "[key]");
  const refused = (lead: string, text: string, length: number) => {
    // The key is replaced before the text is cut. In the other order, a key lying across the cut
    // would be shown in part.
    console.log(`${lead} ${keyless(text).slice(0, length)}`);
    return 1;
  };
  const url = endpoint();
  const file = option("--out") || defaultFile();
  requireWritable(file);

  // A missing or non-numeric pitch becomes NaN here and is sent as 0, while "--pitch -2" is sent
  // as -2.
  const pitch = Number(option("--pitch"));
  const audio_config = {
    format: "mp3",
    sample_rate: 48_000,
    pitch_rate: Number.isFinite(pitch) ? pitch : 0,
    speech_rate: 0,
    loudness_rate: 0,
  };
  const began = Date.now();
  const response = await fetch(url, {
    method: "POST",
    headers: { "Content-Type": "application/json", "X-Api-Key": key },
    body: JSON.stringify({ model: "seed-audio-1.0", text_prompt: prompt, audio_config, watermark: {} }),
    // The key would go along.
    redirect: "manual",
    signal: AbortSignal.timeout(300_000),
  }).catch((error) => {
    throw new Error(keyless(messageOf(error.cause ?? error)));
  });
  const body = await response.text();
  // Redirects are not followed, so a 307 also arrives here as a refusal that shows its status.
  if (!response.ok) return refused(`[HTTP ${response.status}]`, body, 400);
  const reply = parsed(body);
  if (!reply) return refused("非 JSON：", body, 300);
  const { audio, ...others } = reply;
  if (typeof audio !== "string" || !audio) return refused("没有 audio 字段：", JSON.stringify(reply), 400);

  const bytes = Buffer.from(audio, "base64");
  const kept = keep(file, bytes);
  console.log(`OK  ${(Date.now() - began) / 1000}s  ${Math.round(bytes.length / 1024)} KB\n文件: ${kept}`);
  if (others.duration) console.log(`时长: ${others.duration}`);
  // Whatever else the service answered is shown as JSON with the key masked and at most 60
  // characters per value, so a duration of 2.5 reads duration=2.5.
  const fields = Object.entries(others).map(
    ([name, value]) => `${name}=${keyless(JSON.stringify(value)).slice(0, 60)}`,
  );
  if (fields.length > 0) console.log(`其他字段: ${fields.join(" | ")}`);
  return 0;
}

await runAsProgram(import.meta.url, main, (error) => console.error(`失败: ${messageOf(error)}`));
