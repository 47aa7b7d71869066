/*
 * Checks tool calls that re-create a reference video before they run. validateRefRecToolCall sends
 * each call to the rules for its tool and returns the first refusal as a message for the model, or
 * an empty string if the call may go on. Nothing here changes the state; it only reads which nodes
 * are films and whether a table had dialogue, as recorded from earlier calls.
 */
import { asText, type Fields, trimmedText } from "../../../common/values";
import { type Clip, MAX_XIJU_REF_IMAGES, readClip } from "../clips/reading";
import { DIRECT_SECONDS, missingFields } from "../clips/rules";
import { normaliseRefIds } from "../pictures";
import { BANNED_AI_WORDS, holdsWord, SILENT_SHOT_RE } from "../words";
import type { GuardState } from "./state";

/** The rules under which a reference video is re-created. */

const MAX_XIJU_VIDEO_REFS = 12;

/** Why a clip has too many references; empty when it has not. */
export function tooManyReferences(images: number, all: number): string {
  // Pictures are judged before the total, so a clip over both limits hears of its pictures first.
  if (images > MAX_XIJU_REF_IMAGES) {
    return `拦截：单个分段视频节点的图片参考数最多支持 9 张，当前传了 ${images} 张！请仅保留本段所需的共享底座 + 本段专属关键帧（≤ 9 张）。`;
  }
  return all > MAX_XIJU_VIDEO_REFS
    ? `拦截：generate_video 的 reference_node_ids 最多支持 12 个节点（≤ 9 张参考图 + ≤ 3 段 .wav 参考音频），当前传了 ${all} 个，请精简后再试。`
    : "";
}

function validateRefRecImageArgs(args: Fields): string {
  const [title, prompt] = [trimmedText(args.title), trimmedText(args.prompt)];
  if (title.startsWith("@"))
    return `拦截：参考图标题「${title}」禁止以 @ 开头（画布会自动渲染成 @@ 双符号），请改为不含前缀 @ 的标题（如「图1_主角定妆」或「Clip01_KF1_起幅」）。`;
  if (prompt.length < 30)
    return "拦截：参考图生图提示词过短（不足 30 字），请按 Stage 04 规范写清 3–6 句物理相机视角、动作姿势、环境与保真锁要求。";
  // A grid is refused as a layout, not as a word: "九宫格图" is caught, while "九宫格火锅" passes, since 火
  // is not among the characters that may follow.
  if (
    /九宫格(?:$|[^\u4e00-\u9fa5]|[图拼分构排布形样式的])|3 ?[×x*] ?3(?! ?格)|(?:storyboard|multi-panel)\s+grid/i.test(
      `${title}\n${prompt}`,
    )
  ) {
    return `拦截：「${title || "参考图"}」禁止生成九宫格/多宫格拼图（Grid），每张必须只画 1 个单帧画面，以免进视频节点时误输出分格边框！`;
  }
  const word = BANNED_AI_WORDS.find((banned) => holdsWord(prompt, banned));
  if (word) return `拦截：生图提示词含禁用 AI 假词「${word}」，请删除并改用真实手机/相机光影与肌理描述。`;
  // All four must hold: references are given, all text is forbidden, marks are mentioned, and no
  // phrase within one sentence keeps the original ones.
  const erasesMarks =
    normaliseRefIds(args.reference_node_ids).length > 0 &&
    /(?:无|没有|不要|不得|禁止|不含)(?:出现)?任何文字/.test(prompt) &&
    /包装|品牌|商标|Logo|招牌|灯箱|围裙|店名|印字|字体/i.test(prompt) &&
    !/(?:原有|保留)[^。；\n]{0,16}(?:商标|Logo|品牌|字样|招牌|文字|印字)/i.test(prompt);
  return erasesMarks
    ? "拦截：携带有品牌/包装/招牌参考图时，严禁笼统写「无任何文字」（会把原品牌Logo或店标一起抹掉）！请改为「严格保留 @图X 原有的品牌标识与印刷字样，仅彻底清除参考帧原有的悬浮字幕与旧店铺标志」。"
    : "";
}

const speaks = ({ detail, unquotedDetail }: Clip) => detail !== unquotedDetail;

function validateRefRecVideoArgs(state: GuardState, args: Fields, needsSeconds: boolean): string {
  const clip = readClip(args, state);
  const [missing] = missingFields(clip);
  if (missing) return missing;
  // A changed node may leave its seconds out, but if it names them the range holds. Negating the
  // whole range also refuses NaN.
  if ((needsSeconds || clip.seconds > 0) && !(clip.seconds >= 4 && clip.seconds <= DIRECT_SECONDS)) {
    return `拦截：复刻视频的 seconds 必须按参考片段的时长填写，且在 4–${DIRECT_SECONDS} 秒之间；更长的参考片请先切段。`;
  }
  // Films do not use up the picture limit, though the total below still takes clip.refs whole.
  const images = clip.imageRefs.filter((id) => !state.refRecVideoNodes.has(id));
  // A clip of a talking film may itself be silent, if it says so.
  const isSilent = clip.dialogueLines?.length === 0 || SILENT_SHOT_RE.test(clip.detail);
  // Who changes a clip has no other place to say that nobody speaks in it any more.
  if (needsSeconds && state.refRecHadTableDialogue && !speaks(clip) && !isSilent) {
    return '拦截：拆解表里有人物台词，但本段 detailed_description 没有写任何一句！请把台词逐字写成 <Subject N> speaks in Chinese: "…"；本段确实无人说话时传 dialogue_lines: []。';
  }
  return tooManyReferences(images.length, clip.refs.length);
}

export function validateRefRecToolCall(state: GuardState, tool: string, args: Fields): string {
  if (tool === "generate_image") return validateRefRecImageArgs(args);
  if (tool === "generate_video") return validateRefRecVideoArgs(state, args, true);
  // Other changes to a node, such as a new title, carry no such prompt and pass unchecked.
  if (tool === "canvas_update_node" && /detailed_description:/i.test(asText(args.prompt)))
    return validateRefRecVideoArgs(state, args, false);
  // An empty rows array passes, because every holds for it; missing rows do not.
  const isRagged =
    tool === "canvas_write_table" && !(Array.isArray(args.rows) && args.rows.every(Array.isArray));
  return isRagged
    ? '拦截：canvas_write_table 的 rows 必须是纯字符串二维数组 `[["KF-01", ...], ...]`，严禁传对象数组 `{...}`！'
    : "";
}
