/*
 * Drives the voice operation with a fake gateway, a fake canvas of three nodes and a fake sound
 * extraction. `createRig` returns the gateway's mocks and the list of patches, so a test can check
 * what was sent out as well as what was answered.
 */
import { expect, test, vi } from "vitest";
import { at } from "../../../common/values";
import type { ToolArgs } from "../../base/tools/record";
import type { AgentContext } from "../types";
import { createVoiceOp } from "./voices";

const voice = { id: "v1", name: "阿明", durationSec: 3, previewUrl: "" };

function createRig(changes: object = {}) {
  const gateway = {
    listAudioVoices: async () => [voice],
    // More than the 60 that a list gives out, so the cut shows in the first test.
    listMinimaxVoices: async () => Array.from({ length: 99 }, (_, index) => ({ id: `s${index}` })) as any,
    createAudioVoice: vi.fn(async () => voice),
    deleteAudioVoice: vi.fn(async () => ({ id: "v1", deleted: true })),
    ...changes,
  };
  const patched: any[] = [];
  // One node per way to a sound: an audio file used directly, a film, and a link that has its
  // address in `resolvedMediaUrl` instead of `src`.
  const nodes: Record<string, object> = {
    n: { id: "n", type: "audio", title: "", src: "kelvo-media://media/a.mp3" },
    film: { id: "film", type: "video", title: "", src: "kelvo-media://media/phone.mov" },
    link: { id: "link", type: "link", title: "", resolvedMediaUrl: "kelvo-media://media/link.mp4" },
  };
  // The added `.m4a` tells an extracted track from an address that was passed on unchanged.
  const extractAudio = async ({ url }: { url: string }) => ({ mediaUrl: `${url}.m4a` }) as any;
  const canvas = {
    async call(tool: string, args: any) {
      if (tool === "canvas_patch_node") patched.push(args);
      return { ok: true, error: "", data: nodes[args.id] };
    },
  };
  const context = { canvas, workspace: "", mediaDir: "/media", emit: () => undefined };
  const run = (args: ToolArgs) =>
    createVoiceOp(gateway, { extractAudio }).audioVoiceOp(args, context as unknown as AgentContext);
  return { run, gateway, patched };
}

/**
 * Being async, it rejects as a failed request would instead of throwing at the call.
 */
const signedOut = async () => {
  throw new Error("请先登录");
};

test("voices that could not be read are not told as none", async () => {
  const { data } = await createRig().run({});
  expect([at(data, "customVoices"), at(data, "systemVoices", "length")]).toEqual([[voice], 60]);
  // One failed list leaves `null` and a warning beside the other; two failed lists make the whole
  // answer a failure.
  const some = await createRig({ listAudioVoices: signedOut }).run({ action: "list" });
  expect(some.data).toMatchObject({ customVoices: null, warning: expect.stringContaining("请先登录") });
  const none = createRig({ listAudioVoices: signedOut, listMinimaxVoices: signedOut });
  expect(await none.run({})).toMatchObject({ ok: false, error: "请先登录" });
});

test("a voice is cloned from the sound of a node, which remembers it", async () => {
  const { run, gateway, patched } = createRig();
  expect(await run({ action: "clone", node_id: "n" })).toMatchObject({ ok: true, data: { voiceId: "v1" } });
  // The node has no title and no name was given, so the default name is sent.
  const sample = { name: "克隆音色", audioBase64: "kelvo-media://media/a.mp3" };
  expect(gateway.createAudioVoice).toHaveBeenCalledWith(sample);
  expect(patched).toEqual([{ id: "n", audioVoiceId: "v1" }]);
  for (const node_id of ["film", "link"]) await run({ action: "clone", node_id });
  expect(gateway.createAudioVoice.mock.calls.slice(1)).toMatchObject([
    [{ audioBase64: "kelvo-media://media/phone.mov.m4a" }],
    [{ audioBase64: "kelvo-media://media/link.mp4.m4a" }],
  ]);
  expect(await run({ action: "delete" })).toMatchObject({ ok: false });
  expect(gateway.deleteAudioVoice).not.toHaveBeenCalled();
});
