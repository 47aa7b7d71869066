// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { laidFilm, speaks } from "./long.fixture";
import { stitchLongform } from "./stitch";

test("whoever has put a clip into a film's frame hears that it is not joined; a source and a joined film are none", async () => {
  const { canvas, group, shots, run, settled, toasts } = await laidFilm(speaks("甲", "乙"));
  await run();
  const put = (title: string, more = {}) =>
    canvas.addNode("video", {
      title,
      src: `kelvo-media://media/${title}`,
      status: "ready",
      parentId: group.id,
      ...more,
    })!;
  async function told() {
    await settled(stitchLongform(canvas, group));
    return toasts.findLast((toast) => toast.startsWith("已缝合"));
  }
  const { id } = put("原片", { imported: true });
  canvas.state.edges.push({ id, from: id, to: group.id, lineage: true });
  put("拼接成片", { joinedFrom: shots().map((shot) => shot.id) });
  put("还没出片", { src: "", status: "empty" });
  canvas.nodeById(group.longform.masterId)!.parentId = group.id;
  expect(await told()).toMatch(/分段无可用音轨，只出画面$/);
  put("片尾字幕", { imported: true });
  put("海边空镜");
  expect(await told()).toMatch(/ · 「片尾字幕」「海边空镜」不是分段，没有拼进去$/);
});
