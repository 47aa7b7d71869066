/*
 * Plays whole agent runs from scripted model replies and checks how media attached from outside
 * the canvas become cards on it. Once a call names an attachment by its id, `placeAttached` writes
 * a node for it and puts the node's id into the call before the tool runs. The cases read the
 * outcome from what the paid tool was given and from the writes that reached the canvas. An Error
 * in a script breaks the run off, and the next run goes on from the checkpoint stored as `run-1`.
 */
import { expect, test } from "vitest";
import { done, paidTool, sentText, startAgent } from "./run.fixture";

test("a photo from elsewhere becomes a card when calls name it, once, and stays off the canvas else", async () => {
  const given: unknown[] = [];
  // `push` answers the new length, so `sent` differs from call to call, while `given` keeps the
  // references as they reached the tool.
  const tool = paidTool(
    async ({ reference_node_ids }) => done({ data: { sent: given.push(reference_node_ids) } }),
    {
      args: { prompt: { type: "string", required: true }, reference_node_ids: { type: "array" } },
    },
  );
  const saved: string[] = [];
  const saveMedia = async ({ data, ext }: { data: Uint8Array; ext: string }) => {
    // Joining decoded bytes and extension shows in one string that the base64 was cut out of the
    // data URL correctly and that `.png` came from its media type.
    saved.push(`${Buffer.from(data)}${ext}`);
    return { mediaUrl: "kelvo-media://media/photo.png" };
  };
  const { run, requests, canvasCalls } = startAgent({ tools: [tool], services: { saveMedia } });
  const src = `data:image/png;base64,${Buffer.from("光").toString("base64")}`;
  // Without an id it is numbered by `ownAttachments`: 0 earlier ones + index 0 + 1 gives
  // `attachment-1`.
  const photo = { kind: "image", title: "猫.png", src };
  // The address is the same but the id is its own, and cards are kept per attachment, so this one
  // must not be placed along with the first.
  const other = { ...photo, id: "file-b2" };
  const paint = (prompt: string) => ({
    tool: "paint",
    args: { prompt, reference_node_ids: ["attachment-1"] },
  });
  // The two calls of the first step are rewritten together after one placing; the call of the
  // second step must find the card that is already known.
  const replies = [{ tools: [paint("星空"), paint("晚霞")] }, paint("雨天"), { reply: "好了" }];
  await run(replies, { attachments: [photo, other] });

  expect(sentText(requests[0])).toMatch(/node_id 写 attachment-1.*node_id 写 file-b2/);
  expect(given).toEqual([["n1"], ["n1"], ["n1"]]);
  expect(saved).toEqual(["光.png"]);
  const written = canvasCalls.filter(({ tool }) => tool === "canvas_write_node");
  // `toMatchObject` compares array lengths too, so a single entry also proves that `file-b2` was
  // not written.
  expect(written.map(({ args }) => args)).toMatchObject([
    { kind: "image", title: "猫.png", src: "kelvo-media://media/photo.png", status: "ready", imported: true },
  ]);
});

test("so does a photo that came with an earlier message", async () => {
  const given: unknown[] = [];
  const tool = paidTool(async ({ node_id }) => done({ data: { sent: given.push(node_id) } }), {
    args: { node_id: { type: "string", required: true } },
  });
  // Without `saveMedia` the calls would be passed on untouched. Its answer does not matter here,
  // as only data URLs are saved and this photo has an address.
  const { run, requests } = startAgent({
    tools: [tool],
    services: { saveMedia: async () => ({ mediaUrl: "" }) },
  });
  const photo = { id: "file-a1", kind: "image", title: "图片1", src: "kelvo-media://media/cat.png" };
  const history = [
    { role: "user", content: "", attachments: [photo] },
    { role: "assistant", content: "想怎么改？" },
  ];
  const paint = { tool: "paint", args: { node_id: "file-a1" } };
  await run([paint, { reply: "好了" }], { message: "天空换成星空", history });
  expect(sentText(requests[0])).toContain("file-a1");
  expect(given).toEqual(["n1"]);
});

// Each row holds one argument, the list itself. With the empty list, the mark in the prompt is all
// that names the photo.
test.each([[["file-a1"]], [[]]])(
  "a prompt that names a photo by a mark names its card, beside the list %j",
  async (list) => {
    const { run, canvasCalls } = startAgent({ services: { saveMedia: async () => ({ mediaUrl: "" }) } });
    const photo = { id: "file-a1", kind: "image", title: "婆婆.jpg", src: "kelvo-media://media/her.png" };
    const prompt = "婆婆（@<ref:file-a1>）坐在外公旁边";
    const film = { kind: "video", title: "团圆", prompt, reference_node_ids: list };
    await run([{ tool: "canvas_write_node", args: film }, { reply: "好了" }], { attachments: [photo] });
    const written = canvasCalls.filter(({ tool }) => tool === "canvas_write_node").map(({ args }) => args);
    // The photo's card has to be written first, since the film's mark and list can only be
    // rewritten once its node id is known.
    expect(written).toMatchObject([
      { title: "婆婆.jpg" },
      { prompt: "婆婆（@<ref:n1>）坐在外公旁边", reference_node_ids: list.map(() => "n1") },
    ]);
  },
);

test("a prompt that names a deleted card goes on naming the copy that its own card has kept", async () => {
  const { run, canvasCalls } = startAgent({ services: { saveMedia: async () => ({ mediaUrl: "" }) } });
  // `image-5` has none of the prefixes of outside ids; it counts as an outsider only because no
  // such node is on the canvas. `namesIn` then looks for the quoted id alone, not for the mark.
  const photo = { id: "image-5", kind: "image", title: "婆婆", src: "kelvo-media://media/her.png" };
  const history = [{ role: "user", content: "加上婆婆", attachments: [photo] }];
  const rewrite = { id: "clip", prompt: "婆婆（@<ref:image-5>）在浇花" };
  await run([{ tool: "canvas_update_node", args: rewrite }, { reply: "好了" }], { history });
  const written = canvasCalls.filter(({ tool }) => /write|update/.test(tool));
  // One entry, with its prompt unchanged: no card was made for the photo.
  expect(written.map(({ args }) => args)).toMatchObject([rewrite]);
});

test("a task that goes on with another picture follows that one", async () => {
  const { run, runStore, canvasCalls } = startAgent({
    services: { saveMedia: async () => ({ mediaUrl: "" }) },
  });
  const photo = (title: string) => ({ kind: "image", title, src: `kelvo-media://media/${title}.png` });
  const follow = (id: string) => ({
    tool: "canvas_write_node",
    args: { kind: "image", title: "海报", reference_node_ids: [id] },
  });
  await run([follow("attachment-1"), new Error("断开")], { attachments: [photo("杯子")] });
  // Neither has an id. The cup gets `attachment-1` back because its address matches the one in the
  // checkpoint; the shoes get 1 earlier + index 1 + 1 = `attachment-3`, which cannot be mistaken
  // for the cup.
  const attachments = [photo("杯子"), photo("鞋")];
  const script = [follow("attachment-1"), follow("attachment-3"), { reply: "好了" }];
  await run(script, { message: "照着鞋画", attachments, resume: runStore.load("run-1") });
  const written = canvasCalls.filter(({ tool }) => tool === "canvas_write_node").map(({ args }) => args);
  // Cards have no references and so show their title. The cup is n1, the two posters after it n2
  // and n3, which makes the shoes n4.
  expect(written.map(({ title, reference_node_ids }) => reference_node_ids ?? title)).toEqual([
    "杯子",
    ["n1"],
    ["n1"],
    "鞋",
    ["n4"],
  ]);
});

test("a run that broke off still knows the photo when it goes on, and its card", async () => {
  const { run, runStore, canvasCalls } = startAgent({
    services: { saveMedia: async () => ({ mediaUrl: "" }) },
  });
  const photo = { id: "file-a1", kind: "image", title: "猫.png", src: "kelvo-media://media/cat.png" };
  const follow = (title: string) => ({
    tool: "canvas_write_node",
    args: { kind: "image", title, reference_node_ids: ["file-a1"] },
  });
  const look = { tool: "canvas_list_nodes", args: {} };
  // Breaks off before any call names the photo, so the checkpoint knows its address but no card
  // yet. The second run makes the card, and the third must find it again.
  await run([look, new Error("断开")], { attachments: [photo] });
  await run([follow("一"), new Error("断开")], { resume: runStore.load("run-1") });
  await run([follow("二"), { reply: "好了" }], { resume: runStore.load("run-1") });
  const written = canvasCalls.filter(({ tool }) => tool === "canvas_write_node").map(({ args }) => args);
  expect(written.map(({ title, reference_node_ids }) => [title, reference_node_ids])).toEqual([
    ["猫.png", undefined],
    ["一", ["n1"]],
    ["二", ["n1"]],
  ]);
});

// The last column is how many of the four prepared looks are left when the tool runs: a photo uses
// three, a song none.
test.each([
  ["a photo runs when its card is measured", "image", { data: { mediaWidth: 800 } }, 1],
  ["a photo runs when its card is gone", "image", { ok: false }, 1],
  ["a song, which has no shape, runs at once", "audio", {}, 4],
])("the first call that names %s, and later ones do not look again", async (_, kind, last, unused) => {
  // The first two looks show no width, so the wait goes on; the third ends it. The fourth is a
  // spare that would be used up if anything looked again.
  const looks = [{}, {}, last, {}];
  const canvas = {
    call: async (tool: string) => ({
      ok: true,
      error: "",
      node_id: "n1",
      ...(tool === "canvas_get_node" && looks.shift()),
    }),
  };
  const left: number[] = [];
  const tool = paidTool(async () => done({ data: { left: left.push(looks.length) } }), {
    args: { node_id: { type: "string", required: true }, prompt: { type: "string" } },
  });
  const saveMedia = async () => ({ mediaUrl: "" });
  const { run } = startAgent({ tools: [tool], services: { saveMedia, canvas } });
  const attachment = { id: "file-a1", kind, title: "附件1", src: "kelvo-media://media/cat" };
  const use = (prompt: string) => ({ tool: "paint", args: { node_id: "file-a1", prompt } });
  await run([use("星空"), use("晚霞"), { reply: "好了" }], { attachments: [attachment] });
  // The second number equals the first, so the later call did not look at the card again.
  expect(left).toEqual([unused, unused]);
});

test("a stop does not wait for the shape of a photo that nobody can read", async () => {
  const stop = new AbortController();
  // This canvas never reports a width, so without the stop the looks would go on for the full
  // three seconds.
  let looks = 0;
  const canvas = {
    async call(tool: string) {
      if (tool === "canvas_get_node") looks += 1;
      if (looks === 2) stop.abort();
      return { ok: true, error: "", node_id: "n1" };
    },
  };
  const { run } = startAgent({
    tools: [paidTool(async () => done())],
    services: { saveMedia: async () => ({ mediaUrl: "" }), canvas },
  });
  const photo = { id: "file-a1", kind: "image", src: "kelvo-media://media/broken.png" };
  // The prompt is nothing but the id, so it appears quoted in the JSON of the call and counts as
  // naming the photo.
  await run([{ tool: "paint", args: { prompt: "file-a1" } }], { attachments: [photo], signal: stop.signal });
  expect(looks).toBe(2);
});
