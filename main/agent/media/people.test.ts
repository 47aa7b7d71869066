import { expect, test, vi } from "vitest";
import type { Portrait } from "../../../common/records/gallery";
import type { ToolArgs } from "../../base/tools/record";
import type { AgentContext } from "../types";
import { createGalleryOp } from "./people";

const person = (id: string, 标题: string): Portrait => {
  const address = `kelvo-gallery://custom/images/${id}.png`;
  return { id, custom: true, 标题, 分区: "正脸参考", 原图: address, 缩略图: address };
};

function createRig(node: object = {}) {
  const gallery = {
    readCustomPortraits: () => [person("a", "小美"), person("b", "阿强"), person("c", "小美 冬装")],
    copyCustomPortrait: vi.fn(async () => ({
      ...{ name: "copy.png", filePath: "/media/copy.png", mediaUrl: "kelvo-media://media/copy.png" },
      ...{ bytes: 1, title: "小美" },
    })),
    importCustomPortrait: vi.fn(async ({ title = "" }) => person("new", title)),
  };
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
  expect(data).toEqual({ total: 3, shown: 1, items: [{ id: "a", title: "小美", category: "正脸参考" }] });
  expect(await run({ action: "send_to_canvas", item_id: "a" })).toMatchObject({ ok: true, node_id: "made" });
  expect(gallery.copyCustomPortrait).toHaveBeenCalledWith({ id: "a" });
  const fields = { kind: "image", title: "小美", src: "kelvo-media://media/copy.png", status: "ready" };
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
  const stray = createRig({ src: "/home/somebody/passport.png" });
  expect(await stray.run({ action: "import_node", node_id: "n" })).toMatchObject({ ok: false });
  expect(stray.gallery.importCustomPortrait).not.toHaveBeenCalled();
});
