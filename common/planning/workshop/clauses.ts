/* Pieces of text on their way into a prompt for a video model. */

/** These invite waxen faces, or the very lettering that they forbid. */
const SPOILERS =
  /\b(?:no_subtitles|no_captions|no\s+(?:subtitle|caption|watermark)s?|photorealistic|hyperrealistic|ultra[\s-]*realistic|masterpiece|8K|4K|slow\s*motion)\b|超写实|电影感|大片感|氛围感|高级感|无字幕|无水印/gi;

export const sanitizeH3Text = (text = "") =>
  text
    .replace(SPOILERS, "")
    .replace(/\s{2,}/g, " ")
    .trim();

/** In an advert these would be drawn as banners over the picture too. */
export const sanitizeH3Clause = (text = "") => sanitizeH3Text(text.replace(/条幅|遮挡块|色块/g, ""));

export const trimEndPunct = (text = "") => text.trim().replace(/[.。]+$/, "");

/** A line that will itself stand in double quotes. */
export const withinQuotes = (line = "") => line.replace(/["“”]/g, "'");

export const h3Fields = (fields: Record<string, string>) =>
  Object.entries(fields)
    .map(([name, text]) => `${name}:\n${text}`)
    .join("\n\n");
