import type { KelvoDesktop } from "../common/channels";
import { dataOf } from "./answer";

export function readAsDataUrl(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error ?? new Error(`${(file as File).name ?? "文件"} 读取失败`));
    reader.readAsDataURL(file);
  });
}

/** On the connection, more would hold up everything else that the page says. */
const MESSAGE_MAX = 1024 ** 2;

/**
 * Writes content that only this page has to the media folder, and answers the address under which it is kept.
 * Inlined it would soon make the project too large to be saved.
 */
export async function storeMedia(
  { bridge }: { bridge: KelvoDesktop | undefined },
  content: Blob,
  { prefix, ext, otherwise = "素材没有保存到媒体库" }: { prefix: string; ext: string; otherwise?: string },
): Promise<string> {
  if (!bridge) return readAsDataUrl(content);
  if (content.size > MESSAGE_MAX) {
    const isNamed = content instanceof File && content.name.toLowerCase().endsWith(ext.toLowerCase());
    const path = bridge.pathForFile(isNamed ? content : new File([content], `${prefix}${ext}`));
    const { files } = await dataOf(bridge.media.importPaths({ paths: [path] }), otherwise);
    if (!files[0].ok) throw new Error(files[0].error);
    return files[0].mediaUrl;
  }
  const data = new Uint8Array(await content.arrayBuffer());
  return (await dataOf(bridge.media.save({ data, prefix, ext }), otherwise)).mediaUrl;
}
