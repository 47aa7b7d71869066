/*
 * Adds the bar with shot count, length and progress to groups that carry replicate data, and runs
 * the storyboard when its button is clicked. The markup is worked out afresh from the children at
 * each call of the groupBar hook, so no progress is stored here.
 */
import { replicateTimeLabel } from "../../../common/models/duration-control";
import { isRunning } from "../../../common/records/node-status";
import { escapeHtml } from "../../markup";
import type { Canvas } from "../core/canvas";

/** The bar of a group that re-creates a video shot by shot: how far it is, and the button that goes on. */
export function installReplicateBar(canvas: Canvas) {
  // Undefined means that this group has no bar; createGroupFromSelection relies on that answer to
  // tell which emptied groups it may remove.
  canvas.hooks.groupBar.add((group) => {
    if (!group.replicate) return undefined;
    const shots = canvas.groupChildren(group.id).filter((node) => node.type === "video" && node.replicate);
    const ready = shots.filter((shot) => shot.status === "ready").length;
    const running = shots.some((shot) => isRunning(shot) || canvas.generationTasks.has(shot.id));
    // Also true without any shots, which keeps the button disabled when there is nothing to
    // submit.
    const done = ready === shots.length;
    const total = Number(group.replicate.total) || 0;
    const chips = [
      `<span class="badge">${shots.length} 镜</span>`,
      total > 0 ? `<span class="badge" title="原片总时长（只读）">${replicateTimeLabel(total)}</span>` : "",
      shots.length > 0 ? `<span class="badge">${ready}/${shots.length} 已出片</span>` : "",
    ].join("");
    // Running wins over done, so a finished shot that is being made again shows as under way.
    const label = running ? "出片中" : done ? "已出片" : "开始复刻";
    // With 3 shots of which 1 is ready, the hint speaks of 2.
    const hint = done ? "这套分镜已全部出片" : `提交 ${shots.length - ready} 个镜头`;
    const disabled = running || done ? " disabled" : "";
    return `<div class="group-bar"><span class="group-chips" title="镜头时长继承原片，不能单独改">${chips}</span><button type="button" class="button small primary" data-replicate-run="${escapeHtml(group.id)}" title="${hint}"${disabled}>${label}</button></div>`;
  });
  canvas.controls.add({
    on: "click",
    attribute: "data-replicate-run",
    stop: true,
    run({ node }) {
      if (node) void canvas.runReplicateStoryboard(node);
    },
  });
}
