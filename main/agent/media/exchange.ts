import { homedir } from "node:os";
import { isAbsolute, join, resolve, sep } from "node:path";
import { trimmedText } from "../../../common/values";
import type { MediaTools } from "../../media";
import { contains, realpathLoose } from "../../workspace/paths";
import { titled, withHand } from "../hand";
import type { AgentContext } from "../types";
import { land } from "./films";

const SOUNDING = ["video", "audio", "link"];
const SHOWN = ["image", "panorama", ...SOUNDING];

/** Where the model says, seen from the folder of the run. */
function targetOf(path: string, base: string): string {
  if (isAbsolute(path)) return path;
  if (/^~[\\/]/.test(path)) return join(homedir(), path.slice(2));
  const target = resolve(base, path);
  const stays = contains(base, target) && contains(realpathLoose(base), realpathLoose(target));
  if (!stays) throw new Error(`target_path 不能离开 ${base}`);
  // "samples/" is a folder, also when there is none yet.
  return /[\\/]$/.test(path) ? target + sep : target;
}

/** Sound under another film, and files out to the user's disk. */
export function createExchangeOps(media: Pick<MediaTools, "muxReferenceAudio" | "exportMedia" | "exportTo">) {
  const muxRefAudio = withHand("media_mux_ref_audio", "贴回原声失败", async (args, hand) => {
    const film = await hand.medium(args.video_node_id);
    const reference = await hand.medium(args.source_node_id, SOUNDING);
    const work = hand.work("正在贴回原声");
    const { seconds, trimmed, ...made } = await media.muxReferenceAudio(
      { video: film.address, source: reference.address },
      work,
    );
    const title = titled(args.title, `${film.title || "视频"} · 贴原声`);
    const result = await land(hand, "video", title, { ...made, durationSec: seconds }, film.id);
    return { ...result, data: { ...result.data, trimmed } };
  });

  const exportMedia = withHand(
    "canvas_export_media",
    "导出失败",
    async (args, hand, { workspaceRoot, unattended }: AgentContext) => {
      const node = await hand.medium(args.node_id, SHOWN);
      const usual = workspaceRoot ? join(workspaceRoot, "exports") : join(homedir(), "Downloads");
      const request = {
        url: node.address,
        fileName: (node.title || node.id).slice(0, 64),
        defaultDir: usual,
      };
      const path = trimmedText(args.target_path);
      // Nobody could answer a dialog of an unattended run.
      const written =
        path || unattended
          ? await media.exportTo(path ? targetOf(path, workspaceRoot || homedir()) : `${usual}/`, request)
          : await media.exportMedia(request);
      if (!written) return { ok: false, error: "用户取消了导出" };
      return { ok: true, data: { node_id: node.id, ...written } };
    },
  );

  return { muxRefAudio, exportMedia };
}
