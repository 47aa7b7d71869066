import { isDeepStrictEqual } from "node:util";
import { isSameFilm } from "../../../common/film-names";
import { asText, trimmedText } from "../../../common/values";
import type { RequestedCall } from "../../agent/types";
import type { ToolArgs } from "../../base/tools/record";
import { clipsOf } from "../clips/audit";
import { clipNumberOf } from "../pictures";
import {
  extractNormalizedDialogueRows,
  filmTitleOf,
  isStoryboardTable,
  type Table,
  tableOf,
} from "../storyboard/table";
import { nameOf, plannedClips } from "./film";
import { secondsOf } from "./length";
import type { Production } from "./production";

/** Once a film is done, its rules hold for what its storyboard has, and for nothing else. */

/** Made clips that are written anew stand in another group, with a number behind the film's name. */
export const isItsName = (production: Production, name: string) =>
  [nameOf(production), production.guard.state.storyboardTableSnapshot?.title].some((one = "") =>
    isSameFilm(filmTitleOf(one), filmTitleOf(name)),
  );

function isItsClip(production: Production, args: ToolArgs): boolean {
  const [group, number] = [trimmedText(args.segment_group), clipNumberOf(args)];
  const planned = plannedClips(production);
  // A storyboard that names no clips may have any.
  const isPlanned = planned.length > 0 ? planned.includes(number) : number > 0 && !!production.tableBefore;
  return isPlanned && (group === "" || isItsName(production, group));
}

/**
 * It may have been renamed and written anew, and models miss a length by a second or two. The list of another clip may have
 * the same columns, but is not as long as a film.
 */
function isItsStoryboard(production: Production, args: ToolArgs, old: Table): boolean {
  const table = tableOf(args);
  const linesOf = ({ rows, columns }: Table) => extractNormalizedDialogueRows(rows, columns).norms;
  const [known, given] = [linesOf(old), linesOf(table)];
  const kept = known.filter((line) => given.includes(line)).length;
  const { isDuanju, state } = production.guard;
  const [before, seconds] = [old, table].map((one) => secondsOf(one, isDuanju));
  const isLong = seconds * 3 >= before * 2 || state.filmSeconds.some((one) => Math.abs(one - seconds) <= 2);
  const isAlike = isDeepStrictEqual(table.columns, old.columns) && isLong;
  return isItsName(production, asText(args.title)) || (kept > 0 && kept * 2 >= known.length) || isAlike;
}

/** Whether the call makes a clip or a storyboard that is none of the film's. All calls of a step are judged by the same one. */
export function liesBeside(production: Production, { tool, args }: RequestedCall): boolean {
  const { isChange, guard, tableBefore } = production;
  if (!isChange || !guard.active) return false;
  if (tool === "generate_video") return args.audited !== true && !isItsClip(production, args);
  if (tool !== "canvas_write_table") return false;
  return !tableBefore || !isStoryboardTable(args) || !isItsStoryboard(production, args, tableBefore);
}

/** An audit would take such a clip for one of the film's, and lay it in its place. */
export function unneededAudit(production: Production, { tool, args }: RequestedCall): string {
  if (tool !== "audit_video_prompt") return "";
  const others = clipsOf(args)
    .map((clip): ToolArgs => ({ ...args, ...clip }))
    .filter((clip) => liesBeside(production, { tool: "generate_video", args: clip }));
  const names = others.map(({ title }) => `「${asText(title) || "未命名"}」`).join("");
  return (
    names &&
    `${names}不在这部片子的分镜里。是片子里的分段，就写明 segment_index 重审；要加进剧情就先改分镜；片子以外的镜头不用审查，直接用 generate_video 建出来。`
  );
}
