/*
 * Makes the program's agent run chosen tools by scripting what the model answers, then checks the
 * results, the canvas and the files. Most steps go through `call`, which queues the model's
 * answers, sends a message and reads the tool's result out of the next request to the model. The
 * tests share one bound folder and one canvas, and all but the one about edited text work on the
 * film imported before them. Nodes made by one test stay for the next, so nodes are looked up by
 * id.
 */
import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import type { ToolArgs, ToolResult } from "../main/base/tools/record";
import { openBoundCanvas } from "./support/bound-canvas";
import { colourFilm, streamsOf } from "./support/colour-films";
import { mediaFile } from "./support/hands";
import { attend, nodesOf } from "./support/production";
import { page, program } from "./support/signed-in";

let workspaceRoot: string;
let workspace: string;
let film: string;

// The order matters: the folder must be bound before the film is written into it, and the film
// must be there before it is imported by its relative path. It has sound because a later test
// takes the sound out and another clones a voice from it.
beforeAll(async () => {
  workspaceRoot = await openBoundCanvas(program, page, "片场");
  workspace = await page.evaluate(() => window.canvasDemo!.getProjectName());
  colourFilm(join(workspaceRoot, "原片.mp4"), "red", 4, { sound: true });
  film = String((await call("folder_import_to_canvas", { rel: "原片.mp4" })).node_id);
});

/** Has the model call one tool, and answers what it was told of the result. */
async function call(tool: string, args: ToolArgs): Promise<ToolResult & { data: any }> {
  // Two answers are queued: the first asks for the tool, the second is a plain reply that lets the
  // run end.
  await program.practice.answer(
    [{ tool, args }, { reply: "好" }].map((said) => ({ content: JSON.stringify(said) })),
  );
  await attend(page, { message: "执行", workspace, workspaceRoot });
  const { turns } = (await program.practice.lastChat())!;
  // The last request carries the conversation so far, in which a tool may appear more than once;
  // the latest mention is the one just called.
  const { text } = turns.findLast(({ text }) => text.startsWith(`[tool:${tool}]`))!;
  // Whatever stands before the first brace is dropped: `[tool:x] {"ok":true}` leaves
  // `{"ok":true}`.
  return JSON.parse(text.slice(text.indexOf("{")));
}

test("a film of the canvas is taken apart, put together and brought into the bound folder", async () => {
  const still = await call("video_extract_frame", { node_id: film, time: 1 });
  const sound = await call("video_extract_audio", { node_id: film });
  const cut = await call("video_edit_local", { node_id: film, action: "slice", start: 1, end: 3 });
  const voiced = await call("media_mux_ref_audio", {
    video_node_id: cut.node_id,
    source_node_id: sound.node_id,
  });
  // One sound stream, not two, may be left after the film's part and the separate sound are
  // joined, and the picture keeps its size.
  expect(streamsOf(mediaFile(program, voiced.data.mediaUrl))).toMatchObject({ sounds: 1, size: "64x36" });

  // The target ends in a slash, so it names a folder and the tool picks the file name; hence the
  // check below asks for no more than one file ending in .png.
  await call("canvas_export_media", { node_id: still.node_id, target_path: "samples/" });
  const take = { node_id: voiced.node_id, target_path: "clips/take-1.mp4" };
  expect(await call("canvas_export_media", take)).toMatchObject({ ok: true });
  // The same target a second time: a file that exists is refused, not overwritten.
  expect(await call("canvas_export_media", take)).toMatchObject({ ok: false, code: "EXISTS" });
  expect(readdirSync(join(workspaceRoot, "samples"))).toEqual([expect.stringMatching(/\.png$/)]);
});

test("people and voices are found, used and taken away again", async () => {
  const { data } = await call("character_gallery_op", { action: "list", kind: "poses" });
  const item_id = data.items[0].id;
  const pose = await call("character_gallery_op", { action: "send_to_canvas", kind: "poses", item_id });
  expect(existsSync(mediaFile(program, pose.data.src))).toBe(true);
  await call("character_gallery_op", { action: "import_node", node_id: pose.node_id, name: "小红" });
  const found = await call("character_gallery_op", { action: "list", query: "小红" });
  // The list has to match in length too, so the search may find nothing besides the new character.
  expect(found.data.items).toMatchObject([{ title: "小红" }]);

  const voice = await call("audio_voice_op", { action: "clone", node_id: film, name: "旁白" });
  const { data: voices } = await call("audio_voice_op", { action: "list" });
  expect(voices.customVoices).toMatchObject([{ id: voice.data.voiceId, name: "旁白" }]);
  await call("audio_voice_op", { action: "delete", voice_id: voice.data.voiceId });
  // Being empty, the list shows both that the voice is gone and that no other was left behind.
  expect((await call("audio_voice_op", { action: "list" })).data.customVoices).toEqual([]);
});

test("what its user changes while the agent works on a text stays, and the agent hears of it", async () => {
  const id = await page.evaluate(() => {
    const { id } = window.canvasDemo!.addNode("text", { text: "早餐 199 元" })!;
    // Right after the agent has read it.
    const stop = window.kelvoDesktop!.mirabo.onAgentEvent((event) => {
      if (event.type !== "agent:tool_result") return;
      // The listener ends itself before it edits, so the result of the later update does not set
      // off another change.
      stop();
      const field = document.querySelector<HTMLTextAreaElement>(`[data-node-text="${id}"]`)!;
      field.value = "早餐 299 元";
      // Setting a value from a script fires no event, so the one that typing would cause is sent
      // by hand.
      field.dispatchEvent(new Event("input", { bubbles: true }));
    });
    return id;
  });
  // The scripted agent reads the node and then writes over it. The user's change falls between the
  // two steps, so the write rests on a text that is out of date.
  const steps = [
    { tool: "canvas_get_node", args: { id } },
    { tool: "canvas_update_node", args: { id, content: "早饭 199 元" } },
    { reply: "好" },
  ];
  await program.practice.answer(steps.map((said) => ({ content: JSON.stringify(said) })));
  await attend(page, { message: "改短一点", workspace });
  // The last turn of the last request is what the model was told about its update.
  expect((await program.practice.lastChat())!.turns.at(-1)!.text).toContain("这个节点在你读过之后又改过");
  const nodes = await nodesOf(page, "text");
  expect(nodes.find((node) => node.id === id)!.text).toBe("早餐 299 元");
});

test("a film is the same, whether its card or the agent has it made", async () => {
  // The three references share one shape in the end: `node_id` becomes `id`, and the rest is kept
  // as it is.
  const sources = [
    { node_id: film, kind: "video", name: "原片", durationSec: 4 },
    { ...(await call("video_extract_frame", { node_id: film, time: 1 })), kind: "image", name: "林夏" },
    { ...(await call("video_extract_audio", { node_id: film })), kind: "audio", name: "林夏的声音" },
  ].map(({ node_id, ...about }) => ({ id: node_id, ...about }));
  const add = (settings: object) =>
    page.evaluate(
      (settings, sources) => {
        const { addNode, getState } = window.canvasDemo!;
        const srcOf = (id: unknown) => getState().nodes.find((node) => node.id === id)!.src;
        const references = sources.map((source) => ({ ...source, src: srcOf(source.id) }));
        return addNode("video", { prompt: "她回头", ...settings, references } as object)!.id;
      },
      settings,
      sources,
    );
  // Pairs of card settings and the part of the request they must lead to. Of the same three
  // references, the first case sends the image and the sound, the second the film. There, 12
  // seconds are asked for but 4 are sent, the length of the source.
  for (const [settings, sent] of [
    [
      { modelId: "video-film", videoStyleMode: 6, videoSeed: 7, videoOrientation: "portrait" },
      { images: 1, audios: 1, settings: { style_preset: 6, seed: 7, ratio: "9:16" } },
    ],
    // No longer than the film that it follows.
    [
      { modelId: "video-fast", videoRatio: "4:3", videoSeconds: 12 },
      { videos: 1, seconds: 4 },
    ],
  ]) {
    // Two nodes with equal settings are sent, one by its card and one by the agent. The card goes
    // first because the two latest requests are told apart by their order below.
    await page.evaluate((id) => window.canvasDemo!.submitGeneration(id), await add(settings));
    await call("submit_video_node", { node_id: await add(settings), wait: false });
    const [byCard, byAgent] = (await program.practice.films()).slice(-2);
    expect(byCard).toMatchObject(sent);
    expect(byAgent).toEqual(byCard);
  }
});
