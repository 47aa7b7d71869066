// Words as a picture to lay over a film. Not every ffmpeg can write, and each sets lines and signs in its own way.
import { narrowPieces } from "../../common/quickcut/caption-lines";

/** Lengths are pixels, opacities go up to 1. */
export interface Words {
  text: string;
  size: number;
  lineHeight?: number;
  align?: "left" | "centre";
  color?: string;
  opacity?: number;
  /** What is added around the lines. Some signs reach into it. */
  border: number;
  /** How black it is behind them. */
  ground?: number;
  shadow?: number;
}

const FONTS = "Microsoft YaHei,PingFang SC,Noto Sans CJK SC,sans-serif";

/** Signs that steer old printers have no look; pasted texts hold them. */
const escaped = (text: string) =>
  text
    .replace(/[^\P{Cc}\n\t]/gu, "")
    .replaceAll("&", "&amp;")
    .replaceAll("<", "&lt;")
    .replaceAll(">", "&gt;");

const set = (line: string) =>
  narrowPieces(line)
    .map(({ text, isNarrow }) =>
      isNarrow ? `<span font_features="pwid">${escaped(text)}</span>` : escaped(text),
    )
    .join("");

/** As sharp cuts its picture to what is seen, this stands above and below the lines: it is narrow, and as high as any. */
const EDGE = '<span alpha="1">丨</span>';

/** A PNG of the lines, each as high as it is told, whatever signs it has. */
export async function textPicture(words: Words): Promise<Buffer> {
  const { size, lineHeight = size, align = "centre", color = "#ffffff", opacity = 1 } = words;
  const { border, ground = 0, shadow = 0 } = words;
  // Pasted texts may end their lines with other signs.
  const text = words.text.replace(/\r\n?|[\u2028\u2029]/g, "\n");
  const { default: sharp } = await import("../../host/sharp");
  // In 1024ths of a pixel.
  const look = `foreground="${color}" size="${Math.round(size * 1024)}" line_height="${Math.round(lineHeight * 1024)}"`;
  const markup = `<span ${look}>${EDGE}\n${text.split("\n").map(set).join("\n")}\n${EDGE}</span>`;
  const { data, info } = await sharp({ text: { text: markup, font: FONTS, dpi: 72, align, rgba: true } })
    .png()
    .toBuffer({ resolveWithObject: true });
  const width = info.width + 2 * border;
  const height = Math.round(text.split("\n").length * lineHeight) + 2 * border;
  const whole = Math.max(info.height, height);
  const [left, top] = [border, (whole - info.height) >> 1];
  const plain = (height: number, alpha: number) => ({
    create: { width, height, channels: 4 as const, background: { r: 0, g: 0, b: 0, alpha } },
  });
  const tinted = (light: number, alpha: number) =>
    sharp(data).linear([light, light, light, alpha], [0, 0, 0, 0]).png().toBuffer();
  const drawn = await sharp(plain(whole, 0))
    .composite([
      { input: plain(height, ground) },
      ...(shadow ? [{ input: await tinted(0, shadow), left: left + 2, top: top + 2 }] : []),
      { input: await tinted(1, opacity), left, top },
    ])
    .png()
    .toBuffer();
  return sharp(drawn)
    .extract({ left: 0, top: (whole - height) >> 1, width, height })
    .png()
    .toBuffer();
}
