import { promptMarker } from "../../prompts/prompt-tokens";
import { asNumber, cleanText } from "../../values";

/* The references of a long film's segment: how many may go along, and what a prompt says of each. */

export interface H3Reference {
  id?: string;
  /** A ready token; else one is made of the id. */
  marker?: string;
  /** Pictures: tail_frame, keyframe, character, anchor, product, scene, unknown. Videos: tail_clip, ref_clip. */
  role?: string;
  label?: string;
  name?: string;
  /** Whom or what a picture shows, where several may show the same. */
  shows?: string;
  /** Of a voice sample. */
  speaker?: string;
}

export interface H3References<Ref = H3Reference> {
  images: Ref[];
  videos: Ref[];
  audios: Ref[];
}

export const roleOf = (ref: H3Reference) => (ref.role ?? "").toLowerCase();

export const formatMarker = (ref: H3Reference, slotLabel = "") =>
  ref.marker || (ref.id ? promptMarker(ref.id) : slotLabel);

const KEEP_PRIORITY = new Map(
  Object.entries({ tail_frame: 5, keyframe: 5, character: 4, anchor: 4, product: 3, unknown: 3, scene: 2 }),
);
const imagePriorityRank = (ref: H3Reference) => KEEP_PRIORITY.get(roleOf(ref)) ?? 1;

/** Voices are served first, then videos; of the pictures the least needed go. The kept ones stay in their order. */
export function trimRefsToH3Budget<Ref extends H3Reference>({
  images = [],
  videos = [],
  audios = [],
  maxImages = 9,
  maxVideos = 1,
  maxAudios = 3,
  maxTotal = 12,
}: Partial<H3References<Ref>> & {
  maxImages?: number;
  maxVideos?: number;
  maxAudios?: number;
  maxTotal?: number;
} = {}): H3References<Ref> {
  const first = (refs: Ref[], ...limits: number[]) =>
    refs.slice(0, Math.max(0, Math.min(...limits.map(asNumber))));
  const keptAudios = first(audios, maxAudios);
  const room = (asNumber(maxTotal) || 12) - keptAudios.length;
  const keptVideos = first(videos, maxVideos, room);
  // Everybody has one before anybody has a second.
  const turnOf = ({ shows }: Ref, at: number) =>
    shows ? images.slice(0, at).filter((other) => other.shows === shows).length : 0;
  const turns = new Map(images.map((image, at) => [image, turnOf(image, at)]));
  const ranked = images.toSorted(
    (a, b) => turns.get(a)! - turns.get(b)! || imagePriorityRank(b) - imagePriorityRank(a),
  );
  const keptImages = first(ranked, maxImages, room - keptVideos.length);
  return {
    images: images.filter((image) => keptImages.includes(image)),
    videos: keptVideos,
    audios: keptAudios,
  };
}

export function buildRefSubjectLine(tag: string, ref: H3Reference, slotLabel = ""): string {
  const name = cleanText(ref.label || ref.name);
  const label = name && `（${name}）`;
  const sentences = new Map(
    Object.entries({
      tail_frame: "上一段末帧画面，负责与前段末尾精确对齐起幅构图、人物姿态与环境光线；不冻结后续动作。",
      tail_clip:
        "上一段尾段动作参考，负责继承末尾运动方向、镜头速度与空间节奏，从末尾瞬间向后无缝续演；不重复已播动作。",
      keyframe: "本段首帧关键帧，负责第 0 帧开场构图、景别与机位光影对齐；随后按指令自然展开表演。",
      scene: `统一场景空镜${label}，负责室内外环境结构、陈设与整体光影色调一致；不提供人物。`,
      unknown: `参考图${label}，负责图中人物或物品的外观全程一致；不提供动作。`,
      product: `产品实物参考${label}，负责产品外形、材质与标识图案一致；不提供人物动作。`,
      ref_clip: "参考视频，负责动作节奏、运镜轨迹与剪辑切点参考；不提供角色外貌。",
    }),
  );
  const look = `主体形象参考${label}，负责人物五官、发型、肤色、体型与服装外观全程一致；不提供动作。`;
  return `${tag}：来自 ${formatMarker(ref, slotLabel)} 的${sentences.get(roleOf(ref)) ?? look}`;
}

const RETENTIONS = new Map(
  Object.entries({
    tail_frame: "（出现在 [Shot 1]）：partially_preserved - 起幅精确对齐上段末帧，随后无缝运动演化。",
    tail_clip:
      "（出现在 [Shot 1]）：partially_preserved - 继承尾段运动矢量与运镜惯性并向后延续，不复演旧内容。",
    keyframe: "（出现在 [Shot 1]）：partially_preserved - 起幅对齐首帧构图与机位，随后自然推进动作。",
    ref_clip:
      "（出现在全段）：partially_preserved - 保持参考视频的运动节奏、构图与运镜，不照搬无关画面元素。",
  }),
);

export const buildRefRetentionLine = (tag: string, ref: H3Reference) =>
  tag +
  (RETENTIONS.get(roleOf(ref)) ?? "（出现在全段）：fully_preserved - 外观特征、材质或环境风格全程保持一致。");
