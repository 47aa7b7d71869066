/*
 * Lists, clones and deletes voices for the agent through the gateway. Cloning takes a canvas node,
 * gets the address of its sound, directly or by extracting the track, has the gateway make a voice
 * of it and writes the voice's id back to the node. The exported operation chooses the action by
 * name, `list` when none is given, and hands its promise to `unlessStopped` with the abort signal.
 */
import { mediaKindOf } from "../../../common/records/media";
import { trimmedText } from "../../../common/values";
import { refusal } from "../../base/tools/answers";
import type { ToolArgs, ToolResult } from "../../base/tools/record";
import type { Gateway } from "../../gateway";
import type { VideoTools } from "../../video";
import { unlessAborted, unlessStopped } from "../failures";
import { type Hand, withHand } from "../hand";

type Voices = Pick<
  Gateway,
  "listAudioVoices" | "listMinimaxVoices" | "createAudioVoice" | "deleteAudioVoice"
>;

/** The gateway has hundreds; these are more than anybody looks through. */
const SYSTEM_VOICES = 60;
const NAME = 60;

/** The account's voices: those of the gateway, and those that were made from sound on the canvas. */
export function createVoiceOp(gateway: Voices, { extractAudio }: Pick<VideoTools, "extractAudio">) {
  const actions: Record<string, (args: ToolArgs, hand: Hand, signal?: AbortSignal) => Promise<ToolResult>> = {
    async list() {
      // Settled one by one, so a failed request for one list does not cost the other.
      const lists = await Promise.allSettled([gateway.listAudioVoices(), gateway.listMinimaxVoices("all")]);
      const [custom, system] = lists;
      const failures = lists.flatMap((list) => (list.status === "rejected" ? [list.reason] : []));
      // "You have no voices" would be wrong when nobody could look.
      if (failures.length === lists.length) throw failures[0];
      // `null` stands for a list that could not be read, an empty array for one without voices.
      const data = {
        customVoices: custom.status === "fulfilled" ? custom.value : null,
        systemVoices: system.status === "fulfilled" ? system.value.slice(0, SYSTEM_VOICES) : null,
      };
      return {
        ok: true,
        data: failures.length > 0 ? { ...data, warning: `部分音色没能读取：${failures[0]?.message}` } : data,
      };
    },
    async clone(args, hand, signal) {
      if (!args.node_id) return refusal("克隆音色需要提供画布上的音频节点 node_id");
      const node = await hand.medium(args.node_id, ["audio", "video", "link"]);
      // The first name that is not empty wins and is cut to 60 characters.
      const name = (trimmedText(args.name) || node.title || "克隆音色").slice(0, NAME);
      // A film is too large to be sent, and its pictures say nothing of a voice.
      const isSound = node.type === "audio" || mediaKindOf(node.address) === "audio";
      const audioBase64 = isSound
        ? node.address
        : (await extractAudio({ url: node.address }, hand.work("正在分离音轨"))).mediaUrl;
      // Separating the track can take a while; a stop during it has to be noticed before the
      // gateway makes a voice.
      unlessAborted(signal);
      hand.tell("正在克隆音色…");
      const voice = await gateway.createAudioVoice({ name, audioBase64 });
      // The node can be patched only now, since the id comes with the gateway's answer.
      await hand.call("canvas_patch_node", { id: node.id, audioVoiceId: voice.id });
      return { ok: true, node_id: node.id, data: { voice, voiceId: voice.id, name: voice.name || name } };
    },
    async delete(args) {
      const id = trimmedText(args.voice_id);
      if (!id) return refusal("删除音色需要提供 voice_id");
      return { ok: true, data: await gateway.deleteAudioVoice(id) };
    },
  };

  return {
    audioVoiceOp: withHand("audio_voice_op", "音色操作失败", async (args, hand, { signal }) => {
      const action = trimmedText(args.action) || "list";
      // Own keys alone count, so an inherited name such as `constructor` is refused.
      if (!Object.hasOwn(actions, action)) return refusal(`未知音色操作：${action}`);
      return unlessStopped(actions[action](args, hand, signal), signal, "音色", "出现在音色库");
    }),
  };
}
