/*
 * Lists, creates and deletes the account's cloned voices and lists those of MiniMax. Each call
 * first makes sure of the login, then asks the gateway and turns its loosely typed records into
 * the app's own fields. Both lists leave out records without an id, since a voice cannot be
 * addressed without one.
 */
import type { ClonedVoice, MinimaxVoice } from "../../common/gateway";
import { asText, at, type Fields, fieldsOf, recordsOf } from "../../common/values";
import { resolveAudioData } from "./audio-references";
import { MiraboError, missingId, requireAnswer } from "./errors";
import type { GatewayRequests, MediaFolder } from "./types";

const CLONE_TIMEOUT = 300_000;
/** What 20 MB of audio take in base64, with some room. */
const CLONE_MAX_CHARS = 28 * 1024 * 1024;

/** "No voices" would lead the user to pay for one again. */
const voicesIn = (reply: unknown) => {
  // The records may come as a bare list or under `data`.
  const answer = requireAnswer(reply);
  return recordsOf(Array.isArray(answer) ? answer : at(answer, "data"));
};

/**
 * The id is read from either of two fields. `otherwise` is the name asked for at creation, used
 * when the answer does not repeat it; after that the id itself serves as the name.
 */
function clonedVoice(record: Fields, otherwise = ""): ClonedVoice {
  const id = asText(record.id || record.voice_id);
  return {
    id,
    name: asText(record.name || record.display_name || otherwise || id || "音色"),
    durationSec: Number(record.duration_sec) || null,
    previewUrl: asText(record.preview_url),
  };
}

export interface VoicesOptions {
  requests: Pick<GatewayRequests, "apiRequest" | "requireModelLogin" | "checkFirst">;
  media: Pick<MediaFolder, "mediaDir">;
}

/** The account's cloned voices and the voices that MiniMax offers. */
export function createVoices({ requests, media }: VoicesOptions) {
  const { apiRequest, requireModelLogin } = requests;

  async function listAudioVoices(): Promise<ClonedVoice[]> {
    await requireModelLogin();
    // The arrow around `clonedVoice` below matters: passed to `map` directly, it would receive the
    // index as `otherwise`.
    const answer = await apiRequest("/v1/audio/voices");
    return voicesIn(answer)
      .map((record) => clonedVoice(record))
      .filter(({ id }) => id);
  }

  async function createAudioVoice(request: { name: string; audioBase64: string }): Promise<ClonedVoice> {
    await requireModelLogin();
    const name = asText(request?.name).trim().slice(0, 80);
    if (!name) throw new MiraboError("请给克隆音色命名", { code: "BAD_REQUEST" });
    const audio = asText(request.audioBase64);
    if (!audio) throw new MiraboError("请选择音色参考音频", { code: "BAD_REQUEST" });
    // Checked before the audio is resolved. 20 MB take about 26.7 MB in base64, a third more, so
    // 28 leave room for a head.
    if (audio.length > CLONE_MAX_CHARS) {
      throw new MiraboError("音色参考音频不能超过 20 MB", { code: "VOICE_AUDIO_TOO_LARGE" });
    }
    const answer = await apiRequest("/v1/audio/voices", {
      method: "POST",
      body: { name, audio_base64: await resolveAudioData(audio, media.mediaDir()) },
      timeout: CLONE_TIMEOUT,
    });
    // The new voice may stand under `data` or be the answer itself.
    const voice = clonedVoice(fieldsOf(at(answer, "data") ?? answer), name);
    // Without an id the clone may still have been made and paid for, so the error below is not an
    // ordinary refusal.
    if (voice.id) return voice;
    throw missingId(answer, requests.checkFirst, "音色服务未返回 voice_id");
  }

  async function deleteAudioVoice(voiceId: string) {
    await requireModelLogin();
    const id = asText(voiceId).trim();
    if (!id) throw new MiraboError("缺少音色 ID", { code: "BAD_REQUEST" });
    // Encoded, so that a slash or a question mark in the id cannot change the path.
    const answer = await apiRequest(`/v1/audio/voices/${encodeURIComponent(id)}`, { method: "DELETE" });
    // An answer of null counts as done, and the result is then made up from the id that was sent.
    if (answer === null) return { id, deleted: true };
    return fieldsOf(answer).data ?? requireAnswer(answer);
  }

  async function listMinimaxVoices(voiceType?: string): Promise<MinimaxVoice[]> {
    await requireModelLogin();
    // No type, or only blanks, asks for all voices.
    const type = encodeURIComponent(asText(voiceType).trim() || "all");
    const answer = await apiRequest(`/v1/audio/minimax/voices?voice_type=${type}`);
    return voicesIn(answer)
      .map((record) => ({
        id: asText(record.id || record.voice_id),
        name: asText(record.name || record.id || record.voice_id),
        description: asText(record.description),
        category: asText(record.category),
        createdTime: record.created_time ?? null,
      }))
      .filter(({ id }) => id);
  }

  return { listAudioVoices, createAudioVoice, deleteAudioVoice, listMinimaxVoices };
}
