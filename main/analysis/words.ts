/*
 * Gives the Chinese wording for cuts, camera moves and tracks, and turns values of unknown type
 * into short texts and tidy numbers. The tables are maps that take a key of any type, so a raw
 * value can be looked up unchecked and simply finds nothing. The formatters build on firstText and
 * rounded, which absorb missing input, so that a label comes out even from an empty record.
 */
import { cleanText, cutTo, fieldsOf, isRecord, listOf } from "../../common/values";

/** How cuts and movements are called, and how what an engine or a model tells of them is read. */

const table = (names: Record<string, string>) => new Map<unknown, string>(Object.entries(names));

/**
 * Keys must be in lower case, because formatTransitionLabel lowers a name before it looks here.
 */
export const TRANSITION_ZH = table({
  start: "开场",
  cut: "硬切",
  jump: "跳切",
  fade: "淡入淡出",
  flash: "闪白转场",
  dissolve: "交叉叠化",
  wipe: "划像擦除",
  slide: "推拉滑入",
  zoom: "变焦转场",
  spin: "旋转转场",
  blur: "模糊过渡",
  glitch: "故障转场",
  shake: "震动卡点",
  match_cut: "匹配剪辑",
  beat_cut: "卡点快切",
  whip: "甩镜转场",
});
const DIRECTION_ZH = table({
  left: "向左",
  right: "向右",
  up: "向上",
  down: "向下",
  in: "推进",
  out: "拉远",
});

export const CAMERA_PRIMITIVE_ZH = table({
  static: "固定机位",
  static_with_subject_motion: "固定机位(主体动态)",
  dolly_in: "物理推进(Dolly In)",
  dolly_out: "物理拉远(Dolly Out)",
  zoom_in: "变焦放大(Zoom In)",
  zoom_out: "变焦缩小(Zoom Out)",
  pan_left: "左摇(Pan Left)",
  pan_right: "右摇(Pan Right)",
  tilt_up: "上仰(Tilt Up)",
  tilt_down: "下俯(Tilt Down)",
  truck_left: "左横移(Truck Left)",
  truck_right: "右横移(Truck Right)",
  orbit_arc: "环绕运镜(Orbit)",
  roll_cw: "顺时针旋转(Roll CW)",
  roll_ccw: "逆时针旋转(Roll CCW)",
  whip_pan: "高速甩镜(Whip Pan)",
  handheld_follow: "手持跟拍/微晃",
  smooth_move: "平滑复合运镜",
});

/**
 * Looked up as given, without lowering the case, so a name must match exactly. An unknown shape
 * falls back to a general word in formatTrackSummary.
 */
export const PATH_SHAPE_ZH = table({
  linear: "直线位移",
  arc: "弧线轨迹",
  oscillate: "往返摆动",
  rise: "上升位移",
  drop: "下落位移",
  radial: "缩放/扩散",
});

export const EASING_ZH = table({
  constant: "匀速",
  ease_in: "渐快加速",
  ease_out: "缓出减速",
  burst: "中段爆发",
});

/** The first of the values that is a text, on one line and no longer than this. */
export function firstText(most: number, ...values: unknown[]): string {
  // Blank texts are passed over, so the order of the arguments is their rank; with none left the
  // result is empty.
  const texts = values.map(cleanText);
  return cutTo(texts.find(Boolean) ?? "", most);
}

/** 0 for what is no number. */
export function rounded(value: unknown, decimals: number): number {
  // Texts that hold a number count as well: "1.239" to 2 decimals gives 1.24. Infinity becomes 0.
  const number = Number(value);
  return Number.isFinite(number) ? Math.round(number * 10 ** decimals) / 10 ** decimals : 0;
}

/** 1:05.0 */
export function formatShortClock(seconds: unknown): string {
  // Rounded to tenths before minutes are split off, so 59.96 gives 600 tenths and reads 1:00.0,
  // not 0:60.0. Negative times become 0.
  const tenths = Math.round(Math.max(0, Number(seconds) || 0) * 10);
  return `${Math.floor(tenths / 600)}:${((tenths % 600) / 10).toFixed(1).padStart(4, "0")}`;
}
export const spanClock = (start: unknown, end: unknown) =>
  `${formatShortClock(start)} – ${formatShortClock(end)}`;

/**
 * The detail's type outranks the given name, and "cut" stands in for both. Type "whip" with
 * direction "left" gives 甩镜转场(向左); an unknown type is shown as it is, an unknown direction is left
 * out.
 */
export function formatTransitionLabel(given: unknown, detail?: unknown): string {
  const { type, direction } = fieldsOf(detail);
  const kind = firstText(24, type, given, "cut").toLowerCase();
  const way = DIRECTION_ZH.get(firstText(16, direction).toLowerCase());
  return `${TRANSITION_ZH.get(kind) ?? kind}${way ? `(${way})` : ""}`;
}

export function pointOf(value: unknown): [number, number] | null {
  const [x, y] = listOf(value);
  // A list with fewer than two entries is no point; entries after the second are ignored.
  return y === undefined ? null : [rounded(x, 2), rounded(y, 2)];
}

export function formatTrackSummary(track: unknown): string {
  if (!isRecord(track)) return "";
  const told = firstText(100, track.description);
  // A ready description replaces everything that would be put together below.
  if (told) return told;
  const [id, target] = [firstText(8, track.id, "T1"), firstText(40, track.target)];
  const shape = firstText(
    20,
    track.pathShapeZh,
    PATH_SHAPE_ZH.get(track.path_shape ?? track.pathShape),
    "位移",
  );
  // An unreadable point drops out of the list, and the arrow is drawn only when both ends are
  // left.
  const ends = [pointOf(track.from), pointOf(track.to)].flatMap((point) =>
    point ? `[${point.map((side) => side.toFixed(2))}]` : [],
  );
  return [
    target ? `${target}(${id})` : `前景区域${id}`,
    firstText(20, track.direction_zh, track.directionZh),
    ends.length === 2 ? ` ${ends.join("→")}` : "",
    `（${[shape, EASING_ZH.get(track.easing)].filter(Boolean).join("·")}）`,
  ].join("");
}
