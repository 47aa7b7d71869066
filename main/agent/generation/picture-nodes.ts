import type { MiraboImageResult } from "../../../common/gateway";

/** What the gateway answered, as far as nodes are made from it. */
export interface GeneratedImages {
  files: Pick<MiraboImageResult["files"][number], "mediaUrl" | "filePath">[];
  credits: number | null;
}

/** What was ordered, as far as its nodes show it. */
export interface PictureOrder {
  title: string;
  prompt: string;
  ratio: string;
  modelId: string;
  reference_node_ids: string[];
  /** The node of which the picture is another version, and the tool that made it. */
  derivedFrom?: string;
  derivedKind?: string;
  /** Stands in when the gateway names no price. */
  estimate: number | null;
}

const cents = (credits: number) => Math.round(credits * 100) / 100;

/** Each picture's part of the price; the first takes what the division leaves. */
function sharesOf(total: number, parts: number): number[] {
  const share = cents(total / parts);
  return Array.from({ length: parts }, (_, index) =>
    index === 0 ? Math.max(0, cents(total - share * (parts - 1))) : share,
  );
}

/** A finished node for each picture. */
export function nodesFor(order: PictureOrder, { files, credits }: GeneratedImages) {
  const { title, estimate, ...wish } = order;
  const total = credits ?? estimate;
  const shares = total === null ? [] : sharesOf(total, files.length);
  return files.map((file, index) => ({
    kind: "image",
    title: files.length > 1 ? `${title}（${index + 1}/${files.length}）` : title,
    ...wish,
    src: file.mediaUrl,
    path: file.filePath,
    status: "ready",
    credits: shares[index],
  }));
}
