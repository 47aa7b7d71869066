/*
 * Looks through a fixed list of system font files for one that exists, and writes a path as an
 * option of an ffmpeg filter.
 */
import { existsSync } from "node:fs";

/**
 * The first that exists is taken, so the order is the preference.
 */
const FONTS = [
  "C:/Windows/Fonts/msyh.ttc",
  "C:/Windows/Fonts/msyhbd.ttc",
  "C:/Windows/Fonts/simhei.ttf",
  "C:/Windows/Fonts/simsun.ttc",
  "/System/Library/Fonts/PingFang.ttc",
  "/System/Library/Fonts/STHeiti Medium.ttc",
  "/usr/share/fonts/truetype/noto/NotoSansCJK-Regular.ttc",
  "/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc",
  "/usr/share/fonts/noto-cjk/NotoSansCJK-Regular.ttc",
];

/** A font with Chinese letters, for texts that ffmpeg draws. */
export const pickFont = () => FONTS.find(existsSync);

/**
 * A bare colon would end the option, so "C:/a.ttf" is written as "C\:/a.ttf" within the quotes.
 */
export const fontOption = (file: string) => `fontfile='${file.replaceAll(":", "\\:")}'`;
