export interface FilmCrop {
  ratioW: number;
  ratioH: number;
  /** Everything stays, with black beside it; else what is too much is cut off. */
  mode?: "crop" | "pad";
  /** What stays: "top", "bottom-left" …; else the centre. */
  anchor?: string;
  /** 0 follows the source. */
  shortSide?: number;
}
interface Size {
  width: number;
  height: number;
}

const even = (value: number) => Math.max(2, Math.round(value / 2) * 2);
const evenBelow = (side: number, most: number) => Math.min(most, Math.max(2, Math.floor(side / 2) * 2));

/** How large a film of another shape becomes, and how much of the old picture that is. */
export function cropSizes({ width, height }: Size, crop: FilmCrop): { cut: Size; size: Size } {
  const { ratioW, ratioH, mode, shortSide = 0 } = crop;
  const ratio = ratioW / ratioH;
  const isWider = width > height * ratio;
  const cut = {
    width: evenBelow(isWider ? height * ratio : width, width),
    height: evenBelow(isWider ? height : width / ratio, height),
  };
  const followed = mode === "pad" ? Math.min(width, height) : Math.min(cut.width, cut.height);
  const short = shortSide > 0 ? Math.min(3840, Math.max(64, Math.round(shortSide))) : followed;
  const size =
    ratio >= 1
      ? { width: even(short * ratio), height: even(short) }
      : { width: even(short), height: even(short / ratio) };
  return { cut, size };
}
