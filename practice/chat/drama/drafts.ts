import { LEAD, outlineIn, planOf, productIn, RIVAL, storyboardOf, titleOf } from "./story";

/** The plan, a batch or a repair of a storyboard, as the labels of the prompt ask for it. */
export function draftStep(prompt: string): object {
  const call = (args: object) => ({ tool: "draft_storyboard", args });
  // Its rules speak of products, too.
  const product = productIn(prompt.match(/^(?:用户要求.*\n|人物、道具承接|全片 .*承接)(.*)$/m)?.[1] ?? "");
  // Whoever tells in words which outline it is names its letter.
  const letter = prompt.match(/他的回答是「([A-E])/)?.[1];
  const { name, place } = outlineIn(letter ? prompt.slice(prompt.indexOf(`"${letter}《`)) : prompt);
  if (prompt.includes('"phase":"plan"')) {
    const order = prompt.match(/^用户要求.*\n(.*)$/m)?.[1] ?? "";
    // "最长20秒" is said of the film, "60秒烧开" of what it sells.
    const wanted = prompt.includes("用户先后说过") && order.match(/(?:最长|做到)(\d+)秒(?=[，。]|$)/)?.[1];
    const duration = Number(wanted || prompt.match(/"duration":([\d.]+)/)?.[1]);
    const clips = planOf(duration).map(({ first, last, end, product: isShown }) => ({
      end,
      shots: last - first + 1,
      product: isShown,
      beat: isShown ? "当面实测，对手嘴硬" : "争一本账",
    }));
    return call({
      phase: "plan",
      title: titleOf(name),
      duration,
      continuity: `地点：${place}。主角${LEAD}，对手${RIVAL}，桌子与账本。产品：${product}`,
      clips,
    });
  }
  const rows = storyboardOf(Number(prompt.match(/全片 ([\d.]+)s/)?.[1]), product, place);
  const [, first, last] = prompt.match(/^只写第 (\d+)–(\d+) 镜/) ?? [];
  if (first) return call({ phase: "batch", rows: rows.slice(Number(first) - 1, Number(last)) });
  // A shot keeps its time and its clip, and gets the story's own action and line.
  const faulty: string[][] = JSON.parse(prompt.match(/^本批原行（完整五列） (.*)$/m)?.[1] ?? "[]");
  return call({
    phase: "repair",
    rows: faulty.map(([label, beat]) => [
      label,
      beat,
      ...(rows[Number(label.match(/\d+/)) - 1] ?? []).slice(2),
    ]),
  });
}
