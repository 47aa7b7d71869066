/*
 * Holds the colour sets for drawn scenes and chooses one for a prompt. The prompt is tested
 * against an ordered word list, and the result usually decides the palette, while the caller's
 * random source can overrule it. That source is shared with the scene painter, so the numbers
 * taken here influence what is drawn afterwards.
 */
import type { Random } from "./random";

export interface Palette {
  /** From the top of the sky to the horizon. */
  sky: [string, string, string];
  light: string;
  /** From the farthest layer to the nearest. */
  layers: [string, string, string, string];
  accent: string;
  /** Stars instead of clouds. */
  night?: boolean;
}

/**
 * The satisfies clause checks the entries but keeps their names as the key type, so the word list
 * can only refer to palettes that exist.
 */
export const PALETTES = {
  dawn: {
    sky: ["#5b6fa8", "#e7a6a1", "#fbe3c0"],
    light: "#fff4d6",
    layers: ["#b98a9b", "#8a6784", "#57486b", "#2f2d49"],
    accent: "#e8604c",
  },
  noon: {
    sky: ["#4f9bd9", "#9fd0ee", "#eef8f5"],
    light: "#fffbe8",
    layers: ["#a9cdbb", "#72ab8f", "#3f7d65", "#1f4d44"],
    accent: "#f0803c",
  },
  sunset: {
    sky: ["#3b2f63", "#d1576b", "#ffb56b"],
    light: "#ffe9a8",
    layers: ["#a34a63", "#713a5c", "#452a4b", "#241a34"],
    accent: "#ffd166",
  },
  night: {
    sky: ["#0c1330", "#1f2f5f", "#4f6ea3"],
    light: "#f4f1de",
    layers: ["#3a5284", "#273962", "#182547", "#0b122b"],
    accent: "#f2c14e",
    night: true,
  },
  ocean: {
    sky: ["#2b6f92", "#8fc9d0", "#f3efdc"],
    light: "#fff6d5",
    layers: ["#5fa9b5", "#34818f", "#1d5a6c", "#0f3547"],
    accent: "#ef6f53",
  },
  forest: {
    sky: ["#7aa08a", "#c7d8b6", "#f5f0d8"],
    light: "#fffbe0",
    layers: ["#9db58d", "#6b8f66", "#3d6548", "#1d3a2c"],
    accent: "#d9653b",
  },
  blossom: {
    sky: ["#b9a7d6", "#f3c6d3", "#fff1ea"],
    light: "#ffffff",
    layers: ["#e3a9bd", "#c47f9e", "#8d587d", "#54375a"],
    accent: "#e04f78",
  },
  snow: {
    sky: ["#7f9bbd", "#c4d5e5", "#f7f9fb"],
    light: "#ffffff",
    layers: ["#c2d0df", "#94a9c0", "#637b97", "#36475e"],
    accent: "#d64545",
  },
  ink: {
    sky: ["#d9d4c7", "#ebe6d8", "#f8f5ec"],
    light: "#d8583f",
    layers: ["#b9b7ad", "#86877f", "#4f534f", "#22272a"],
    accent: "#c8402b",
  },
  neon: {
    sky: ["#120b2e", "#4a1f7a", "#e0489b"],
    light: "#7df9ff",
    layers: ["#5b2a8c", "#3a1c68", "#221246", "#0e0826"],
    accent: "#19e3d0",
    night: true,
  },
} satisfies Record<string, Palette>;

/**
 * The first match wins, so the order is a ranking: "snow at night" gives night, not snow. No entry
 * leads to noon, which comes up only through the random pick.
 */
const WORDS: [RegExp, keyof typeof PALETTES][] = [
  [/水墨|国画|古风|宣纸|书法|ink wash/i, "ink"],
  [/赛博|霓虹|未来|科幻|cyber|neon/i, "neon"],
  [/日落|夕阳|黄昏|傍晚|晚霞|sunset|dusk/i, "sunset"],
  [/夜|星空|月|night|star|moon/i, "night"],
  [/清晨|日出|晨|dawn|sunrise/i, "dawn"],
  [/雪|冬|冰|snow|winter|ice/i, "snow"],
  [/樱|花|粉|少女|春|blossom|flower|spring/i, "blossom"],
  [/海|浪|湖|鱼|沙滩|sea|ocean|lake|beach/i, "ocean"],
  [/森林|树|草|竹|山谷|forest|tree|green/i, "forest"],
];

export function paletteFor(prompt: string, random: Random): Palette {
  // A match takes one random number and stands below 0.85; otherwise pick takes a second and may
  // land on the same palette again. Without a match only pick draws.
  const wanted = WORDS.find(([words]) => words.test(prompt))?.[1];
  // Mostly what the words call for, now and then a surprise.
  return wanted && random.next() < 0.85 ? PALETTES[wanted] : random.pick(Object.values(PALETTES));
}
