// The same numbers in a film are other colours by the standard BT.601 than by BT.709. Where a film names none, ffmpeg
// takes it for BT.601 at any size, while players go by its size.
import { asText, type Fields } from "../../common/values";

export interface Colours {
  standard: string;
  /** Has ffmpeg see them as players do, and say by name what they are; to stand before all other filters. */
  filter: string;
}

/** By which a film of so many lines is played when it names none. */
export const standardOf = (lines: number) => (lines >= 720 ? "bt709" : "smpte170m");

/** Players heed either all three names or none. */
export const nameColours = (standard: string) =>
  `setparams=colorspace=${standard}:color_primaries=${standard}:color_trc=${standard}`;

/** Phones film so as they are bought. Shown as they are, these are pale. */
export const isHdr = ({ color_transfer }: Fields) =>
  /^(?:arib-std-b67|smpte2084)$/.test(asText(color_transfer));

/** How an ffmpeg can show HDR. Both give the same greys; the second's strong colours are a little duller. */
export const TONE_MAPPERS = {
  zscale: [
    "zscale=t=linear:npl=203",
    "format=gbrpf32le",
    "zscale=p=bt709",
    // Only what is brighter than paper is darkened.
    "tonemap=mobius:param=0.6:desat=0",
    "zscale=t=bt709:m=bt709:r=tv",
  ],
  scale: ["scale=out_transfer=bt709:out_primaries=bt709:out_color_matrix=bt709:out_range=tv"],
};

/** Named whole: ffmpeg would wait for ever where one name is missing. */
const fromHdr = (transfer: string, mapper: string[]) =>
  [
    `setparams=colorspace=bt2020nc:color_primaries=bt2020:color_trc=${transfer}`,
    ...mapper,
    "format=yuv420p",
  ].join();

export function coloursOf(stream: Fields, mapper?: string[]): Colours {
  if (mapper && isHdr(stream))
    return { standard: "bt709", filter: fromHdr(asText(stream.color_transfer), mapper) };
  const names = [stream.color_space, stream.color_primaries, stream.color_transfer].map(asText);
  if (names.every((name) => name && name !== "unknown"))
    return { standard: [...new Set(names)].join(" "), filter: "null" };
  // Browsers do not go by the size of these.
  const isSmall = /^(?:vp9|av1|mjpeg)$/.test(asText(stream.codec_name));
  const standard = standardOf(isSmall ? 0 : Number(stream.height));
  return { standard, filter: nameColours(standard) };
}

/** For a film that may not have been read: as ffmpeg takes it by itself. */
export const filterFor = (film?: { colours: Colours }) => film?.colours.filter ?? "null";

/** For a scaler whose pictures become JPEG, which knows no other standard. */
export const FOR_JPEG = "out_color_matrix=bt601";
