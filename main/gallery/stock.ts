import { readFile } from "node:fs/promises";
import { extname, join } from "node:path";
import { asText, fieldsOf, recordsOf } from "../../common/values";
import { readJson } from "../base/json-files";
import type { MediaFolder } from "../gateway/types";

export interface StockOptions {
  stockDir: string;
  ensureCachedFile(address: string): Promise<string>;
  media: Pick<MediaFolder, "saveMedia">;
}

const FILES: Record<string, string> = { costumes: "costume-zh.json", poses: "pose-zh.json" };
const TITLES = ["标题", "title", "服装名称", "姿势名称", "id"];

/** Each kind of item has its own names for the same thing. */
const firstOf = (item: object, names: string[]) =>
  asText(names.map((name) => fieldsOf(item)[name]).find(Boolean));

const pictureOf = (item: object) =>
  (fieldsOf(item).custom ? "" : "kelvo-gallery://asset/") + firstOf(item, ["原图", "缩略图"]);

export const searchTextOf = (item: object) => firstOf(item, ["检索", ...TITLES]).toLowerCase();

export const summaryOf = (item: object) => ({
  id: firstOf(item, ["id"]),
  title: firstOf(item, TITLES),
  category: firstOf(item, ["分区", "分类", "体系"]) || (fieldsOf(item).custom ? "自定义人像" : ""),
  sub: firstOf(item, ["发型名称", "角度", "关键词"]),
  thumb: pictureOf(item),
});

/** The portraits, costumes and poses that come with the program. */
export function createStock({ stockDir, ensureCachedFile, media }: StockOptions) {
  const list = (kind: string) =>
    recordsOf(readJson(join(stockDir, "data", FILES[kind] ?? "portrait-zh.json")));

  /** A copy in the media folder, which no update takes away from its node. */
  async function copy(kind: string, id: string) {
    const item = list(kind).find((one) => asText(one.id) === id);
    if (!item) return undefined;
    const source = await ensureCachedFile(pictureOf(item));
    const saved = await media.saveMedia(await readFile(source), "gallery", extname(source));
    return { ...saved, title: firstOf(item, TITLES) };
  }

  return { list, copy };
}
