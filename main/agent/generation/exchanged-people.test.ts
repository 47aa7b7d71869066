// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { CHARACTER_TRANSFER_VIDEO_MODEL } from "../../../common/models/catalogue";
import { openPageStudio } from "../../../tests/support/page-studio";

/**
 * The words are the user's own request; the row with `prompt: undefined` shows that the choice of
 * model doesn't hang on them.
 */
const PROMPT = "把视频里的女人换成 @图1 的人，其他都不变";
const LINE = `[Subject 1] 女人\n[Action] <Subject 1> speaks in Chinese: "回来啦"`;

// One film with one photo, in either order and with neither a line nor a voice, gets the transfer
// model; in the other rows the model chosen for the run stays. The last column is spread over the
// call's arguments, so `prompt: undefined` takes the prompt away.
test.each([
  ["a film and a photo", true, ["film", "photo"], {}],
  ["these without a word", true, ["photo", "film"], { prompt: undefined }],
  ["two photos", false, ["photo", "photo2"], {}],
  ["a film, a photo and a line", false, ["film", "photo"], { prompt: LINE, dialogue_lines: ["回来啦"] }],
  ["a film, a photo and a voice", false, ["film", "photo", "voice"], {}],
])(
  "an agent that is to exchange somebody and gives %s gets the model for that: %s",
  async (_, isExchanged, given, more) => {
    const { canvas, studio } = await openPageStudio();
    const add = (type: string, title: string, size = {}) =>
      canvas.addNode(type, { title, src: `kelvo-media://media/${title}`, status: "ready", ...size })!.id;
    // The film's facts come back on the expected card: 1920 by 1080 gives 16:9, not the upright
    // shape of the photo, and 8.04 s gives 8.
    const ids: Record<string, string> = {
      film: add("video", "厨房", { mediaWidth: 1920, mediaHeight: 1080, durationSec: 8.04 }),
      photo: add("image", "我妈", { mediaWidth: 900, mediaHeight: 1600 }),
      photo2: add("image", "围裙"),
      voice: add("audio", "录音"),
    };
    const call = {
      tool: "generate_video",
      args: {
        prompt: PROMPT,
        video_subject_to_replace: "woman",
        reference_node_ids: given.map((name) => ids[name]),
        ...more,
      },
    };
    // Each run uses up two steps, a call and its closing reply, so the same order is given twice.
    const steps: unknown[] = [call, { reply: "放好了" }, call, { reply: "放好了" }];
    studio.prompter = () => steps.shift();
    for (const message of ["把视频里的女的换成我妈 其他都别动", "再来"])
      expect((await studio.run({ message, videoModelId: "video-value" })).refusals).toEqual([]);
    // The given film is a video node too and is left out. Matching against a one-element array
    // also checks the length, so the second run must not leave a second card.
    const cards = studio.canvas.of("video").filter(({ id }) => id !== ids.film);
    expect(cards).toMatchObject([
      isExchanged
        ? {
            modelId: CHARACTER_TRANSFER_VIDEO_MODEL,
            videoRatio: "16:9",
            videoSeconds: 8,
            videoSubjectToReplace: "woman",
          }
        : { modelId: "video-value" },
    ]);
  },
);
