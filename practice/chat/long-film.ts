/*
 * Answers the planning questions of a long video by rule. `longFilmAnswer` knows a question by a
 * phrase in its text or system prompt and hands it to one planner, which reads labelled numbers
 * and lines out of the prompt and fills them up with fixed people, actions and phrases. The
 * planners share these constants but no changing state. `whoIsThere` stands apart and is called
 * directly by the code that reads messages.
 */
import type { Asked } from "./asked";
import type { Sight } from "./eyes";

/* The questions by which a long video is planned. */

const numberAfter = (text: string, lead: string) =>
  Number(new RegExp(`${lead}([\\d.]+)`).exec(text)?.[1]) || 0;
/**
 * Takes the last place where the lead stands, so an earlier mention of the same label does not
 * count.
 */
const restAfter = (text: string, lead: string) => text.slice(text.lastIndexOf(lead) + lead.length).trim();
const hundredths = (seconds: number) => Math.round(seconds * 100) / 100;

/**
 * The second part of a description, between commas, is taken as its colour, or all of it if there
 * is no comma. A change is noted only where this differs from the frame before.
 */
function frameNotes(sights: Sight[]) {
  const colours = sights.map(({ description }) => description.split("，")[1] ?? description);
  return sights.map(({ prompt, description }, at) => ({
    i: at + 1,
    scene: "室内",
    subject: prompt?.slice(0, 10) ?? "画面中央的主体",
    observed: description.slice(0, 24),
    change: at > 0 && colours[at] !== colours[at - 1] ? `画面变成${colours[at]}` : "",
    handoff: "",
    role: at === 0 ? "开场" : "持续",
  }));
}

/** At every cut that leaves both sides long enough, and at the limit where there is none. */
function segmentPlan(text: string) {
  // A missing label reads as 0, and a total of 0 gives no segments. The limit must be above 0 for
  // the loop to move on.
  const [total, limit] = [numberAfter(text, "素材总长："), numberAfter(text, "单条生成上限：")];
  const cuts = [...(/^可信切点.*$/m.exec(text)?.[0] ?? "").matchAll(/([\d.]+)s/g)].map(([, cut]) =>
    Number(cut),
  );
  const seen = [...text.matchAll(/^([\d.]+)s (.+)$/gm)].map(([, time, what]) => ({
    time: Number(time),
    what,
  }));
  const segments: object[] = [];
  for (let start = 0; start < total; ) {
    // Both sides of a cut keep at least 4 seconds. With a total of 30, a limit of 15 and cuts at
    // 3, 10 and 27, the segments are 0–10 at a cut, 10–25 at the limit and 25–30 to the end: 3 is
    // too near the start, 27 too near the end.
    const cut = cuts.find((time) => time >= start + 4 && time <= start + limit && time <= total - 4);
    const end = cut ?? hundredths(Math.min(total, start + limit));
    const what = seen.find(({ time }) => time >= start)?.what.replaceAll("｜", "，") ?? "主体居中";
    const reason = cut ? "原片剪辑点" : end < total ? "容量断开" : "片尾";
    segments.push({ start, end, reason, shots: [], prompt: `${what}，中景，机位稳定，自然光。` });
    start = end;
  }
  return { segments, notes: [] };
}

const PEOPLE = [
  {
    name: "小林",
    appearance: "二十多岁的女生，短发，米色毛衣",
    voiceDesc: "清亮温和的年轻女声",
    sampleLine: "今天想带你看一样东西。",
  },
  {
    name: "阿远",
    appearance: "三十岁的男生，戴眼镜，深蓝衬衫",
    voiceDesc: "低沉从容的男声",
    sampleLine: "好啊，我正想听你说说。",
  },
];
const MOMENTS = [
  ["走进画面，环顾四周", "我们就从这里开始吧。"],
  ["跟上前去，停在她身旁", "原来是这个样子的。"],
  ["俯身细看，露出笑容", "你看，细节都在这里。"],
  ["点点头，望向远处", "下次我们还一起来。"],
];

/** What a title ends with: 女孩在海边.jpg and 拿着杯子的女孩.jpg show a girl. */
const ends = (words: string) => new RegExp(`(?:${words})[\\s\\d()（）_-]*(?:\\.\\w+)?$`);
const PLACE = ends("场景?|空镜|背景|[店馆厅室房院园街路边滩湖山桥]|城市|校园");
const THING = ends("产品|商品|包装|[杯瓶盒罐包鞋帽表灯车书霜机]|口红|香水");
const MUSIC = /音乐|配乐|伴奏|雨声|风声|海浪|环境声|[曲歌]|bgm|music/i;
const DRAWN = /动画|动漫|卡通|漫画|手绘|绘本|水墨|剪纸|毛毡|黏土|像素/;

/** What is wired in, by its title: of a photo called IMG_2034.jpg nothing is known. */
function materialsOf(text: string, people: { name: string }[]) {
  // A known name wins over all else. 在 in a title means somebody is at the place, so 女孩在海边.jpg is
  // not a place though it ends like one.
  const isWhat = (label: string, title: string) => {
    const person = people.find(({ name }) => title.includes(name));
    if (person) return person.name;
    if (label.startsWith("音")) return MUSIC.test(title) ? "music" : "voice";
    return PLACE.test(title) && !title.includes("在") ? "place" : THING.test(title) ? "thing" : "";
  };
  const wired = [...text.matchAll(/^@([图音]\d+) 是「(.*)」。$/gm)];
  return Object.fromEntries(wired.map(([, label, title]) => [label, isWhat(label, title)]));
}

/** About twelve seconds a shot, within the band; every second one continues. */
function directorPlan(text: string) {
  const total = numberAfter(text, "总时长：");
  // Without a band in the text both bounds are 1, which makes a single shot.
  const [least, most] = (/段数区间：(\d+)–(\d+)/.exec(text) ?? [0, 1, 1]).slice(1).map(Number);
  // The upper bound is applied last: 60 seconds ask for 5 shots, and a band of 3–4 leaves 4.
  const count = Math.min(most, Math.max(least, Math.round(total / 12)));
  const idea = restAfter(text, "创意：").split("\n")[0].slice(0, 60);
  const isDrawn = DRAWN.test(idea);
  const materials = materialsOf(text, PEOPLE);
  const places = Object.keys(materials).filter((label) => materials[label] === "place");
  const shots = Array.from({ length: count }, (_, at) => {
    const [{ name }, [action, line]] = [PEOPLE[at % 2], MOMENTS[at % MOMENTS.length]];
    // Differences between rounded edges, so that the shots add up to the rounded total: 50 seconds
    // in 4 shots are 13, 12, 13 and 12.
    return {
      seconds: Math.round(((at + 1) * total) / count) - Math.round((at * total) / count),
      prompt: `${idea}。${name}${action}，中景，镜头缓慢跟随，午后的自然光。`,
      firstFramePrompt: `${idea}。${name}站在画面一侧，中景。`,
      line,
      sfx: "脚步声与衣料摩擦",
      handoff: at % 2 === 1 ? "continue" : "hard_cut",
      sceneId: "scene_1",
      characters: [name],
      places: places.length > 0 ? [places[at % places.length]] : [],
    };
  });
  // Both people are listed even when a single shot shows only the first.
  return {
    structure: "相遇，发现，告别",
    styleBible: `${isDrawn ? "手绘动画，线条干净" : "写实电影感"}，暖色调，浅景深，柔和的自然光`,
    isDrawn,
    materials,
    speakers: PEOPLE.map(({ name }) => name),
    sharedSoundscape: "安静的环境底噪，远处有风声",
    characters: PEOPLE,
    scenes: [{ id: "scene_1", name: "故事发生的地方", description: idea }],
    shots,
  };
}

/** Who is in shots that are written already. Later ones may only say 她. */
function filmPeople(text: string) {
  const segments = text.split(/^第 \d+ 段：$/m).slice(1);
  // The name that stands earliest in the whole text is taken, and it is the only person of the
  // film.
  const [name] = /主讲人|小林|阿远|女孩|男孩|老人|主播|女人|男人|猫|狗/.exec(text) ?? [];
  const sees = (segment: string) =>
    name !== undefined && (segment.includes(name) || /[她他它]/.test(segment));
  const isDrawn = DRAWN.test(text);
  const characters = name ? [{ name, appearance: "齐耳短发，米色外套，深色裤子" }] : [];
  return {
    styleBible: isDrawn ? "手绘动画，线条干净" : "写实，自然光",
    isDrawn,
    materials: materialsOf(text, characters),
    characters,
    shots: segments.map((segment) => ({ prompt: segment.trim(), characters: sees(segment) ? [name] : [] })),
  };
}

function scriptShots(text: string) {
  const sentences = text.slice(text.indexOf("文案：\n") + 4).match(/[^。！？!?]+[。！？!?]*/g) ?? [];
  // Never more shots than sentences, so each shot has something to say. With none, `edge` is not
  // called and nothing is divided by 0.
  const count = Math.min(numberAfter(text, "最多切成："), sentences.length);
  // Spreads the sentences evenly: 5 in 3 shots have edges 0, 2, 3 and 5, so the shots hold 2, 1
  // and 2.
  const edge = (at: number) => Math.round((at * sentences.length) / count);
  return Array.from({ length: count }, (_, at) => {
    const line = sentences
      .slice(edge(at), edge(at + 1))
      .join("")
      .trim();
    return { line, prompt: `主讲人面对镜头，讲到${line.slice(0, 12)}，半身中景，柔和的正面光。` };
  });
}

function referenceShots(text: string) {
  const idea = restAfter(text, "创意：").slice(0, 60);
  return Array.from({ length: numberAfter(text, "要写 ") }, (_, at) => {
    const [action, line] = MOMENTS[at % MOMENTS.length];
    return { prompt: `${idea}。主角${action}，沿用这一段的机位与光线。`, line };
  });
}

const NOBODY_KNOWN = /\p{Script=Han}(?:大爷|奶奶|阿姨|师傅|医生)/gu;

const MOMENTS_OF_DAY = /[晨早午昏夜雨雪]/g;

/**
 * Who is in segments whose words were changed: whoever is named there, and nobody named means the same as before. They begin
 * otherwise, with all that they show, at another time of the day or in other weather.
 */
export function whoIsThere(text: string) {
  const people = [...(/^片里的人物：(.*)$/m.exec(text)?.[1] ?? "").matchAll(/([^、（）]+)(?:（[^）]*）)?/g)];
  const changed = text.matchAll(
    /^第 (\d+) 段，原来出镜：(.*)\n改之前：\n([\s\S]*?)\n改之后：\n([\s\S]*?)(?=\n\n第 \d+ 段，原来出镜|\n\n输出 )/gm,
  );
  const segments = [...changed].map(([, segment, before, was, now]) => {
    // Spoken lines are cut out first, or a name or a night that is only talked about would count
    // as shown.
    const shown = now.replace(/「[^」]*」/g, "");
    // Both sides become the list of their time and weather characters. 清晨 gives 晨 and 雨夜 gives
    // 雨,夜: they differ, so `first` is filled. With none on either side it stays empty.
    const [old, is] = [
      was
        .split("首帧：\n")
        .at(-1)!
        .replace(/「[^」]*」/g, ""),
      shown,
    ].map((text) => text.match(MOMENTS_OF_DAY)?.join());
    const named = people.map(([, name]) => name).filter((name) => shown.includes(name));
    const others = (shown.match(NOBODY_KNOWN) ?? []).filter(
      (name) => !named.some((one) => one.includes(name)),
    );
    const present = [...named, ...others];
    const seen = present.length > 0 ? present : before.split("、").filter((name) => name !== "没有人");
    // Lines are read from the text that still has its quotes, and all go to the first person seen,
    // or to 旁白 if there is nobody.
    const says = [...now.matchAll(/「([^」]*)」/g)].map(([, line]) => ({ who: seen[0] ?? "旁白", line }));
    return {
      segment: Number(segment),
      seen,
      says,
      renamed: {},
      first: old === is ? "" : shown.split("\n台词：")[0],
    };
  });
  return { segments };
}

/** Nothing when it is another question. */
export async function longFilmAnswer(
  { system, text }: Asked,
  sights: () => Promise<Sight[]>,
): Promise<object | undefined> {
  // `sights` is called for this question alone; the others need only the text.
  if (/按时间顺序抽出的代表帧/.test(text)) return frameNotes(await sights());
  if (/^你是长视频生成规划器/m.test(system)) return segmentPlan(text);
  if (/^你是长片导演/m.test(system)) return directorPlan(text);
  if (/^你是长片的选角导演/m.test(system)) return filmPeople(text);
  if (/用户给了一段完整口播文案/.test(system)) return { shots: scriptShots(text) };
  if (/用户有一段参考视频/.test(system))
    return { materials: materialsOf(text, []), shots: referenceShots(text) };
  return undefined;
}
