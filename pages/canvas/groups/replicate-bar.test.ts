// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { testCanvas } from "../canvas.fixture";
import { modules } from "../modules";

// The rows cover a shot still to make, one under way, all made, and no shots at all, where 0 of 0
// counts as finished.
test.each([
  { shots: ["ready", "empty"], label: "开始复刻", hint: "提交 1 个镜头", disabled: false },
  { shots: ["ready", "queued"], label: "出片中", hint: "提交 1 个镜头", disabled: true },
  { shots: ["ready", "ready"], label: "已出片", hint: "这套分镜已全部出片", disabled: true },
  { shots: [], label: "已出片", hint: "这套分镜已全部出片", disabled: true },
] as const)("a re-creation with the shots $shots offers $label", ({ shots, label, hint, disabled }) => {
  const { canvas } = testCanvas(...modules);
  const runs: string[] = [];
  // Replaced by a recorder, so the click submits nothing and leaves the group's id behind.
  canvas.runReplicateStoryboard = async (group) => void runs.push(group.id);
  const group = canvas.addNode("group", { x: 0, y: 0, replicate: { total: 65.34 }, label: "" })!;
  // The empty replicate object is enough to make a video count as a shot.
  for (const status of shots)
    canvas.addNode("video", { x: 0, y: 0, status, replicate: {}, parentId: group.id });
  canvas.renderAll();
  const button = canvas.nodeElement(group.id)!.querySelector<HTMLButtonElement>("[data-replicate-run]")!;
  expect([button.textContent, button.title, button.disabled]).toEqual([label, hint, disabled]);
  expect(canvas.nodeElement(group.id)!.textContent).toContain("1:05.3");
  // A disabled button does not pass the click on, hence the empty list expected for those rows.
  button.click();
  expect(runs).toEqual(disabled ? [] : [group.id]);
});
