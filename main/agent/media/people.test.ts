/*
 * Runs the gallery operation against the stock in the assets folder, with custom portraits, media
 * saving and the canvas replaced by fakes. A fresh rig is built for each scenario, so its mocks
 * hold the calls of that scenario alone. Expectations look at both ends: the answer the agent
 * gets, and what reached the gallery or the canvas.
 */
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { Portrait } from "../../../common/records/gallery";
import { at, recordsOf } from "../../../common/values";
import type { ToolArgs } from "../../base/tools/record";
import { createGalleryFiles } from "../../gallery/files";
import { createStock } from "../../gallery/stock";
import type { AgentContext } from "../types";
import { createGalleryOp } from "./people";

const person = (id: string, 标题: string): Portrait => {
  const address = `kelvo-gallery://custom/images/${id}.png`;
  return { id, custom: true, 标题, 分区: "正脸参考", 原图: address, 缩略图: address };
};

/**
 * The real assets are read, so the ids, titles and words expected below have to match what the
 * folder holds.
 */
const stockDir = join(import.meta.dirname, "../../../assets/character-gallery");

function createRig(node: object = {}) {
  const files = createGalleryFiles({ userData: "/nowhere", stockDir, hosts: [], fetch });
  // The extension is passed through into the address, which lets a test see that a stock picture
  // was saved as `.webp`.
  const saveMedia = vi.fn(async (bytes: Uint8Array, _: string, extension: string) => ({
    name: "",
    filePath: "",
    bytes: bytes.length,
    mediaUrl: `kelvo-media://media/gallery${extension}`,
  }));
  const gallery = {
    stock: createStock({ ...files, media: { saveMedia } }),
    // Two of the three titles contain 小美, so a query for it shows one item just because of `limit:
    // 1`.
    readCustomPortraits: () => [person("a", "小美"), person("b", "阿强"), person("c", "小美 冬装")],
    copyCustomPortrait: vi.fn(async () => ({
      name: "copy.png",
      filePath: "/media/copy.png",
      mediaUrl: "kelvo-media://media/copy.png",
      bytes: 1,
      title: "小美",
    })),
    importCustomPortrait: vi.fn(async ({ title = "" }) => person("new", title)),
  };
  // Every tool but the write gets the node back; `node` is spread last, so a rig can add a `src`
  // or replace the title.
  const call = vi.fn(async (tool: string, _: object) =>
    tool === "canvas_write_node"
      ? { ok: true, node_id: "made" }
      : { ok: true, data: { id: "n", type: "image", title: "定妆照", ...node } },
  );
  const context = { canvas: { call }, workspace: "", mediaDir: "/media", emit: () => undefined };
  const { characterGalleryOp } = createGalleryOp(gallery);
  return {
    run: (args: ToolArgs) => characterGalleryOp(args, context as unknown as AgentContext),
    gallery,
    call,
  };
}

test("the agent learns names and no more, and puts a copy on the canvas", async () => {
  const { run, gallery, call } = createRig();
  const { data } = await run({ query: "小美", limit: 1 });
  expect(data).toMatchObject({
    kind: "portraits",
    shown: 1,
    items: [{ id: "a", title: "小美", category: "正脸参考" }],
  });
  expect(await run({ action: "send_to_canvas", item_id: "a" })).toMatchObject({ ok: true, node_id: "made" });
  expect(gallery.copyCustomPortrait).toHaveBeenCalledWith({ id: "a" });
  const fields = {
    kind: "image",
    title: "小美",
    src: "kelvo-media://media/copy.png",
    status: "ready",
    imported: true,
  };
  // Further arguments of the call are cut off, since the tool's name and the fields are what
  // matters here.
  expect(call.mock.calls[0].slice(0, 2)).toEqual(["canvas_write_node", fields]);
});

test("a canvas picture becomes a person, a file elsewhere does not", async () => {
  const src = "kelvo-media://media/face.png";
  const { run, gallery } = createRig({ src });
  expect(await run({ action: "import_node", node_id: "n" })).toMatchObject({
    ok: true,
    data: { id: "new", title: "定妆照" },
  });
  expect(gallery.importCustomPortrait).toHaveBeenCalledWith({ src, title: "定妆照", section: undefined });
  // A second rig brings an unused import mock; the first one has already recorded a call.
  const stray = createRig({ src: "/home/somebody/passport.png" });
  expect(await stray.run({ action: "import_node", node_id: "n" })).toMatchObject({ ok: false });
  expect(stray.gallery.importCustomPortrait).not.toHaveBeenCalled();
});

test.each([
  ["portraits", "长发", "portrait-long-hair"],
  ["costumes", "汉服", "costume-hanfu"],
  ["poses", "奔跑", "pose-run"],
])(
  "the %s that come with the program are found by their words, and each has its picture",
  async (kind, query, id) => {
    const { run } = createRig();
    const thumb = expect.stringMatching(/^kelvo-gallery:\/\/asset\//);
    expect((await run({ kind, query })).data).toMatchObject({ shown: 1, items: [{ id, thumb }] });
    const items = recordsOf(at(await run({ kind }), "data", "items"));
    expect(items.some((item) => item.id === "a")).toBe(kind === "portraits");
    // The fakes have ids of one letter, so the length leaves the stock's entries, which go through
    // `stock.copy` and the fake `saveMedia`.
    for (const { id: item_id, title } of items.filter((item) => String(item.id).length > 1)) {
      const { data } = await run({ action: "send_to_canvas", kind, item_id });
      expect(data).toMatchObject({ title, src: "kelvo-media://media/gallery.webp" });
    }
    expect((await run({ action: "send_to_canvas", kind, item_id: "x" })).error).toBe("人物库中找不到条目 x");
  },
);
