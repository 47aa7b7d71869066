import type { MediaFileKind } from "../../common/records/media";
import { dataOf } from "../answer";
import type { Workshop } from "./workshop";

/** None when the user thinks better of it. */
export async function pickPaths({ bridge }: Workshop, kind: MediaFileKind, title: string): Promise<string[]> {
  const { files } = await dataOf(bridge.media.pickFiles({ title, kinds: [kind] }), "打开文件框失败");
  return files.map(({ path }) => path);
}

/** Copies into the media folder, and answers those that are of the kind. */
export async function importPaths(
  { bridge }: Workshop,
  kind: MediaFileKind,
  paths: string[],
  otherwise: string,
) {
  const { files } = await dataOf(bridge.media.importPaths({ paths }), otherwise);
  const taken = files.flatMap((file) =>
    file.ok && file.kind === kind ? { src: file.mediaUrl, name: file.name } : [],
  );
  const [refusal] = files.flatMap((file) => (file.ok ? [] : file.error));
  if (taken.length === 0 && refusal) throw new Error(refusal);
  return taken;
}
