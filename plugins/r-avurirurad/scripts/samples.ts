/*
 * Offers example stories, each with a layout, texts in the wanted language and a cover. samplesFor
 * picks the texts of one locale and has coverOf draw the cover as SVG from the same layout that is
 * handed out with the story, so the two cannot disagree.
 */
import { svgAddress } from "../../sdk/pictures";
import { byLocale } from "../../sdk/texts";
import type { Locale } from "../../sdk/tool-sdk";
import type { GridSetting } from "./grid";

const SAMPLES = [
  {
    hue: 215,
    gridSetting: { rows: 3, cols: 3, cell_ratio: "16:9" },
    texts: byLocale({
      title: ["Last train", "末班车"],
      description: ["A reunion on a rainy night", "雨夜里的一次重逢"],
      narrative: [
        "On a rainy night a young woman runs for the last train and misses it. On the empty platform a stranger holds out an umbrella: the friend she has not seen for ten years. They share a bowl of noodles and walk home at dawn.",
        "雨夜，女孩一路奔跑，还是错过了末班车。空荡的站台上有人递来一把伞，是十年没见的老朋友。两人在街角分一碗热汤面，聊到天亮，并肩走进晨光里。",
      ],
    }),
  },
  {
    hue: 28,
    gridSetting: { rows: 2, cols: 2, cell_ratio: "1:1" },
    texts: byLocale({
      title: ["Morning coffee", "清晨咖啡"],
      description: ["An advert in four frames", "四格讲完一支广告"],
      narrative: [
        "Beans fall into the grinder. Hot water circles over the filter. Steam rises in the sun at the window. A woman takes the first sip and smiles.",
        "咖啡豆落进磨豆机；热水在滤杯上画圈；蒸汽在窗边的阳光里升起；她喝下第一口，笑了。",
      ],
    }),
  },
  {
    hue: 150,
    gridSetting: { rows: 2, cols: 4, cell_ratio: "9:16" },
    texts: byLocale({
      title: ["The little fox", "小狐狸登山"],
      description: ["An upright adventure", "竖屏的冒险故事"],
      narrative: [
        "A little fox sees a star fall behind the mountain. It crosses the forest, wades a river and climbs through a snowstorm. At the top it finds a lake full of stars.",
        "小狐狸看见一颗星星落到山后。它穿过森林，蹚过溪流，顶着风雪爬上山顶，发现那里有一整片映着星空的湖。",
      ],
    }),
  },
];

/** A board of that layout, with a sun that crosses its frames. */
function coverOf({ rows, cols }: GridSetting, hue: number) {
  // The cover measures 267 by 150, split evenly: 3 rows and 3 columns give frames of 89 by 50.
  const [width, height] = [267 / cols, 150 / rows];
  const frames = Array.from({ length: rows * cols }, (_, index) => {
    // How far the story has come at the middle of this frame, always between 0 and 1: of 9 frames
    // the first has 0.5 / 9 = 0.056 and the fifth 0.5.
    const share = (index + 0.5) / (rows * cols);
    // Frames run row by row, with a gap of 2 between neighbours: index 4 in 3 by 3 starts at x 90,
    // y 51 and measures 87 by 48.
    const place = `x="${(index % cols) * width + 1}" y="${Math.floor(index / cols) * height + 1}" width="${width - 2}" height="${height - 2}"`;
    // The sun goes from left to right and is highest halfway: a share of 0.5 puts it at 50, 37
    // under a lightness of 62.5%. "slice" fills the frame without distortion, so a frame that is
    // not square crops the drawing.
    return `<svg ${place} viewBox="0 0 100 100" preserveAspectRatio="xMidYMid slice"><path d="M0 0h100v100H0z" fill="hsl(${hue} 55% ${45 + share * 35}%)"/><circle cx="${25 + share * 50}" cy="${55 - 18 * Math.sin(share * Math.PI)}" r="9" fill="#ffe9b0"/><path d="M0 72 ${75 - share * 50} 50 100 70v30H0z" fill="hsl(${hue} 40% 26%)"/></svg>`;
  });
  return svgAddress(267, 150, frames.join(""));
}

export const samplesFor = (locale: Locale) =>
  SAMPLES.map(({ hue, gridSetting, texts }) => ({
    ...texts[locale],
    gridSetting,
    coverImage: coverOf(gridSetting, hue),
  }));
