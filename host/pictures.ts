import type { Sharp } from "sharp";

/** A file's path or the bytes themselves. */
export type PictureSource = string | Uint8Array;

export interface PictureSize {
  width: number;
  height: number;
  format: string;
}

export interface PictureChange {
  /** Cut out before scaling. */
  crop?: { left: number; top: number; width: number; height: number };
  /** With one of both the other follows in proportion. */
  width?: number;
  height?: number;
  /** How the picture meets a width and a height: `inside` keeps all of it, `cover` fills, `fill` stretches. */
  fit?: "inside" | "cover" | "fill";
  enlarge?: boolean;
  format: "png" | "jpeg" | "webp";
  /** 1 to 100, for jpeg and webp. */
  quality?: number;
}

export interface Pictures {
  /** As it is shown, turned by its own orientation mark; null for what is no picture. */
  measure(source: PictureSource): Promise<PictureSize | null>;
  /** Fails for what is no picture. */
  convert(source: PictureSource, change: PictureChange): Promise<Buffer>;
}

/** Decodes, scales and encodes pictures off the program's own thread. */
export function createPictures(): Pictures {
  // Loaded at the first picture: the first screen needs none.
  const open = async (source: PictureSource): Promise<Sharp> => {
    const { default: sharp } = await import("./sharp");
    return sharp(source, { failOn: "error" }).autoOrient();
  };

  return {
    async measure(source) {
      try {
        const { width, height, format, autoOrient } = await (await open(source)).metadata();
        return { width: autoOrient?.width ?? width, height: autoOrient?.height ?? height, format };
      } catch {
        return null;
      }
    },
    async convert(source, { crop, width, height, fit = "inside", enlarge = true, format, quality }) {
      let picture = await open(source);
      if (crop) picture = picture.extract(crop);
      if (width || height) picture = picture.resize({ width, height, fit, withoutEnlargement: !enlarge });
      // A format without transparency shows what was clear as white, not black.
      if (format === "jpeg") return picture.flatten({ background: "#ffffff" }).jpeg({ quality }).toBuffer();
      return format === "webp" ? picture.webp({ quality }).toBuffer() : picture.png().toBuffer();
    },
  };
}
