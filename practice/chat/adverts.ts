/** Answers for the workshop of product films. */

export function enrichmentOf(text: string) {
  const opening = text.match(/口播=(.+)/)?.[1].trim() ?? "";
  // Cuts at the first sentence end, then spreads into code points so that the limit of 14 never
  // splits a surrogate pair. "别再乱买了。真的" gives "别再乱买了".
  const topic = [...opening.replace(/[。！？.!?].*/, "")].slice(0, 14).join("");
  return {
    title: topic ? `从「${topic}」说起` : "三步讲清一件商品",
    hook: "pain-point",
    painPoint: topic || "看了介绍还是不知道好不好用",
    videoType: /主讲人|人物/.test(text) ? "real-review" : "hands-only-demo",
    category: /头发|精华|护肤/.test(text) ? "beauty-personal-care" : "home-supplies",
    style: "平实的口播分享，先讲烦恼再给办法",
  };
}

/** One script over all the parts that the reference is cut into. */
export function adaptationOf(text: string) {
  // The heading lines vanish in the split: head is what stands before the first, and without
  // headings there are no parts.
  const [head, ...parts] = text.split(/^第 \d+ 段（.*$/m);
  const { shots, keyframePrompt, ...whole } = scriptOf(text);
  if (parts.length === 0) return { ...whole, shots, keyframePrompt };
  let at = 0;
  const segments = parts.map((part) => {
    // Counts a part's shots by writing a script for it alone, but takes the shots from the whole
    // script. Parts of 2 and 3 shots get slices 0–2 and 2–5, so the hook opens the first and the
    // last word closes the last.
    const count = scriptOf(head + part).shots.length;
    at += count;
    return { shots: shots.slice(at - count, at), keyframePrompt };
  });
  return { ...whole, segments };
}

/** As many shots as the reference has: a hook, the selling points, and a last word. */
function scriptOf(text: string) {
  const told = (name: string) => text.match(new RegExp(`^${name}：(.*)$`, "m"))?.[1] ?? "";
  const product = told("商品") || "这件商品";
  const points = told("卖点")
    .split(/[，,、；;。]/)
    .filter(Boolean);
  const lengths = [...text.matchAll(/^镜头 \d+（([\d.]+) 秒）/gm)].map(([, seconds]) => Number(seconds));
  const isChinese = /中文/.test(told("口播语言"));
  const who = /固定主播/.test(told("出镜方式")) ? "主播" : "一双手";
  // Without shot lines in the text, three shots of 3, 5 and 4 seconds stand in.
  const shots = (lengths.length > 0 ? lengths : [3, 5, 4]).map((durationSec, index, all) => {
    // Middle shots go round the selling points: with two points and five shots they take the
    // first, second and first again. With no points, the remainder is NaN and the fallback
    // applies.
    const point = points[(index - 1) % points.length] ?? "细节做得很用心";
    // The first test wins, so a single shot is a hook without a last word.
    const [visual, camera, zh, en] =
      index === 0
        ? [
            `${who}把${product}举到镜头前`,
            "中近景，手持",
            `最近每天都在用的，就是${product}。`,
            "This is what I use every day.",
          ]
        : index < all.length - 1
          ? [
              `${who}转动${product}，展示细节`,
              "特写，缓慢推近",
              `我最喜欢的一点，是它${point}。`,
              "Look how well it is made.",
            ]
          : [
              `${who}把${product}放回桌面`,
              "中景，轻微拉远",
              "想试试的话，可以先从它开始。",
              "Give it a try and tell me.",
            ];
    return { durationSec, visual, camera, spoken: isChinese ? zh : en };
  });
  return {
    title: `${product}的日常分享`,
    style: "手机随手拍的生活质感",
    environment: "靠窗的浅色桌面",
    lighting: "柔和的窗光",
    bgm: "轻快的木吉他",
    shots,
    keyframePrompt: `${product}立在靠窗的浅色桌面上，产品居中，柔和的窗光`,
    publishCopy: {
      title: `${product}用后感`,
      caption: points.join("，") || "用了一阵子，来说说感受。",
      hashtags: ["#好物分享"],
    },
  };
}
