// @vitest-environment happy-dom

import { expect, test } from "vitest";
import { clipEnd } from "../../../common/quickcut/timeline";
import { wholeBridge } from "../../../tests/support/bridge";
import { fakeProjects, testCanvas } from "../canvas.fixture";
import type { ToolResult } from "../core/operations";
import { modules } from "../modules";
import { createExports, storeTimeline } from "./export";
import { importLocalIntoQuickCut, seedEditorFromCanvas } from "./pool";

/** A project on whose canvas finished media are laid side by side. */
async function openCanvas() {
  const { canvas } = testCanvas(...modules);
  await canvas.restoreProjectFromDisk();
  const lay = (type: string, title: string, more = {}) => {
    // Each node lies 400 to the right of the one before, so reading order is the order of
    // creation. Fields in more win over these defaults.
    const x = canvas.state.nodes.length * 400;
    return canvas.addNode(type, { title, src: title, status: "ready", durationSec: 2, x, y: 0, ...more })!;
  };
  return { canvas, lay };
}

// With either mark the anchor counts as a joined film, so no seeds are gathered and the anchor is
// all that is laid. Without a mark the film is sorted to the front although it was made last, the
// shot comes after it, and the sound is last because the tracks are read one after the other.
test.each([
  ["a joined film stands alone", { joinedFrom: ["v1", "v2"] }, ["成片"]],
  ["a drama's too", { longformMaster: { groupId: "g" } }, ["成片"]],
  ["any other film comes before the rest", {}, ["成片", "镜头", "角色音色"]],
])("on the first timeline %s", async (_, marks, expected) => {
  const { canvas } = testCanvas(...modules);
  await canvas.restoreProjectFromDisk();
  const lay = (kind: string, title: string, more = {}) =>
    canvas.applyTool("canvas_write_node", {
      kind,
      title,
      src: `kelvo-media://media/${title}`,
      status: "ready",
      durationSec: 2,
      ...more,
    }) as ToolResult;
  lay("video", "镜头");
  lay("audio", "角色音色");
  const film = canvas.nodeById(lay("video", "成片", marks).node_id)!;
  // No tool writes a planner's mark.
  if ("longformMaster" in marks) Object.assign(film, marks);
  await seedEditorFromCanvas(canvas, canvas.projectMark(), film.id);
  const laid = canvas.ensureQuickCutState().tracks.flatMap(({ clips }) => clips.map(({ name }) => name));
  expect(laid).toEqual(expected);
});

// The music is named in joinedFrom and the voice has an edge to the first shot, so both count as
// heard in the joined film, and only the closing song is left beside it. Opened from the second
// shot, the joined film gives way to its parts, and the anchor goes before the first shot.
test.each([
  ["the canvas", "", ["拼接成片", "片尾曲"]],
  ["its second shot", "二", ["二", "一", "片中的配乐", "台词", "片尾曲"]],
])(
  "a film that the agent has joined is in a cut from %s as one piece or in its parts",
  async (_, from, expected) => {
    const { canvas, lay } = await openCanvas();
    const [track, voice] = [lay("audio", "片中的配乐").id, lay("audio", "台词").id];
    lay("audio", "片尾曲");
    const shots = [lay("video", "一").id, lay("video", "二").id];
    canvas.connectNodes(voice, shots[0]);
    lay("video", "拼接成片", { derivedFrom: shots[0], joinedFrom: [...shots, track] });
    // When no title matches there is no anchor, and the cut is opened from the canvas as a whole.
    const anchor = canvas.state.nodes.find(({ title }) => title === from);
    await seedEditorFromCanvas(canvas, canvas.projectMark(), anchor?.id);
    const laid = canvas.ensureQuickCutState().tracks.flatMap(({ clips }) => clips.map(({ name }) => name));
    expect(laid).toEqual(expected);
  },
);

// Each string is one version and each character in it one part. A version gives way when a later
// one holds all its shots: 一二 goes once 一二歌 is there, as the song is no shot. The trailer 一歌 lacks
// 二, so it does not displace the full film, and the full film does not displace it either, being
// the earlier one.
test.each([
  ["with music", ["一二", "一二歌"], ["第2版"]],
  ["with one more shot", ["一二", "一二三"], ["第2版"]],
  ["with music and then graded", ["一二", "一二歌", ""], ["第3版"]],
  ["as a trailer", ["一二", "一歌"], ["第1版", "第2版"]],
  ["and copied", ["一二", "一二歌", "一二歌"], ["第2版"]],
  ["after the first ones' clips were deleted", ["旧", "一二"], ["第1版", "第2版"]],
])("of films that were joined anew %s, a cut has each shot once", async (_, versions, expected) => {
  const { canvas, lay } = await openCanvas();
  const ids = new Map(["一", "二", "三"].map((title) => [title, lay("video", title).id]));
  ids.set("歌", lay("audio", "歌").id);
  for (const [at, parts] of versions.entries()) {
    // 旧 has no node, so it stays in the list as an id that leads nowhere. That film has no shots
    // to compare, and an empty list would pass as contained in any later film if seedsOf did not
    // check its length first.
    const joinedFrom = [...parts].map((title) => ids.get(title) ?? title);
    // A version without parts names the node before it as its source, as a graded film does.
    // Versions with equal parts get an equal src, by which the third one in the copied case is
    // known as a copy and does not displace the second.
    const source = parts ? { src: parts, joinedFrom } : { derivedFrom: canvas.state.nodes.at(-1)?.id };
    lay("video", `第${at + 1}版`, source);
  }
  await seedEditorFromCanvas(canvas, canvas.projectMark());
  const [{ clips }] = canvas.ensureQuickCutState().tracks;
  // Shots that no version uses, such as 三 beside 一二歌, are laid as films of their own, so only the
  // versions are compared.
  expect(clips.map(({ name }) => name).filter((name) => name.startsWith("第"))).toEqual(expected);
});

// 原片, 调色 and 裁剪 are one take. From the canvas its last link is laid; from the original, the anchor
// is laid and what tools made of it is left out. The sound track leads back to the same film, so
// it counts as heard already.
test.each([
  ["the canvas", "", ["裁剪", "白模", "片尾曲"]],
  ["the original", "原片", ["原片", "白模", "片尾曲"]],
])(
  "a film that tools have changed is in a cut from %s once, and so is its sound",
  async (_, from, expected) => {
    const { canvas } = testCanvas(...modules);
    await canvas.restoreProjectFromDisk();
    const fields = (title: string, durationSec: number) =>
      ({ title, src: title, status: "ready", durationSec }) as const;
    const film = canvas.addNode("video", fields("原片", 6))!;
    const made = (type: "video" | "audio", title: string, source = film) =>
      canvas.addMadeFromVideo(type, source, { mediaUrl: title }, fields(title, 6));
    made("video", "裁剪", made("video", "调色"));
    made("audio", "音轨");
    // A film with madeFrom ends the walk in takeOf at itself, so this one is a take of its own and
    // is laid beside either version of the first.
    made("video", "白模").madeFrom = [film.id];
    // Imported sounds count as music here, not as speech. Two films of 6 seconds end at 12, so the
    // first song is cut from 40 to 12, and the second finds no room and is dropped.
    for (const song of ["片尾曲", "第二首"]) canvas.addNode("audio", { ...fields(song, 40), imported: true });
    await seedEditorFromCanvas(canvas, canvas.projectMark(), from ? film.id : undefined);
    const { tracks } = canvas.ensureQuickCutState();
    expect(tracks.flatMap(({ clips }) => clips.map(({ name }) => name))).toEqual(expected);
    // The music ends with the last picture.
    expect(tracks[1].clips).toMatchObject([{ start: 0, out: 12, duration: 40 }]);
  },
);

// Each sound is a name, a length and whether it was imported; expected are name, start and end.
// The three films end at 9. Speech is not shortened, so the third line runs from 8 to 12. The song
// of 40 is cut at 9, and the voice-over behind it starts there and plays on to 13.
test.each<[string, [string, number, boolean][], [string, number, number][]]>([
  ["a long voice-over", [["旁白", 20, false]], [["旁白", 0, 20]]],
  [
    "the last of three lines",
    [
      ["一", 4, false],
      ["二", 4, false],
      ["三", 4, false],
    ],
    [
      ["一", 0, 4],
      ["二", 4, 8],
      ["三", 8, 12],
    ],
  ],
  [
    "a voice-over that lies behind a song",
    [
      ["歌", 40, true],
      ["旁白", 4, false],
    ],
    [
      ["歌", 0, 9],
      ["旁白", 9, 13],
    ],
  ],
])("a first cut has %s to its end", async (_, sounds, expected) => {
  const { canvas } = testCanvas(...modules);
  await canvas.restoreProjectFromDisk();
  const lay = (type: string, title: string, durationSec: number, imported = false) =>
    canvas.addNode(type, { title, src: title, status: "ready", durationSec, imported });
  for (const title of ["甲", "乙", "丙"]) lay("video", title, 3);
  for (const sound of sounds) lay("audio", ...sound);
  await seedEditorFromCanvas(canvas, canvas.projectMark());
  const { clips } = canvas.ensureQuickCutState().tracks[1];
  expect(clips.map((clip) => [clip.name, clip.start, clipEnd(clip)])).toEqual(expected);
});

test("films that lie in a row come in its order, also when it is not level", async () => {
  const { canvas } = testCanvas(...modules);
  await canvas.restoreProjectFromDisk();
  // y goes from 103 over 100 to 97, so sorting by height alone would give 三, 二, 一. Such small
  // steps must still count as one row.
  for (const [at, title] of ["一", "二", "三"].entries())
    canvas.addNode("video", {
      title,
      src: title,
      status: "ready",
      durationSec: 2,
      x: at * 400,
      y: 103 - at * 3,
    });
  await seedEditorFromCanvas(canvas, canvas.projectMark());
  const [{ clips }] = canvas.ensureQuickCutState().tracks.filter((track) => track.clips.length > 0);
  expect(clips.map(({ name }) => name)).toEqual(["一", "二", "三"]);
});

// The group's film stands for its shots and for the narration inside the group, while the new
// music lies outside and is laid. Opened from a shot, the film is left out instead and the
// narration comes back.
test.each([
  ["the canvas", "", ["成片", "别的片子", "新配乐"]],
  ["one of its shots", "一", ["一", "二", "别的片子", "旁白", "新配乐"]],
])(
  "a cut that is opened from %s shows no shot twice, and nobody's voice sample",
  async (_, from, expected) => {
    const { canvas, lay } = await openCanvas();
    const group = lay("group", "短剧", { src: "" });
    for (const [index, title] of ["一", "二"].entries())
      lay("video", title, { parentId: group.id, longform: { index } });
    lay("video", "成片", { longformMaster: { groupId: group.id } });
    lay("video", "别的片子");
    lay("audio", "旁白", { parentId: group.id });
    lay("audio", "新配乐");
    lay("audio", "音色", { longfilmVoiceAnchor: { groupId: group.id } });
    const anchor = canvas.state.nodes.find(({ title }) => title === from);
    await seedEditorFromCanvas(canvas, canvas.projectMark(), anchor?.id);
    const laid = canvas.ensureQuickCutState().tracks.flatMap(({ clips }) => clips.map(({ name }) => name));
    expect(laid).toEqual(expected);
  },
);

test("the shots of a storyboard are cut in their order, without the film that they were shot from", async () => {
  const { canvas } = testCanvas(...modules);
  await canvas.restoreProjectFromDisk();
  const lay = (title: string, more = {}) =>
    canvas.addNode("video", { title, src: title, status: "ready", durationSec: 2, y: 0, ...more })!;
  const source = lay("原片", { x: 0 });
  // The group and its shots name the film as their source. That keeps it out of the cut, though it
  // lies before them on the canvas.
  const replicate = { sourceId: source.id };
  const group = canvas.addNode("group", { x: 400, y: 0, width: 1200, replicate })!;
  const shots = ["一", "二", "三"].map((title, at) =>
    lay(title, { x: 500 + at * 300, parentId: group.id, replicate }),
  );
  // The anchor is the middle shot on purpose: an anchor otherwise goes first, but one that is a
  // shot leaves the reading order alone.
  await seedEditorFromCanvas(canvas, canvas.projectMark(), shots[1].id);
  expect(canvas.ensureQuickCutState().tracks[0].clips.map(({ name }) => name)).toEqual(["一", "二", "三"]);
});

test("a film that was made anew takes its old take's place on the timeline, and the cut's own film never comes onto it", async () => {
  const { canvas } = testCanvas(...modules);
  await canvas.restoreProjectFromDisk();
  const lay = (title: string, x: number) =>
    canvas.addNode("video", { title, src: title, status: "ready", durationSec: 36, x, y: 0 })!;
  const [film, next, output] = [lay("成片", 0), lay("片尾", 400), lay("视频剪辑 · 成片", 800)];
  // This id keeps the third film out of the first cut, though it lies in the same row as the
  // others.
  canvas.ensureQuickCutState().outputNodeId = output.id;
  const open = async ({ id }: { id: string }) => {
    await seedEditorFromCanvas(canvas, canvas.projectMark(), id);
    return canvas
      .ensureQuickCutState()
      .tracks[0].clips.map((clip) => [clip.src, clip.start, clip.in, clip.out]);
  };
  expect(await open(film)).toEqual([
    ["成片", 0, 0, 36],
    ["片尾", 36, 0, 36],
  ]);
  // As the editor's page reports it, which has put the films there itself.
  const tracks = canvas.ensureQuickCutState().tracks.map((track) => ({
    ...track,
    clips: track.clips.map(({ nodeId, ...clip }) =>
      clip.src === "片尾" ? { ...clip, out: 20 } : { ...clip, in: 6 },
    ),
  }));
  // These clips come without nodeId, so their nodes can be told only by an equal src. The report
  // must therefore be stored before the retakes give the nodes another src.
  storeTimeline(canvas, { tracks });
  const retake = (node: { id: string }, src: string, durationSec: number) =>
    canvas.putMedium(canvas.nodeById(node.id)!, { src, durationSec });
  retake(film, "新成片", 40);
  retake(next, "新片尾", 15);
  // Only the anchor's clip is renewed. It still begins at 6 and now runs to the new end at 40, 4
  // later than before; the next clip moves by the same 4, from 36 to 40, and keeps its old source.
  expect(await open(film)).toEqual([
    ["新成片", 0, 6, 40],
    ["片尾", 40, 0, 20],
  ]);
  // The new take of 15 seconds is shorter than the out point of 20 that the page had set, so the
  // clip now ends at 15.
  const cut = [
    ["新成片", 0, 6, 40],
    ["新片尾", 40, 0, 15],
  ];
  expect(await open(next)).toEqual(cut);
  // The cut has clips by now, so opening it from its own output adds nothing.
  expect(await open(output)).toEqual(cut);
  // The timeline is seeded, so the anchor alone is added, at the end of the last clip: 40 + 15 =
  // 55.
  expect(await open(lay("另一条", 1200))).toEqual([...cut, ["另一条", 55, 0, 36]]);
});

test("a project's export waits for none of another project, and each editor hears of its own", async () => {
  // An export settles only when its entry here is called, so the first two are still running when
  // the third is asked for.
  const ends: (() => void)[] = [];
  const listeners = new Set<(progress: object) => void>();
  const jobs: string[] = [];
  const quickcut = {
    onProgress: (listener: (progress: object) => void) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    export({ jobId }: { jobId: string }) {
      jobs.push(jobId);
      return new Promise((resolve) => ends.push(() => resolve({ ok: false, error: { message: "停" } })));
    },
  };
  window.kelvoDesktop = wholeBridge({ projects: fakeProjects().projects, quickcut });
  const { canvas } = testCanvas(...modules);
  canvas.setProject("甲");
  await canvas.whenProjectLoaded();
  const exportCut = createExports(canvas);
  const heard: Record<string, unknown[]> = { 甲: [], 乙: [] };
  // The mark names the project, so 乙 can export while 甲 is the one that is open.
  const start = (name: string) =>
    exportCut(canvas.projectMark(name), { tracks: [], duration: 1, ratio: null }, (_, payload) =>
      heard[name].push("percent" in payload ? payload.percent : "note" in payload && payload.note),
    );
  const works = [start("甲"), start("乙"), start("甲")];
  expect(heard).toEqual({ 甲: ["已经有一个导出在跑了"], 乙: [] });
  // Every listener gets this message, and the job's id decides whom it concerns: the second job is
  // 乙's.
  for (const listener of listeners) listener({ jobId: jobs[1], percent: 50, seconds: 1, total: 2 });
  // This must come before the wait, or the first two works would never settle.
  for (const end of ends) end();
  await Promise.all(works);
  expect(heard).toEqual({ 甲: ["已经有一个导出在跑了", "停"], 乙: [50, "停"] });
});

test("an imported film comes with its length, so that a press lays it whole", async () => {
  const file = (name: string, kind: string) => ({
    ok: true,
    name,
    kind,
    mediaUrl: `kelvo-media://media/${name}`,
  });
  const media = {
    pickFiles: async () => ({ ok: true, data: { files: [{ path: "/片" }] } }),
    importPaths: async () => ({
      ok: true,
      data: { files: [file("海.mp4", "video"), file("岸.png", "image")] },
    }),
  };
  window.kelvoDesktop = wholeBridge({ projects: fakeProjects().projects, media });
  const { canvas } = await openCanvas();
  // The picked files carry no length, so learnLengths asks for one. It passes over images, which
  // is why the picture keeps 0.
  canvas.probeMediaDuration = async () => 42;
  const added = await importLocalIntoQuickCut(canvas, canvas.projectMark());
  expect(added).toMatchObject([{ duration: 42 }, { duration: 0 }]);
  expect(canvas.ensureQuickCutState().quickcutAssets).toEqual(added);
});
