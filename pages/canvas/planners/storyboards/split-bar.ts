/*
 * Builds the title bar of a split group as markup: the step reached, one main button with a hint,
 * and the counts. Everything is derived from the canvas at each call and nothing is stored, so the
 * bar is right only as of the last drawing. What is due comes from the same functions that the
 * buttons' actions use, so the number on the recast button is the number its dialog will offer.
 */
import { replicateTimeLabel } from "../../../../common/models/duration-control";
import type { IconName } from "../../../markup";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { actionButton, chip, waitingButton, wizardBar } from "../bar";
import { groupWorkOf } from "../group-work";
import { isShotRunning } from "../shot-runs";
import { isToBeFilmed, repaintOf, shotsToRepaint, splitRoleReplaced, splitRoleSlots } from "./recast";

const STEPS = ["换角色", "确认重绘帧", "出片"];

export function splitGroupBarMarkup(canvas: Canvas, group: CanvasNode): string {
  const shots = canvas.splitShots(group);
  const roles = splitRoleSlots(canvas, group);
  const replaced = roles.filter(splitRoleReplaced).length;
  const ready = shots.filter(({ status }) => status === "ready").length;
  const due = shotsToRepaint(canvas, group).length;
  // Counted from 1. A single repainted frame is enough for step 3, and deleting the last one leads
  // back to step 2, or to step 1 if no card has a face.
  const current = shots.some((shot) => repaintOf(canvas, shot)) ? 3 : replaced > 0 ? 2 : 1;
  const main = (action: string, label: string, icon: IconName) =>
    actionButton(`data-split-${action}`, group.id, label, { icon, tone: "primary" });

  const isFilming = shots.some((shot) => isShotRunning(canvas, shot));
  // Finished shots alone do not suffice: with two ready and one of them given a newer frame, the
  // group counts as not filmed and the ordinary hint returns.
  const isFilmed = ready > 0 && !shots.some((shot) => isToBeFilmed(canvas, shot));
  function film(label: string, hint: string): [action: string, hint: string] {
    // Running goes before finished, and the caller's own hint is shown only when neither holds.
    const told = isFilming
      ? "镜头正在出片"
      : isFilmed
        ? "镜头都出片了：点任一镜工具栏上的「剪辑」就能拼起来"
        : hint;
    return [main("run", label, "sparkles"), told];
  }

  function next(): [action: string, hint: string] {
    if (current === 3) return film("出片", "重绘帧已经铺在画布上，逐张看过没问题就点出片");
    if (current === 2) {
      return [
        main("recap", `换角重拍 · ${due}`, "users"),
        `点右边「换角重拍」，按原片每一镜的动作重绘 ${due} 张帧，先看图再决定要不要出片`,
      ];
    }
    // Without role cards there is nobody to replace, so filming is offered although the bar still
    // stands at step 1.
    if (roles.length === 0) return film("直接出片", "这条片子里没识别到人，仍然可以直接出片");
    return [
      main("upload", "上传人物照片", "upload"),
      "把你的人物照片拖到下面的虚线框里，想换几个角色就拖几个",
    ];
  }
  const [action, hint] = next();
  // A frame that failed, or a face that came later.
  const rest =
    current === 3 && due > 0 ? actionButton("data-split-recap", group.id, `换角重拍 · ${due}`) : "";
  // While work is going on both buttons give way to a waiting one; the hint and the figures stay.
  const isBusy = groupWorkOf(canvas, group) || isFilming;
  const total = group.split?.total;

  return wizardBar({
    steps: STEPS.map((label, at) => ({ label, isDone: at + 1 < current })),
    current,
    actions: isBusy ? [waitingButton("处理中…")] : [rest, action],
    figures: [
      chip(`${shots.length} 镜`, { icon: "film" }),
      total ? chip(replicateTimeLabel(total), { icon: "clock", title: "原片总时长（只读）" }) : "",
      chip(`${replaced}/${roles.length} 角色已换`, { tone: replaced > 0 && "accent" }),
      ready > 0 ? chip(`${ready}/${shots.length} 已出片`) : "",
    ],
    hint,
  });
}
