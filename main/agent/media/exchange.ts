import { homedir } from "node:os";
import { dirname, extname, isAbsolute, join, resolve, sep } from "node:path";
import { trimmedText } from "../../../common/values";
import type { UserFolder } from "../../../host";
import type { MediaTools } from "../../media";
import { contains, realpathLoose } from "../../workspace/paths";
import { titled, withHand } from "../hand";
import type { AgentContext } from "../types";
import { land } from "./films";

const SOUNDING = ["video", "audio", "link"];
const SHOWN = ["image", "panorama", ...SOUNDING];

/** Where the model says, seen from the folder of the run. */
async function targetOf(path: string, base: string, userFolder: UserFolder): Promise<string> {
  if (isAbsolute(path)) return path;
  const [own, name] = /^~[\\/](Desktop|Downloads)(?![^\\/])/.exec(path) ?? [];
  if (own) return join(await userFolder(name as "Desktop"), path.slice(own.length));
  if (/^~[\\/]/.test(path)) return join(homedir(), path.slice(2));
  const target = resolve(base, path);
  const stays = contains(base, target) && contains(realpathLoose(base), realpathLoose(target));
  if (!stays) throw new Error(`target_path 不能离开 ${base}`);
  // "samples/" is a folder, also when there is none yet.
  return /[\\/]$/.test(path) ? target + sep : target;
}

/** Nothing is replaced by an export, so these places are open to a run that nobody watches. */
export async function whyAskedToWrite(
  path: string,
  { workspaceRoot, userFolder }: Pick<AgentContext, "workspaceRoot" | "userFolder">,
): Promise<string> {
  const open = [workspaceRoot, await userFolder("Desktop"), await userFolder("Downloads")].filter(Boolean);
  try {
    const target = realpathLoose(await targetOf(path, workspaceRoot || homedir(), userFolder));
    if (open.some((folder) => contains(realpathLoose(folder), target))) return "";
  } catch {
    // Not within the folder from which it is seen.
  }
  return `没有人在电脑旁时，只能存进绑定的项目文件夹、桌面（~/Desktop）或下载文件夹（~/Downloads），不能存到 ${path}`;
}

/** Sound under another film, and files out to the user's disk. */
export function createExchangeOps(
  media: Pick<MediaTools, "muxReferenceAudio" | "exportMedia" | "exportTo" | "exportLive">,
) {
  const muxRefAudio = withHand("media_mux_ref_audio", "贴回原声失败", async (args, hand) => {
    const film = await hand.medium(args.video_node_id);
    const reference = await hand.sound(args.source_node_id, SOUNDING);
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
    async (args, hand, { workspaceRoot, unattended, userFolder }: AgentContext) => {
      const node = await hand.medium(args.node_id, SHOWN);
      const usual = workspaceRoot ? join(workspaceRoot, "exports") : await userFolder("Downloads");
      const fileName = (node.title || node.id).slice(0, 64);
      const path = trimmedText(args.target_path);
      const outputs = node.liveOutputs ?? [];
      // Who names a film wants the film, and not the photo that was made of it.
      const kind = extname(path).toLowerCase();
      const isItself =
        !!kind && kind === extname(node.address) && !outputs.some(({ name }) => extname(name) === kind);
      const photo = isItself ? [] : outputs.map(({ mediaUrl: url, name }) => ({ url, name }));
      const cancelled = { ok: false, error: "用户取消了导出", code: "user_rejected" };
      // Nobody could answer a dialog of an unattended run.
      if (!path && !unattended) {
        const request = { url: node.address, fileName, defaultDir: usual };
        const written = await (photo.length > 0
          ? media.exportLive({ items: photo, defaultDir: usual })
          : media.exportMedia(request));
        return written ? { ok: true, data: { node_id: node.id, ...written } } : cancelled;
      }
      const target = path ? await targetOf(path, workspaceRoot || homedir(), userFolder) : usual + sep;
      // Several files need a folder.
      const place = photo.length > 1 && extname(target) ? dirname(target) + sep : target;
      const items = photo.length > 0 ? photo : [{ url: node.address, name: fileName }];
      const files = [];
      for (const { url, name } of items) files.push(await media.exportTo(place, { url, fileName: name }));
      return { ok: true, data: { node_id: node.id, ...files[0], ...(files.length > 1 && { files }) } };
    },
  );

  return { muxRefAudio, exportMedia };
}
