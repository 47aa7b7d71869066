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
  const data = new Uint8Array(await content.arrayBuffer());
  return (await dataOf(bridge.media.save({ data, prefix, ext }), otherwise)).mediaUrl;
}
