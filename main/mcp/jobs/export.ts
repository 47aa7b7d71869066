import { randomUUID } from "node:crypto";
import { constants, realpathSync } from "node:fs";
import { copyFile } from "node:fs/promises";
import { extname, isAbsolute, join } from "node:path";
import { asText } from "../../../common/values";
import { type Access, readNode, type Scope } from "./access";
import { localMediaPath } from "./media-address";
import { Refusal } from "./records";
import { MEDIA_TYPES, sourceOf } from "./references";

const NAMELESS = "Kelvo Design";

/** A name that every file system takes. */
function exportName(title: unknown, extension: string): string {
  const clean = (asText(title) || NAMELESS)
    .replace(/[<>:"/\\|?*\u0000-\u001f]/g, "_")
    .replace(/[\s.]+$/, "")
    .slice(0, 60)
    // The cut may fall into the middle of a character.
    .replace(/[\ud800-\udbff]$/, "");
  return `${clean || NAMELESS}-${randomUUID().slice(0, 12)}${extension.toLowerCase()}`;
}

/** Copies a medium of the canvas into the one folder that the user opened to outside agents. */
export function createExport({ access, mediaDir }: { access: Access; mediaDir(): string }) {
  return async (request: { project_id: string; node_id: string }, scope: Scope) => {
    const { project_id, node_id } = request;
    const { exportDirectory } = await access.permission(project_id, "read", scope);
    if (!isAbsolute(exportDirectory)) throw new Refusal("请先在 Kelvo 设置中选定本机导出目录");
    const { node } = await readNode(access.canvasOf(project_id, scope), node_id);
    if (!MEDIA_TYPES.includes(node.type)) throw new Refusal("请选择已有图片、音频或视频的画布节点");
    const source = localMediaPath(sourceOf(node), mediaDir());
    const current = await access.permission(project_id, "read", scope);
    if (current.exportDirectory !== exportDirectory) throw new Refusal("导出目录已更改，请重新发起导出");
    try {
      // A link in its place would lead the copy somewhere that the user never chose.
      if (realpathSync(exportDirectory) !== exportDirectory) {
        throw new Refusal("导出目录位置已改变，请在 Kelvo 里重新选择");
      }
      const path = join(exportDirectory, exportName(node.title, extname(source)));
      await copyFile(source, path, constants.COPYFILE_EXCL);
      return { project_id, node_id, path };
    } catch (error) {
      throw error instanceof Refusal ? error : new Refusal("Kelvo 无法写入已选导出目录");
    }
  };
}
