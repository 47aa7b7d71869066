// Words with coloured signs, of which ffmpeg draws none: it has one font.

/** Lengths are pixels, opacities go up to 1. */
export interface Words {
  text: string;
  size: number;
  lineHeight?: number;
  color?: string;
  /** What is added around the words. */
  border?: number;
  /** How black it is behind them. */
  ground?: number;
  shadow?: number;
}

const FONTS = "Microsoft YaHei,PingFang SC,Noto Sans CJK SC,sans-serif";

export const hasEmoji = (text: string) =>
  /\p{Extended_Pictographic}|\p{Regional_Indicator}|\u20e3/u.test(text);

const escaped = (text: string) =>
  text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");

/** A PNG of the words, each line in the middle. */
export async function textPicture(words: Words): Promise<Buffer> {
  const { text, size, lineHeight = size, color = "#ffffff", border = 0, ground = 0, shadow = 0 } = words;
  const { default: sharp } = await import("../../host/sharp");
  // In 1024ths of a pixel.
  const look = `foreground="${color}" size="${Math.round(size * 1024)}" line_height="${Math.round(lineHeight * 1024)}"`;
  const { data: input, info } = await sharp({
    text: {
      text: `<span ${look}>${escaped(text)}</span>`,
      font: FONTS,
      dpi: 72,
      align: "centre",
      rgba: true,
    },
  })
    .png()
    .toBuffer({ resolveWithObject: true });
  const width = info.width + 2 * border;
  const lines = Math.round(text.split("\n").length * lineHeight);
  const height = Math.max(info.height, lines) + 2 * border;
  const [left, top] = [border, Math.round((height - info.height) / 2)];
  const dark = shadow && (await sharp(input).linear([0, 0, 0, shadow], [0, 0, 0, 0]).png().toBuffer());
  const below = dark ? [{ input: dark, left: left + 2, top: top + 2 }] : [];
  return sharp({ create: { width, height, channels: 4, background: { r: 0, g: 0, b: 0, alpha: ground } } })
    .composite([...below, { input, left, top }])
    .png()
    .toBuffer();
}
