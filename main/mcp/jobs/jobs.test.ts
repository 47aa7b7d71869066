import { mkdirSync, readdirSync, readFileSync, realpathSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createCanvas, setUp } from "./jobs-rig";

const lake = { project_id: "p1", request_id: "r1", prompt: "清晨的湖" };

test("a request for pictures that is repeated is drawn and paid for once", async () => {
  const rig = await setUp();
  const jobs = rig.start();
  const [one, two] = await Promise.all([1, 2].map(() => jobs.submitImage({ ...lake, count: 2 }, rig.grant)));
  expect(two.job_id).toBe(one.job_id);
  const done = await jobs.settled(one);
  expect(done).toMatchObject({ status: "succeeded", requested_images: 2, node_ids: ["n1", "n2"] });
  expect(rig.canvas.nodes).toMatchObject([
    { title: "AI 图片（1/2）", status: "ready", credits: 1 },
    { title: "AI 图片（2/2）", status: "ready", credits: 1 },
  ]);
  expect(await jobs.submitImage({ count: 2, ...lake }, rig.grant)).toEqual(done);
  const other = jobs.submitImage({ ...lake, prompt: "山" }, rig.grant);
  await expect(other).rejects.toThrow("同一个 request_id 已用于不同参数");
  expect(rig.paid()).toEqual({ image: 1 });
});

test("whenever the program is killed, nothing is paid for twice and nothing that was received is lost", async () => {
  const rig = await setUp();
  const killed: ReturnType<typeof rig.snapshot>[] = [];
  const jobs = rig.start();
  const draft = await jobs.createVideoDraft({ ...lake, seconds: 4 }, rig.grant);
  const wishes = { ...lake, count: 2 };
  const film = { project_id: "p1", request_id: "film", node_id: draft.node_id! };
  rig.before = () => void killed.push(rig.snapshot());
  const watch = setInterval(() => killed.push(rig.snapshot()), 30);
  const [picture, video] = await Promise.all([
    jobs.submitImage(wishes, rig.grant),
    jobs.submitVideo(film, rig.grant),
  ]);
  expect(await jobs.settled(picture)).toMatchObject({ status: "succeeded" });
  expect(await jobs.settled(video)).toMatchObject({ status: "succeeded", node_id: draft.node_id });
  clearInterval(watch);
  jobs.stop();
  const paid = { image: 1, video: 1 };
  expect(rig.paid()).toEqual(paid);

  const seen = new Set<string>();
  const statusAt = (folder: string, kind: string) => {
    if (!readdirSync(folder).includes("external-agent-jobs.json")) return undefined;
    const { jobs } = JSON.parse(readFileSync(join(folder, "external-agent-jobs.json"), "utf8"));
    return jobs.find((job: any) => job.kind === kind)?.status;
  };
  for (const { folder, nodes } of killed) {
    const [wasPicture, wasVideo] = [statusAt(folder, "image"), statusAt(folder, "video")];
    const moment = `${wasPicture} ${wasVideo} ${nodes.length}`;
    if (seen.has(moment) || !wasPicture || !wasVideo) continue;
    seen.add(moment);
    const canvas = createCanvas(nodes);
    const again = rig.start({ folder, canvas });
    const picture = await again.settled(await again.submitImage(wishes, rig.grant));
    const video = await again.settled(await again.submitVideo(film, rig.grant));
    again.stop();
    if (wasPicture === "saving" || wasPicture === "succeeded") {
      expect([moment, picture.status]).toEqual([moment, "succeeded"]);
      expect(canvas.nodes.filter((node) => node.type === "image")).toHaveLength(2);
    } else expect([moment, picture.status]).toEqual([moment, "interrupted"]);
    if (wasVideo === "running") expect([moment, video.status]).toEqual([moment, "succeeded"]);
    const shown = canvas.nodes.find((node) => node.id === draft.node_id);
    expect([moment, shown?.status === "ready"]).toEqual([moment, video.status === "succeeded"]);
    expect(rig.paid()).toEqual(paid);
  }
  console.log(seen);
  expect(seen.size).toBeGreaterThan(3);
}, 60_000);
