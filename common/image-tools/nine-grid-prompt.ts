/*
 * Builds the single Chinese prompt that asks an image model for a sheet of 3 × 3 shots. A draft's
 * references are first reduced to those that can be sent, each with a known role; the sentences
 * that lock people, scene, product and style are written from that list. The prompt then joins
 * layout, story, locks, beats and style without separators, so every piece carries its own
 * punctuation and an empty string drops out unnoticed. The proposal of a role for the next
 * reference goes through the same reduction, so it agrees with what the prompt will say.
 */
import { NINE_REF_LIMIT, NINE_REF_ROLES, NINE_SCHEMES, NINE_STYLES } from "./nine-grid";

export interface NineReference {
  id: string;
  name: string;
  src: string;
  role: string;
  /** It follows the picture of the node itself. */
  from?: "node";
}

export interface NineGridDraft {
  scheme: string;
  refs: NineReference[];
  style: string;
  ratio: string;
  tier: string;
  story: string;
  /** Thin lines between the cells. */
  frame: boolean;
  /** What the user wrote for each cell. */
  beats: string[];
  /** What stood there before a model wrote them anew. */
  earlier?: string[];
}

/**
 * An own-property check keeps an id such as "toString" from reaching the object's prototype;
 * unknown ids get the story scheme.
 */
export const nineScheme = (id: string) =>
  Object.hasOwn(NINE_SCHEMES, id) ? NINE_SCHEMES[id] : NINE_SCHEMES.story;
export const nineRefRole = (id: string) => NINE_REF_ROLES.find((role) => role.id === id);

/** The references that are sent, in their order, each with what it stands for. */
export function nineGridRefs({ scheme, refs }: Pick<NineGridDraft, "scheme" | "refs">): NineReference[] {
  const { roles } = nineScheme(scheme);
  // References without a picture go before the cut, so an empty slot takes none of the four
  // places.
  const sent = refs.filter(({ src }) => src).slice(0, NINE_REF_LIMIT);
  const taken = new Set(sent.map(({ role }) => role));
  // Two people must not share a name.
  const usual = (index: number) => [roles[index], ...roles].find((role) => !taken.has(role)) ?? roles[index];
  // A known role stays even when two references share it. An unknown one gets the scheme's role
  // for its position, or the first role not taken: in "mood", the refs scene, scene, nobody,
  // product turn the third into characterA.
  return sent.map((ref, index) => ({ ...ref, role: nineRefRole(ref.role) ? ref.role : usual(index) }));
}

/** What one more reference would stand for. */
export function nineNextRole(draft: Pick<NineGridDraft, "scheme" | "refs">): string {
  const taken = new Set(nineGridRefs(draft).map(({ role }) => role));
  // The scheme's roles come first, then the rest, so a full "story" sheet of four would go on to
  // characterC. With at most four references against six roles a free one is found, and the
  // fallback only satisfies the type.
  const order = [...nineScheme(draft.scheme).roles, ...NINE_REF_ROLES.map(({ id }) => id)];
  return order.find((role) => !taken.has(role)) ?? "characterA";
}

/** What the nine cells show: the user's own words, else the scheme's. */
export const nineGridBeats = ({ scheme, beats }: Pick<NineGridDraft, "scheme" | "beats">): string[] =>
  nineScheme(scheme).beats.map((usual, index) => beats[index]?.trim() || usual);

const SAME_PEOPLE =
  "脸型、五官比例、眼睛、鼻子、嘴巴、发型发色、年龄感、体型、身高差、服装与配饰都以参考图为准，禁止重新设计人物、换成长得像的演员、美颜、磨皮或改年轻。";
const ONE_PERSON_NINE_TIMES =
  "同一个人在九格里长得完全一样（是一个人的九个镜头，不是九个长得像的人）；哪一格的脸和参考图对不上就重画那一格。";

function people(refs: { place: string; role: string; label: string }[], scheme: string): string[] {
  const cast = refs.filter(({ role }) => role.startsWith("character"));
  if (cast.length === 0) return [];
  const names = cast.map(({ label }) => label).join("、");
  // The rule against swapping sides is used only when at least two people are cast.
  const axis = scheme === "dialogue" ? "正反打时两个人的左右位置和视线方向也不能互换。" : "";
  return [
    `人物锁定（最高优先级）：${cast.map(({ place, label }) => `${place} 里的人就是${label}，九格里${label}必须还是这张脸`).join("；")}。${SAME_PEOPLE}`,
    cast.length > 1
      ? `${names}是不同的人：不能互换身份，不能混脸（用一个人的五官配另一个人的头发），不能变成第三个人，也不能多出别的人。${axis}`
      : "如果这张图里有好几个人，他们全部保留，不能把谁换成新面孔，也不能混脸。",
    ONE_PERSON_NINE_TIMES,
  ];
}

function references(draft: NineGridDraft): string[] {
  // Numbers follow the order of the list, so the pictures must be sent in that same order or 图1
  // would point to another one.
  const refs = nineGridRefs(draft).map(({ role }, index) => {
    const { label = "", lock = "" } = nineRefRole(role) ?? {};
    return { place: `图${index + 1}`, role, label, lock };
  });
  if (refs.length === 0) return [];
  const parts = refs.map(({ place, label, lock }) => `${place} = ${label}（${lock}，以${place}为准）`);
  // Only the first reference of a role gets a lock sentence; a second scene is still listed in the
  // division of roles.
  const first = (role: string, say: (place: string) => string) => {
    const found = refs.find((ref) => ref.role === role);
    return found ? say(found.place) : "";
  };
  return [
    `这场戏以附带的 ${refs.length} 张参考图为唯一人物与场景基准：参考图就是这场戏的定妆照和置景照，九格是它的九次重拍，只换机位、景别和动作，不换人、不换景、不换衣服。`,
    `参考图分工（按发送顺序）：${parts.join("；")}。`,
    ...people(refs, draft.scheme),
    first(
      "scene",
      (place) =>
        `场景锁定：${place} 是这场戏的空间，房间结构、家具、桌面陈设、窗外景色、光位和色温都以它为准，不换房子、不换时间、不添家具。`,
    ),
    first(
      "product",
      (place) =>
        `产品锁定：${place} 是产品本体，外形、比例、材质、颜色、包装和 logo 位置都以它为准，不改包装、不虚构配件。`,
    ),
    first("style", (place) => `画风锁定：${place} 定色彩、影调与镜头质感，九格统一用这一套。`),
  ];
}

/** One sheet with nine shots of a scene. */
export function nineGridPrompt(draft: NineGridDraft): string {
  const { ratio } = draft;
  const story = draft.story.trim();
  // Falls back by position to the cinematic style, whose text does not speak of a reference
  // picture as that of "original" does.
  const style = NINE_STYLES.find(({ id }) => id === draft.style) ?? NINE_STYLES[1];
  const beats = nineGridBeats(draft).map((beat, index) => `${index + 1}. ${beat}`);
  // Kept in a variable because its length also decides whether the closing self-check against the
  // references is added.
  const locks = references(draft);
  return [
    `生成一张 ${ratio} 的九宫格分镜图：3 列 × 3 行共九格，整体是一张图，九格严格等大、对齐、间距均匀，每一格与整图同比例（整图 ${ratio} 九等分，每格仍是 ${ratio}）。`,
    "先定版式再定内容：一格一个镜头，只做一件事，不要一格里塞两个动作，也不要两格重复同一件事。",
    story ? `故事：${story}` : "",
    ...locks,
    `九格按从左到右、从上到下的顺序推进：${beats.join("；")}。`,
    "九格是同一场戏：同样的人物（脸、五官、发型、发色、服装、配饰完全一致，不是九个长得像的人），同一个地点和时间，同一套布光（主光方向、色温、对比）和同一套调色，不要一格一个风格。",
    `画面风格：${style.text}。`,
    draft.frame
      ? "格与格之间用细直线分隔，边框平直，九格等宽等高，不要手绘的歪框。"
      : "不要边框和分隔线，九格只靠构图与光线区分。",
    "画面里不要出现文字、数字、字幕条、标签、箭头、辅助线、水印、logo 或品牌字样；不要做成海报、杂志页或带外框的版式。",
    `整张画幅 ${ratio}，九格占满画面，四周不留白边。`,
    locks.length > 0
      ? "出图前逐格自查：九格里的每张脸、每件衣服、每样陈设都要和参考图一一对上，对不上就重画，不能交出一张长得像的人凑成的图。"
      : "",
  ].join("");
}
