/*
 * Turns a breakdown into one HTML page, returned as a string. Pictures are linked by bare name, so
 * the page has to be saved in the folder that holds them. Texts from the breakdown go through
 * escaped on their way in, and each shot becomes a section with its heading, facts and two sheets.
 */
import { formatTrackSummary, formatTransitionLabel, spanClock } from "../words";
import type { Breakdown, ShotRecord } from "./breakdown";

/**
 * One pass over the text, so the ampersands it writes are not escaped again: "<" becomes "&#60;".
 */
const escaped = (text: unknown) => String(text).replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`);
/**
 * The name is escaped but says is not, so it has to be a fixed text without quotes or markup.
 */
const picture = (name: string, says: string) => `<img src="${escaped(name)}" alt="${says}" loading="lazy">`;
/**
 * Missing and empty texts get no bullet, which lets callers list optional facts without testing
 * them.
 */
const items = (texts: (string | undefined)[]) =>
  `<ul>${texts.flatMap((text) => (text ? `<li>${escaped(text)}</li>` : [])).join("")}</ul>`;

const STYLE = `:root{color-scheme:light dark}body{font:15px/1.7 system-ui,sans-serif;max-width:1100px;margin:32px auto;padding:0 20px}
img{max-width:100%;max-height:460px;border-radius:6px;vertical-align:top;margin:0 8px 8px 0}section{border-top:1px solid #8884;padding:8px 0}small{opacity:.7}`;

function shotSection({
  index,
  start,
  end,
  base,
  features,
  transition_in,
  motion_tracks,
  assets,
}: ShotRecord): string {
  // A confidence of 0 means undecided and shows nothing; 0.65 shows as 65% with who decided.
  const sure = base.confidence > 0 ? `${Math.round(base.confidence * 100)}% · ${base.decided_by}` : "";
  const facts = [
    `${formatTransitionLabel(transition_in)} · ${features.camera_primitive_zh}`,
    ...motion_tracks.map(formatTrackSummary),
    ...base.measured,
    ...(base.seen ?? []),
    base.uncertain,
    base.disputed,
  ];
  return `<section><h3>${escaped(`#${index} ${spanClock(start, end)} · ${base.label_zh}`)} <small>${escaped(sure)}</small></h3>${items(facts)}${picture(assets.sheet, "关键帧")}${picture(assets.motion_sheet, "运动轨迹")}</section>`;
}

export const reportOf = ({ source, summary, assets, shots }: Breakdown) => `<!doctype html>
<html lang="zh-CN"><meta charset="utf-8"><title>${escaped(source.filename)} · 拆解报告</title><style>${STYLE}</style>
<h1>${escaped(source.filename)}</h1>
<p>${escaped(`${source.duration.toFixed(1)} 秒 · ${source.width}×${source.height} · ${source.has_audio ? "含音轨" : "无音轨"}`)}</p>
${items([summary.verdict, ...summary.aspects])}
<p><small>本报告只测量切镜、运镜和画面运动；人声、配乐、节拍、包装层和画面文字没有测量。青色箭头是相机，橙红、紫、绿色折线是前景轨迹。</small></p>
${picture(assets.motion_storyboard, "全片总览")}
${shots.map(shotSection).join("\n")}
</html>
`;
