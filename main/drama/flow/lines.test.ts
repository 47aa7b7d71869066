import { expect, test } from "vitest";
import { openStudio } from "../../../tests/support/studio";

const POXI = { skillId: "duanju-poxi", message: "目标时长：30秒。产品：旋转拖把" };
const LINE = "这三年的账都是我付的";

test.each(["at the pause after it", "in the finished film"])(
  "a line that its user writes into the storyboard without quotes is spoken: %s",
  async (place) => {
    const studio = openStudio();
    const isPaused = place.startsWith("at");
    const first = await studio.run({ ...POXI, stepByStep: isPaused });
    const [table] = studio.canvas.of("table");
    const old = table!.rows[1][3].match(/「(.*)」/)[1];
    table!.rows[1][3] = `林晚：${LINE}`;
    if (isPaused) await studio.resume(await studio.resume(first));
    else await studio.run({ ...POXI, message: "《母亲离家》的分镜表改过了，请照它更新视频节点" });
    const [clip] = studio.canvas.of("video");
    expect(clip!.prompt).toContain(`"${LINE}"`);
    expect(clip!.prompt).not.toContain(old);
  },
);
