// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { IdeaBeat } from "../../../../../common/planning/long/idea-rows";
import { installOperations } from "../../../core/operations";
import type { CanvasNode } from "../../../core/types";
import { installNodeTools } from "../../../operations/nodes";
import { soundsFor } from "../film/cast";
import type { PlannedFilm } from "../film/draft";
import { type LongNode, longfilmVoiceAnchorNodes } from "../group";
import { bibleOf, laidFilm, layDrama, order, speaks } from "../long.fixture";
import { oldClips } from "./storyboard";

test("without samples each person's voice is cut once, also over a second run", async () => {
  const beats = speaks("甲", "乙", "甲", "乙").map(
    (beat, at) => ({ ...beat, transitionType: at ? "continue" : "hard_cut" }) as IdeaBeat,
  );
  const { run, fails, films, tools, toasts } = await laidFilm(beats, { mode: "chain" });
  fails.video = ({ prompt }) => prompt.includes("画面2") && new Error("拒收");
  await run();
  expect(toasts.at(-1)).toContain("2 段没出片（第 3、4 段）");
  fails.video = () => undefined;
  await run();
  expect(tools.extractVoices.mock.calls.map(([{ roles }]) => roles)).toEqual([
    [{ name: "甲", lineHint: "台词0" }],
    [{ name: "乙", lineHint: "台词1" }],
  ]);
  expect(
    films().map(({ seconds, prompt, refVideos }) => [
      seconds,
      refVideos.length,
      /语气参考（(.)）/.exec(prompt)?.[1],
    ]),
  ).toEqual([
    [10, 0, undefined],
    [10, 1, undefined],
    [10, 1, "甲"],
    [10, 1, "甲"],
    [10, 1, "乙"],
  ]);
  expect(tools.stitch).toHaveBeenCalledOnce();
});

test("the only sample is no voice for another of the film's people, but for a stranger", async () => {
  const storyBible = bibleOf({ 甲: "", 乙: "" });
  Object.assign(storyBible.characters[1], { voiceDesc: "", sampleLine: "" });
  const { run, films } = await laidFilm(speaks("甲", "乙", "邻居"), { storyBible });
  await run();
  expect(films().map(({ refAudios }) => refAudios.length)).toEqual([1, 0, 1]);
});

test("a narrator's voice is named in the shots that it is sent with, and nobody else's is taken for it", async () => {
  const tells = (...lines: string[]) =>
    laidFilm(lines.map((line, at) => ({ seconds: 10, prompt: `江面${at}`, line, characters: [] })));
  const spoken = ({ prompt }: { prompt: string }) =>
    /(?:画外旁白|邻居|人物)(?:按 <Audio 1>|清晰)/.exec(prompt)?.[0];
  const river = await tells("旁白：江水从雪山来。", "（旁白）它流过草原。", "旁白：最后入海。");
  await river.run();
  expect(river.films().map(spoken)).toEqual(["画外旁白清晰", "画外旁白按 <Audio 1>", "画外旁白按 <Audio 1>"]);
  const street = await tells("邻居：你看，江水涨了。", "旁白：那一年水很大。", "邻居：你走吧。");
  await street.run();
  expect(street.films().map(spoken)).toEqual(["邻居清晰", "画外旁白清晰", "邻居按 <Audio 1>"]);
  const shop = await tells("这杯子真好用。", "旁白：三年后。", "到现在还不漏。");
  await shop.run();
  expect(shop.films().map(spoken)).toEqual(["人物清晰", "画外旁白清晰", "人物按 <Audio 1>"]);
});

test("each speaks with their own sample, also a narrator over others and who is called by the short name", async () => {
  const beat = (line: string, ...characters: string[]) => ({ seconds: 10, prompt: "江边", line, characters });
  const { run, films } = await laidFilm(
    [beat("旁白：他打了四十年鱼。", "渔民老周"), beat("老周：鱼少了。旁白：他不打了。", "老周")],
    { storyBible: bibleOf({ 渔民老周: "斗笠", 旁白: "" }) },
  );
  await run();
  const voices = ({ prompt }: { prompt: string }) => {
    const samples = [...prompt.matchAll(/语气参考（(.*?)）/g)].map(([, name]) => name);
    return [...prompt.matchAll(/按 <Audio (\d)>.*?「(.*?)」/g)].map(
      ([, at, said]) => samples[Number(at) - 1] + said,
    );
  };
  expect(films().map(voices)).toEqual([["旁白他打了四十年鱼。"], ["渔民老周鱼少了。", "旁白他不打了。"]]);
});

test.each([[["林夏", "店员"]], [["林夏"]]])(
  "who speaks in passing says their own line, and their name is not read out: told are %j",
  async (speakers) => {
    const beats = ["林夏：一杯拿铁。店员：好的。", "店员：慢走！", "林夏：真香。效果：提神！"].map(
      (line) => ({
        seconds: 10,
        prompt: "咖啡馆",
        line,
        characters: ["林夏"],
      }),
    );
    const storyBible = { ...bibleOf({ 林夏: "短发" }), speakers };
    const { run, films } = await laidFilm(beats, { storyBible });
    await run();
    const said = films().map(({ prompt }) => [
      ...prompt.matchAll(/(林夏|店员)(按 [^，]*，)?清晰[^「]*「(.*?)」/g),
    ]);
    expect(said.map((turns) => turns.map(([, who, voice, text]) => [who, Boolean(voice), text]))).toEqual([
      [
        ["林夏", true, "一杯拿铁。"],
        ["店员", false, "好的。"],
      ],
      [["店员", true, "慢走！"]],
      [["林夏", true, "真香。效果：提神！"]],
    ]);
  },
);

test("a slogan that the picture quotes is said whole", async () => {
  const line = "早上：清爽。晚上：滋润。";
  const { run, films } = await laidFilm([{ seconds: 10, prompt: `女孩举着牌子「${line}」`, line }]);
  await run();
  expect(films()[0].prompt).toMatch(`说出台词一遍，并在段落结束前 0.5 秒完整收口不复读：「${line}」`);
});

test("the voice of a written film's lead bears their name, and not that of the card with their picture", async () => {
  const beat = { seconds: 10, line: "到了", characters: ["小满"] };
  const prompt = "integrated_multimodal_description: [Shot 1] 小满挥手，说：「到了。」";
  const storyBible = { characters: [{ name: "小满", appearance: "羊角辫" }], scenes: [] };
  const { run, tools } = await laidFilm(
    [
      { ...beat, prompt },
      { ...beat, prompt },
    ],
    { storyBible } as object,
    { prompt },
  );
  await run();
  expect(tools.extractVoices.mock.calls).toMatchObject([[{ roles: [{ name: "小满" }] }]]);
});

test("in written shots each line is its speaker's, and a voice goes only to where they speak", async () => {
  const shot = (prompt: string, said: string): IdeaBeat => ({
    seconds: 10,
    prompt: `[Shot 1] ${prompt}`,
    line: said.split("：")[1],
    said,
    characters: ["小满"],
  });
  const storyBible = { characters: [{ name: "小满", appearance: "羊角辫" }], scenes: [] };
  const { run, films, tools } = await laidFilm(
    [
      shot("小满往前跑，检票员喊：「要开车了！」", "检票员：要开车了！"),
      shot("小满说：「赶上了。」", "小满：赶上了。"),
      shot("检票员走过来，她说：「给您票。」", "小满：「给您票」"),
      shot("小满跳下车。", ""),
    ],
    { storyBible } as object,
    { prompt: "[Shot 1] 小满" },
  );
  await run();
  expect(tools.extractVoices.mock.calls.map(([{ roles }]) => roles.map(({ name }: any) => name))).toEqual([
    ["小满"],
  ]);
  const heard = films().filter(({ refAudios }) => refAudios?.length);
  expect(heard.map(({ prompt }) => /给您票/.test(prompt))).toEqual([true]);
});

const PRAISE =
  "早上七点装的热水，现在都下午五点了，你摸摸看，一点没凉，背着它爬山、挤地铁、加班到半夜也不漏。";

test.each([
  [
    "a long line and one that is told on two",
    ["女孩", PRAISE, `女孩（笑着）：${PRAISE}`],
    ["保温杯旁，女孩", "装进包里。一滴都不漏。", "女孩：装进包里。\n女孩：一滴都不漏。"],
    ["她", "到家了。", "女孩：到家了。"],
    [0, 1, 1],
  ],
  [
    "a line of somebody else, where no model tells the lines",
    ["老人", "你回来了。"],
    ["女孩", "我想你了。"],
    ["老人", "快进屋。"],
    [0, 0, 1],
  ],
] as [string, string[], string[], string[], number[]][])(
  "whose voice goes to written shots: %s",
  async (_, one, two, three, voices) => {
    const lead = one[0];
    const storyBible = { characters: [{ name: lead, appearance: "圆脸" }], scenes: [] };
    const beats = [one, two, three].map(([who, line, said]): IdeaBeat => {
      const characters = said || who === lead ? [lead] : [];
      return { seconds: 10, prompt: `[Shot 1] ${who}说：「${line}」`, line, said, characters };
    });
    const { run, films } = await laidFilm(beats, { storyBible } as object, { prompt: "[Shot 1] 院子" });
    await run();
    expect(films().map(({ refAudios }) => refAudios.length)).toEqual(voices);
  },
);

test.each([
  [
    "she",
    ["女孩说「真暖」[Shot 2] 她笑着说「不漏」", "女孩说「快来」"],
    ["女孩：真暖\n女孩：不漏", "女孩：快来"],
    [["女孩", "真暖和"]],
  ],
  [
    "he",
    ["老人问「真暖吗」，女孩说「不漏」", "老人说「来两个」"],
    ["老人：真暖吗\n女孩：不漏", "老人：来两个"],
    [["老人", "真暖和吗"]],
  ],
])(
  "whoever corrects a line on the first card has its speaker's voice in the next, too: %s",
  async (_, texts, said, heard) => {
    const beats = texts.map((text, at) => ({
      seconds: 8,
      prompt: `[Shot 1] ${text}`,
      line: "台词",
      said: said[at],
      characters: ["女孩"],
    }));
    const { run, shots, films, tools } = await laidFilm(
      beats,
      { storyBible: { characters: [{ name: "女孩", appearance: "圆脸" }], scenes: [] } } as object,
      { prompt: "[Shot 1] 院子" },
    );
    shots()[0].prompt = shots()[0].prompt!.replace("真暖", "真暖和");
    await run();
    const [[{ roles }]] = tools.extractVoices.mock.calls;
    expect(roles.map(({ name, lineHint }: any) => [name, lineHint])).toEqual(heard);
    expect(films().map(({ refAudios }) => refAudios.length)).toEqual([0, 1]);
  },
);

test.each([
  ["林夏", "", [true, false, true]],
  ["林夏", "<Subject 1> 用 @<ref:v> 的音色", [true, true, true]],
  ["旁白", "", [true, true, true]],
  ["", "", [true, true, true]],
])("a voice that is %j's goes to no written shot of others, unless it is named: %s", (owner, named, sent) => {
  const shots = ["林夏：走吧。", "陈默：好。", ""].map((said) => ({ said }));
  const storyBible = { characters: [], materials: { v: owner } };
  const film = { prompt: `[Shot 1] 车站 ${named}`, storyBible, shots } as unknown as PlannedFilm;
  const voice = { id: "v", name: "录音.mp3", src: "v" };
  expect(shots.map(({ said }) => soundsFor([voice], film, [], said).length > 0)).toEqual(sent);
});

test("who is only seen in another's shot lends them no voice", async () => {
  const beats = speaks("林夏", "妈妈", "林夏");
  beats[1].prompt = "妈妈从背后抱住林夏";
  const { run, films } = await laidFilm(beats, { mode: "chain" });
  await run();
  expect(films().map(({ prompt }) => /语气参考（(.*?)）/.exec(prompt)?.[1])).toEqual([
    undefined,
    undefined,
    "林夏",
  ]);
});

test("who orders a drama's clips one by one has the first one's voice in the second, also an agent", async () => {
  const film = await laidFilm(speaks("甲"));
  const { canvas, films, sent, fails } = film;
  Object.assign(canvas, { gesture: {} });
  installOperations(canvas);
  installNodeTools(canvas);
  const [second, first] = layDrama(canvas, 2, 1);
  const refusal = ({ id }: CanvasNode, more = {}) =>
    (canvas.applyTool("canvas_get_node", { id, with_video_input: true, ...more }) as any).data.whyHeld;
  expect(refusal(second)).toMatch(/先只做第 1 段.*video_extract_voices.*video_stitch_clips/);
  expect([refusal(first), refusal(second, { voices_follow: true }), sent.length]).toEqual(["", "", 0]);
  fails.video = () => new Error("拒收");
  await order(film, first.id);
  expect(refusal(second), "the second may lend its voices, too").toBe("");
  fails.video = () => undefined;
  await order(film, first.id);
  // An agent outside cannot cut them.
  expect(refusal(second)).toBe("");
  expect(refusal(second, { cuts_voices: true })).toMatch(/第 1 段.*先用 video_extract_voices/);
  canvas.applyTool("canvas_note_node", { id: first.id, nobody_heard: true });
  expect(refusal(second, { cuts_voices: true }), "there is nothing to wait for").toBe("");
  first.longform!.listenedSrc = "";
  await order(film, second.id);
  expect(films().map(({ refAudios }) => refAudios.length)).toEqual([0, 0, 1]);
});

test.each(["甲：走吧。", "走吧。"])(
  "nobody gets the voice of whoever speaks beside them: %s",
  async (line) => {
    const beat = (line: string, ...characters: string[]) => ({
      seconds: 10,
      prompt: "江边",
      line,
      characters,
    });
    const { run, tools } = await laidFilm([
      beat(line, "甲", "乙"),
      beat("乙：好。", "乙"),
      beat("乙：到了。", "乙", "甲"),
    ]);
    await run();
    expect(tools.extractVoices.mock.calls.map(([{ roles }]) => roles)).toEqual([
      [{ name: "乙", lineHint: "好。" }],
    ]);
  },
);

test("beside the voice that its user has brought for one, everybody else keeps theirs from shot to shot", async () => {
  const beats = ["走吧。", "到了。"].map((text) => ({
    seconds: 10,
    prompt: "江边",
    line: `林夏：${text}\n陈默：好。`,
    characters: ["林夏", "陈默"],
  }));
  const characters = ["林夏", "陈默"].map((name) => ({ name, appearance: "短发" }));
  const film = await laidFilm(beats, { storyBible: { characters, scenes: [] } } as object);
  const { canvas, films, shots } = film;
  const own = canvas.addNode("audio", {
    title: "林夏",
    src: "kelvo-media://media/own.wav",
    status: "ready",
  })!;
  for (const { id } of shots()) canvas.state.edges.push({ id, from: own.id, to: id });
  const told = [await order(film, shots()[0].id), await order(film, shots()[1].id)];
  expect(told).toEqual(["", expect.stringContaining("会先听一遍")]);
  expect(films().map(({ refAudios }) => refAudios.length)).toEqual([1, 2]);
});

test("a drama's first clip in which only a passer-by speaks is not listened to, and nobody waits for it", async () => {
  const { run, canvas, films, tools } = await laidFilm(speaks("甲"));
  const [first] = layDrama(canvas, 1, 2, 3);
  first.prompt = first.prompt!.replace(/\[Shot 1\].*/, "[Shot 1] 街口，路人喊 <d>小心车</d>");
  await run(canvas.nodeById(first.parentId) as LongNode);
  expect(films()[0].prompt).toContain("第2句");
  expect(tools.extractVoices.mock.calls).toMatchObject([[{ roles: [{ name: "林夏", lineHint: "第2句" }] }]]);
});

test("a clip that has its people's voices is not listened to for them again", async () => {
  const { run, canvas, films, tools } = await laidFilm(speaks("甲"));
  const [clip] = layDrama(canvas, 1, 2, 3);
  await run(canvas.nodeById(clip.parentId) as LongNode);
  expect(films().map(({ refAudios }) => refAudios.length)).toEqual([0, 1, 1]);
  expect(tools.extractVoices).toHaveBeenCalledOnce();
});

test.each([
  ["林夏", 1],
  ["女主", 2],
] as const)(
  "the voice that an agent has cut from a clip as %s's is the film's, and nothing waits for another",
  async (label, connected) => {
    const film = await laidFilm(speaks("甲"));
    const { canvas, films, tools } = film;
    Object.assign(canvas, { gesture: {}, autoPlacement: () => ({ x: 0, y: 0 }) });
    installOperations(canvas);
    installNodeTools(canvas);
    const [first, ...others] = layDrama(canvas, 1, 2, 3);
    await order(film, first.id);
    const { data } = canvas.applyTool("canvas_get_node", { id: first.id, with_speakers: true }) as any;
    expect(data.speakers).toEqual([{ name: "林夏", lineHint: "第1句" }]);
    const cut = {
      kind: "audio",
      title: `角色音色 · ${label}`,
      src: "kelvo-media://media/v.wav",
      voice_of: label,
    };
    const { node_id } = canvas.applyTool("canvas_write_node", {
      ...cut,
      reference_node_ids: [first.id],
    }) as any;
    for (const { id } of others.slice(0, connected))
      canvas.applyTool("canvas_update_node", { id, append_reference_node_ids: [node_id] });
    for (const { id } of others) {
      const wish = { id, with_video_input: true, cuts_voices: true };
      expect((canvas.applyTool("canvas_get_node", wish) as any).data.whyHeld).toBe("");
      await order(film, id);
    }
    const told = films().map(({ prompt, refAudios }) => [
      refAudios.length,
      /林夏，短发; locked voice/.test(prompt),
    ]);
    expect(told).toEqual([
      [0, false],
      [1, true],
      [1, true],
    ]);
    expect(tools.extractVoices).not.toHaveBeenCalled();
  },
);

test("a run goes on in the voice of the shot that was ordered alone, and each further person has one, too", async () => {
  const film = await laidFilm(speaks("甲", "乙", "甲", "乙", "丙"));
  await order(film, film.shots()[2].id);
  await film.run();
  const voices = film
    .films()
    .map(({ prompt }) => `${/画面\d/.exec(prompt)} ${/语气参考（(.)）/.exec(prompt)?.[1] ?? "-"}`);
  expect(voices.sort()).toEqual(["画面0 甲", "画面1 -", "画面2 -", "画面3 乙", "画面4 -"]);
  expect(film.tools.extractVoices).toHaveBeenCalledTimes(2);
});

test.each([
  ["NO_DIALOGUE", [0, 0, 0], "缝合"],
  ["QUOTA_EXHAUSTED", [0], "第 1 段的声音没有听成，后面的分段先不提交：文本额度已用完"],
])(
  "after a first clip that cannot be listened to (%s) a run buys the others: %j",
  async (code, voices, told) => {
    const film = await laidFilm(speaks("甲"));
    const { run, canvas, films, tools, toasts } = film;
    const clips = layDrama(canvas, 1, 2, 3);
    const group = canvas.nodeById(clips[0].parentId) as LongNode;
    tools.extractVoices.mockResolvedValueOnce({
      ok: false,
      error: { code, message: "文本额度已用完" },
    } as any);
    await run(group);
    expect(films().map(({ refAudios }) => refAudios.length)).toEqual(voices);
    expect(toasts.at(-1)).toContain(told);
    if (films().length > 1) return;
    tools.extractVoices.mockRejectedValueOnce(new Error("断网了"));
    await order(film, clips[1].id);
    expect(films()).toHaveLength(1);
    expect(toasts.at(-1)).toMatch(/断网了。.*「改成可调」/);
    await run(group);
    expect(films().map(({ refAudios }) => refAudios.length)).toEqual([0, 1, 1]);
  },
);

test("when the voice of somebody new cannot be taken, only those clips are bought that can do without", async () => {
  const beats = speaks("甲", "乙", "乙").map(
    (beat, at) => ({ ...beat, transitionType: at ? "continue" : "hard_cut" }) as IdeaBeat,
  );
  const { run, films, tools, toasts } = await laidFilm([...beats, ...speaks("甲")], { mode: "hybrid" });
  const listen = tools.extractVoices.getMockImplementation()!;
  tools.extractVoices.mockImplementation(async (request) => {
    if (request.roles.some(({ name }: any) => name === "乙")) throw new Error("断网了");
    return listen(request);
  });
  await run();
  expect(films().map(({ prompt }) => /台词\d/.exec(prompt)?.[0])).toEqual(["台词0", "台词1", "台词0"]);
  expect(toasts).toContainEqual(expect.stringContaining("第 2 段的声音没有听成，要用它的分段先不提交"));
});

test.each([
  [["第1句"], [0, 0, 1]],
  [
    ["第1句", "第2句"],
    [0, 0],
  ],
])(
  "when a run's first speaking clips are refused, none is bought in a voice of its own: %j",
  async (refused, voices) => {
    const { run, canvas, films, fails, toasts } = await laidFilm(speaks("甲"));
    const [clip] = layDrama(canvas, 1, 2, 3);
    fails.video = ({ prompt }) => refused.some((line) => prompt.includes(line)) && new Error("拒收");
    await run(canvas.nodeById(clip.parentId) as LongNode);
    expect(films().map(({ refAudios }) => refAudios.length)).toEqual(voices);
    if (refused.length > 1) expect(toasts.at(-1)).toContain("第 1、2 段都没出片");
  },
);

test.each([
  ["to whoever speaks", ["主播举起面霜，对着镜头说「真好用」", "她笑着说「快来」", "「买它」"], [0, 1, 1]],
  [
    "of two only where the same words stand before a line",
    ["老人说「你回来了」女孩说「我想你了」", "女孩说：「走吧」", "邻居说「吃饭了」"],
    [0, 1, 0],
  ],
])("where nobody is known in written shots, a voice goes %s", async (_, texts, voices) => {
  const { run, films, sent } = await laidFilm(
    texts.map((text) => ({ seconds: 8, prompt: `[Shot 1] 院子里。${text}`, line: "台词" })),
  );
  await run();
  expect(films().map(({ refAudios }) => refAudios.length)).toEqual(voices);
  expect(sent).toHaveLength(3);
});

const TALK = "小美：你怎么才来？小刚：路上堵车了。";

test.each([
  ["segments", [/小美按 <Audio 1> .*：「你怎么才来？」。小刚按 <Audio 2> .*：「路上堵车了。」/, []]],
  ["narration", [/不抢画外音节奏/, ["你怎么才来？\n路上堵车了。\n台词1"]]],
] as const)(
  "each of two speakers says their own part, and nobody says the names: %s",
  async (audioSource, [cue, read]) => {
    const beats = speaks("小美", "小美", "小美");
    Object.assign(beats[0], { line: TALK, characters: ["小美", "小刚"] });
    beats[2].line = "无台词";
    const storyBible = bibleOf({ 小美: "", 小刚: "" });
    const { run, films, sent } = await laidFilm(beats, { storyBible, audioSource });
    await run();
    expect(films()[0].prompt).toMatch(cue);
    expect(films()[2].prompt).not.toContain("无台词");
    expect(sent.flatMap(({ format, prompt }) => (format && prompt !== "你好" ? [prompt] : []))).toEqual(read);
  },
);

test.each([
  ["of both", ["小美的声音", "小刚的声音"], ["小美的声音", "小刚的声音", "小刚的声音"], 0],
  ["of her alone", ["小美的声音.mp3"], ["小美的声音", "小刚", "小刚"], 1],
  ["for all", ["录音 3"], ["录音 3", "录音 3", "录音 3"], 0],
  ["that is music", ["钢琴曲"], ["小美", "小刚", "小刚"], 2, "music"],
  ["that the director knows for his", ["录音 3"], ["小美", "小刚", "小刚"], 1, "小刚"],
] as [string, string[], string[], number, string?][])(
  "a voice that the user has wired: %s",
  async (_, titles, speakers, samples, told) => {
    const beats = speaks("小美", "小刚", "小刚");
    beats[2].characters = ["小刚", "小美"];
    for (const beat of beats.slice(1)) beat.transitionType = "continue";
    const film = await laidFilm([], {}, {});
    const { canvas, lay, films, run, sent, tools } = film;
    const node = canvas.addNode("video", { prompt: "重逢" })!;
    const materials: Record<string, string> = {};
    for (const title of titles) {
      const sound = canvas.addNode("audio", { title, src: `kelvo-media://media/${title}`, status: "ready" })!;
      if (told) materials[sound.id] = told;
      canvas.state.edges.push({ id: title, from: sound.id, to: node.id });
    }
    const storyBible = { ...bibleOf({ 小美: "", 小刚: "" }), materials };
    const group = await lay(beats, { node, storyBible, mode: "chain" });
    await run(group);
    const heard = films().map(({ prompt }) => {
      const [, number] = /人物按 <Audio (\d)>/.exec(prompt) ?? [];
      return new RegExp(`<Audio ${number}>：.*（(.*?)）`).exec(prompt)?.[1].replace(".mp3", "");
    });
    expect(heard).toEqual(speakers.map((name) => name.replace("的声音", "")));
    expect([sent.filter(({ voiceDesc }) => voiceDesc).length, tools.extractVoices.mock.calls.length]).toEqual(
      [samples, 0],
    );
  },
);

test("a shot that an agent orders has the samples that its film has; without them it waits for the first", async () => {
  const film = await laidFilm(speaks("甲", "甲"), { storyBible: bibleOf({ 甲: "短发" }) });
  const { canvas, sent, shots } = film;
  Object.assign(canvas, { gesture: {} });
  installOperations(canvas);
  installNodeTools(canvas);
  const voices = () => {
    const asked = { id: shots()[1].id, with_video_input: true };
    const { data } = canvas.applyTool("canvas_get_node", asked) as any;
    return [data.whyHeld, data.videoInput.refAudios.length];
  };
  expect([voices(), sent.length]).toEqual([[expect.stringContaining("先只做第 1 段"), 0], 0]);
  await order(film, shots()[0].id);
  const { length } = sent;
  expect([voices(), sent.length]).toEqual([["", 1], length]);
});

test.each([
  ["a sample", bibleOf({ 甲: "短发" })],
  ["cut from a clip", undefined],
])(
  "a voice that an agent speaks anew under its title takes the place of the film's, which was %s",
  async (_, storyBible) => {
    const film = await laidFilm(speaks("甲", "甲", "甲"), { storyBible });
    const { canvas, fails, group, run, shots } = film;
    Object.assign(canvas, { gesture: {}, autoPlacement: () => ({ x: 0, y: 0 }), isInView: () => false });
    installOperations(canvas);
    installNodeTools(canvas);
    fails.video = ({ prompt }) => prompt.includes("画面2") && new Error("拒收");
    await run();
    const [voice] = longfilmVoiceAnchorNodes(canvas, group);
    const speak = (title = "") => {
      const order = { kind: "audio", title, prompt: "你好", status: "queued", awaitingTask: true };
      return (canvas.applyTool("canvas_write_node", order) as any).node_id;
    };
    const sent = () => {
      const { data } = canvas.applyTool("canvas_get_node", {
        id: shots()[2].id,
        with_video_input: true,
      }) as any;
      return data.whyHeld || data.videoInput.refAudios;
    };
    const { src } = voice;
    expect([speak(`${voice.title}（另一版）`) === voice.id, sent()]).toEqual([false, [src]]);
    expect([speak(voice.title), sent()]).toEqual([voice.id, expect.stringContaining("等它录好再提交")]);
    expect(canvas.referenceAudiosFor(shots()[2]).map(({ id }) => id)).toEqual([voice.id]);
    canvas.applyTool("canvas_patch_node", { id: voice.id, status: "error", error: "余额不足" });
    expect([sent(), speak(voice.title)]).toEqual([[src], voice.id]);
    const spoken = { id: voice.id, status: "ready", src: "kelvo-media://media/new.wav" };
    canvas.applyTool("canvas_patch_node", spoken);
    expect(sent()).toEqual([spoken.src]);

    // Somebody else of that name, in another film.
    await film.lay(speaks("甲"), { node: canvas.addNode("video", {})!, storyBible });
    expect([speak(voice.title) === voice.id, voice.src]).toEqual([false, spoken.src]);
  },
);

test("the shot that lent its film the voices has them, too, when it is made anew", async () => {
  const film = await laidFilm(speaks("甲", "甲"));
  const { run, shots, films, canvas } = film;
  await run();
  for (const { id } of shots()) await order(film, id);
  expect(films().map(({ refAudios }) => refAudios.length)).toEqual([0, 1, 1, 1]);
  expect(films()[2].refAudios).toEqual(films()[3].refAudios);
  const [voice] = canvas.state.nodes.filter((node) => node.longfilmVoiceAnchor);
  expect(canvas.state.edges.filter(({ from, to }) => from === voice.id && to === shots()[0].id)).toEqual([]);
});

test("music on one card is nobody's voice, and what the user's own clip says is not taken for wind", async () => {
  const beats = speaks("甲", "甲", "甲");
  beats[0].line = "";
  const film = await laidFilm(beats, { storyBible: bibleOf({ 甲: "" }) });
  const { canvas, group, run, films, shots, tools } = film;
  const src = "kelvo-media://media/own.mp4";
  canvas.putMedium(shots()[0], { src, imported: true, status: "ready" });
  const music = canvas.addNode("audio", {
    title: "轻快配乐",
    src: "kelvo-media://media/m.mp3",
    status: "ready",
  })!;
  canvas.state.edges.push({ id: "e", from: music.id, to: shots()[1].id });
  group.longform.storyBible!.materials = { [music.id]: "music" };
  await run();
  const voice = ({ prompt }: any) => {
    const [, number] = /人物按 <Audio (\d)>/.exec(prompt) ?? [];
    return new RegExp(`<Audio ${number}>：.*（(.*?)）`).exec(prompt)?.[1];
  };
  expect(films().map(voice)).toEqual(["甲", "甲"]);
  expect(tools.stitch.mock.lastCall![0].clips[0]).toEqual({ url: src, span: 10 });
});

test("nobody waits for a first shot that can lend them no voice", async () => {
  const beats = speaks("甲", "甲").map((beat) => ({ ...beat, seconds: 25 }));
  const { run, films, fails } = await laidFilm(
    beats,
    { anchorImage: { id: "p", src: "kelvo-media://media/p.png" } },
    { modelId: "video-prism", videoTier: "768p" },
  );
  const sentWhenAsked: number[] = [];
  fails.task = () => void sentWhenAsked.push(films().length);
  await run();
  expect(sentWhenAsked).toEqual([2, 2]);
});

/** A model that is asked who is who knows these by all of their names. */
const CALLED = [/新郎/, /新娘/, /老板娘|女店主/, /女孩|小姑娘/];
function whoIsWho({ message }: { message: string }) {
  const rows = message.match(/^\d+\. .*(?=：)/gm) ?? [];
  const placeIn = (row: string) => (names: RegExp) => (names.test(row) ? row.search(names) : row.length);
  const who = rows.map((row) => CALLED.map(placeIn(row))).map((at) => at.indexOf(Math.min(...at)));
  const same = who.flatMap((one, at) => (who.indexOf(one) < at ? [[at + 1, who.indexOf(one) + 1]] : []));
  return { content: JSON.stringify({ same: Object.fromEntries(same) }) };
}

/** An agent's film of people on one photo. In each clip the first who is defined says something. */
async function filmOfPhoto(clips: string[][], isPlain: boolean) {
  const film = await laidFilm([]);
  const { canvas, run, shots } = film;
  const planChat = vi.fn(async (request: { message: string }) => whoIsWho(request));
  Object.assign(canvas.bridge!.mirabo, { planChat });
  const photo = canvas.addNode("image", {
    title: "主画面",
    src: "kelvo-media://media/p.png",
    status: "ready",
  })!;
  const laid = layDrama(canvas, ...clips.map((_, at) => at + 1));
  for (const [at, [speaker, ...others]] of clips.entries()) {
    const defined = [speaker, ...others].map(
      (who, at) => `<Subject ${at + 1}>: @<ref:${photo.id}> 里的${who}`,
    );
    const shown = `中景，镜头固定。<Subject 1> speaks in Chinese: "第${at}句"`;
    laid[at]!.prompt = isPlain
      ? [...defined, shown].join("\n")
      : `subject_definitions:\n${defined.join("\n")}\n\ndetailed_description:\n[Shot 1] ${shown}`;
    canvas.connectNodes(photo.id, laid[at]!.id);
  }
  const group = canvas.nodeById(laid[0]!.parentId) as LongNode;
  await run(group);
  const voicesOf = (clip: LongNode) =>
    canvas.videoAudioReferences(clip).map(({ id }) => canvas.nodeById(id)?.longfilmVoiceAnchor?.speaker);
  return { ...film, clips: () => shots(group), voicesOf, voices: () => shots(group).map(voicesOf) };
}

test.each([true, false])(
  "people on one photo who both speak have a voice each, also where one is called otherwise; in plain words: %s",
  async (isPlain) => {
    const couple = [["新郎", "新娘"], ["新娘，白纱"], ["黑西装的新郎", "新娘"], ["新娘", "新郎"]];
    const { voices } = await filmOfPhoto(couple, isPlain);
    expect(voices()).toEqual([[], [], ["新郎"], ["新娘"]]);
    for (const alone of [
      [
        ["老板娘", "青花碗"],
        ["女店主", "碗"],
        ["老板娘", "碗"],
      ],
      [["女孩", "橘猫"], ["小姑娘"], ["戴红围巾的女孩"]],
    ]) {
      const one = alone[0]![0]!;
      expect((await filmOfPhoto(alone, isPlain)).voices()).toEqual([[], [one], [one]]);
    }
  },
);

test.each([
  [
    "of a couple",
    [
      ["新郎", "新娘"],
      ["新娘", "新郎"],
      ["新郎", "新娘"],
    ],
    ["新娘"],
  ],
  [
    "of a couple, the only one in which the other one speaks,",
    [
      ["新郎", "新娘"],
      ["新娘", "新郎"],
    ],
    [],
  ],
])(
  "a clip %s on one photo that its user tells in plain words is sent so, with the voice of who speaks there",
  async (_, clips, voices) => {
    const film = await filmOfPhoto(clips, true);
    const { id } = film.clips().at(-1)!;
    const prompt = "雨里，新娘对新郎说：「下雨了，快走吧」";
    film.canvas.nodeById(id)!.prompt = prompt;
    await order(film, id);
    const told = voices.length > 0 ? "\\n<Audio 1>（新娘对白 @音1）[^\\n]*" : "";
    expect(film.films().at(-1)!.prompt).toMatch(new RegExp(`^${prompt}${told}\\n如有台词`));
    expect(film.voicesOf(film.clips().at(-1)!)).toEqual(voices);
  },
);

test("a clip of an agent's film that its user tells in plain words keeps the face and the voice of the one on its photo", async () => {
  const film = await filmOfPhoto([["女孩"], ["女孩"]], false);
  const { id } = film.clips()[1]!;
  Object.assign(film.canvas.bridge!.mirabo, { planChat: async () => ({ content: "" }) });
  film.canvas.nodeById(id)!.prompt = "雨里，她回头说：「下雨了，快走吧」";
  await order(film, id);
  expect(film.films().at(-1)!.prompt).toMatch(
    /来自 @图1 的主体形象参考.*来自 @音1 的角色音色.*雨里，她回头说/s,
  );
});

test("a finished sequel is not old once its first film, whose voice it speaks in, is planned from another idea", async () => {
  const storyBible = bibleOf({ 甲: "短发" });
  const { canvas, run, lay, shots, group } = await laidFilm(speaks("甲", "甲"), { storyBible });
  await run();
  const [voice] = longfilmVoiceAnchorNodes(canvas, group);
  const node = canvas.addNode("video", { prompt: "第二集" })!;
  const sequel = await lay(speaks("甲", "甲"), { node });
  for (const { id } of shots(sequel)) canvas.connectNodes(voice.id, id);
  await run(sequel);
  await lay(speaks("猫"), {
    prompt: "一只猫",
    storyBible: bibleOf({ 猫: "橘色" }),
    replacesGroupId: group.id,
  });
  expect(canvas.nodeById(group.id)).toBeUndefined();
  expect(oldClips(canvas, shots(sequel))).toBe("");
  expect(canvas.referenceAudiosFor(shots(sequel)[0]).map(({ id }) => id)).toEqual([voice.id]);
  canvas.undo();
  expect(canvas.nodeById(voice.id)?.parentId).toBe(group.id);
});
