/*
 * Runs the real form steps against a simulated creator page and a simulated clock. The page
 * answers each script by what a test's look function gives for that moment and the presses so far.
 * Waiting only moves the clock, so a ten-minute limit passes at once and the time of a press can
 * be compared with the time the upload ended. Tests call upload before submit, as the form needs:
 * submit listens on with what upload set up.
 */
import { expect, test, vi } from "vitest";
import { PLATFORM_CONFIG, type PlatformId } from "../../../common/platforms";
import { scanFileInputs } from "../page/file-inputs";
import type { Point } from "../page/kit";
import { createForm } from "./form";
import * as scripts from "./form-scripts";
import { CONTROLS } from "./signs";

/** Seconds; every wait passes at once. */
const clock = vi.hoisted(() => ({ now: 0 }));
vi.mock("../../../common/steady-time", () => ({ steadyNow: () => clock.now * 1000 }));
// The clock counts seconds, so the milliseconds of a sleep are divided here and steadyNow
// multiplies them back.
vi.mock("node:timers/promises", () => ({
  setTimeout: async (ms: number) => void (clock.now += ms / 1000),
}));

type Button = "ready" | "disabled" | "absent";
interface Look {
  notices: string[];
  button: Button;
  /** The page asks about the press once more. */
  asks?: boolean;
  /** Where it has gone. */
  href?: string;
}

/**
 * A form whose page looks at any time as `look` tells; `presses` notes when its buttons were met. The form's moves each
 * time that the page is read, the one that asks again while its dialog opens.
 */
function open(id: PlatformId, postType: "video" | "image", look: (presses: number[]) => Look) {
  // The clock is shared by all tests in the file, so each form starts it again at zero.
  clock.now = 0;
  const presses: number[] = [];
  const stop = { isStopped: false };
  let reads = 0;
  // The dialog's place slides from 0.3 to 0 in the 0.3 seconds after the first press. Only at 0
  // has it come to rest.
  const opening = () => Math.max(0, presses[0] + 0.3 - clock.now);
  const platform = PLATFORM_CONFIG[id];
  const input = { idx: 0, accept: `${postType}/*`, multiple: true, disabled: false };
  async function evaluate(expression: string) {
    // A script arrives as its own source text in brackets, followed by its arguments, so comparing
    // the source tells which one runs.
    const runs = (script: unknown) => expression.startsWith(`(${script})(`);
    const { notices, button, asks, href = platform.publishVideoUrl } = look(presses);
    if (runs(scripts.readNotices)) {
      reads += 1;
      return { href, notices };
    }
    if (runs(scanFileInputs)) return { inputs: [input] };
    if (!runs(scripts.aimAtControl)) throw new Error(`Unexpected: ${expression.slice(0, 80)}`);
    // Controls are told apart by their pattern, which stands in the expression as an argument.
    if (expression.includes(String(CONTROLS.again))) return asks ? { x: opening(), y: 0 } : "absent";
    if (![CONTROLS.direct, CONTROLS.draft].some((words) => expression.includes(String(words))))
      return "absent";
    // The button's place is the number of readings so far. A place taken before the latest reading
    // is out of date, as on a page that shifts.
    return button !== "ready" || expression.endsWith('"look")') ? button : { x: reads, y: 0 };
  }
  const click = async ({ x }: Point, pressing?: () => void) => {
    // A click counts only at the button's current place or on the dialog at rest. One aimed too
    // early leaves no press, which the tests then notice.
    if (x === reads || x === 0) presses.push(clock.now);
    pressing?.();
  };
  const form = createForm({
    page: { evaluate, state: { url: platform.publishVideoUrl } },
    hands: { ready: async () => undefined, click },
    draft: { platform, postType, title: "雨后", content: "", tags: [] },
    checkStop: () => undefined,
    isStopped: () => stop.isStopped,
  } as any);
  return { form, presses, stop };
}

/**
 * A standing hint that mentions uploading without reporting one. The rows that show it expect the
 * post to go out all the same.
 */
const STANDING = "如作品还在上传中，请勿关闭页面";
const AGAIN = "重新上传";

// Each look is the second from which it holds, the notices and the button; the last number is when
// the files have arrived. In the third row nothing was seen of the upload, so the 30 steady
// seconds count from 3 and give 33. In the last one the upload resumes at 3.05, just after the two
// steady seconds that began at 1.
test.each<[string, PlatformId, "video" | "image", [number, string[], Button][], number]>([
  [
    "a film is read before it is uploaded",
    "kuaishou",
    "video",
    [
      [0, [AGAIN], "ready"],
      [40, [AGAIN, "73% 上传中"], "ready"],
      [50, [AGAIN], "ready"],
    ],
    50,
  ],
  [
    "a line about uploads stands there always",
    "douyin",
    "video",
    [
      [0, ["上传中 3%"], "absent"],
      [5, [STANDING, AGAIN], "ready"],
    ],
    5,
  ],
  [
    "the upload was over before the form came",
    "douyin",
    "video",
    [
      [0, [], "absent"],
      [3, [STANDING, AGAIN], "ready"],
    ],
    33,
  ],
  [
    "the page counts what has arrived",
    "douyin",
    "video",
    [
      [0, ["已上传：12MB/90MB"], "ready"],
      [45, ["上传成功"], "ready"],
    ],
    45,
  ],
  [
    "only the button tells",
    "shipinhao",
    "video",
    [
      [0, [], "disabled"],
      [9, [], "ready"],
    ],
    9,
  ],
  [
    "only the button tells of pictures",
    "xiaohongshu",
    "image",
    [
      [0, [], "disabled"],
      [4, [], "ready"],
    ],
    4,
  ],
  [
    "the upload goes on after a pause",
    "xiaohongshu",
    "video",
    [
      [0, ["上传中"], "disabled"],
      [1, [AGAIN], "ready"],
      [3.05, [AGAIN, "上传中"], "ready"],
      [20, [AGAIN], "ready"],
    ],
    20,
  ],
])("no post goes out without its files: %s", async (_, id, postType, looks, arrived) => {
  // The notices appear only once the files are put in. The form ignores what stood there before,
  // so showing them earlier would hide them from it.
  let hasFiles = false;
  const { form, presses } = open(id, postType, (pressed) => {
    // The latest look that has begun holds. Every table starts at 0, so one is found.
    const [, notices, button] = looks.findLast(([from]) => from <= clock.now)!;
    return { notices: [...(hasFiles ? notices : []), ...(pressed.length > 0 ? ["发布成功"] : [])], button };
  });
  await form.upload(async () => void (hasFiles = true));
  expect(await form.submit("direct", 30_000, () => undefined)).toBe(true);
  expect(presses).toHaveLength(1);
  expect(presses[0]).toBeGreaterThanOrEqual(arrived);
  // The four seconds leave room for the two that a state must last and for the pauses between
  // looks.
  expect(presses[0]).toBeLessThan(arrived + 4);
});

test.each<PlatformId>(["kuaishou", "douyin", "xiaohongshu"])(
  "a film that nothing was seen of is not taken for uploaded on %s, however long its button is ready",
  async (id) => {
    // The ready button proves nothing for a film that was not seen uploading, so the wait runs to
    // its limit of 600 simulated seconds.
    const { form } = open(id, "video", () => ({ notices: [], button: "ready" }));
    await expect(form.upload(async () => undefined)).rejects.toThrow("等了 10 分钟");
  },
);

test("whoever sends the post during its upload is not waited for", async () => {
  // Up to second 5 the spread adds nothing and the form's own address is used. Then the changed
  // address ends the wait, although the notice still reports an upload.
  const { form } = open("douyin", "video", () => ({
    notices: ["上传中"],
    button: "ready",
    ...(clock.now > 5 && { href: "https://creator.douyin.com/creator-micro/content/manage" }),
  }));
  await expect(form.upload(async () => undefined)).rejects.toThrow("离开");
  expect(clock.now).toBeLessThan(10);
});

// The number is how many presses are expected; the last value is what submit answers, or the words
// it throws.
test.each([
  ["answered once", {}, 2, true],
  ["not answered a second time", { asksOn: true }, 2, false],
  ["not answered beside a refusal", { refusal: "发布失败：账号异常" }, 1, "账号异常"],
  ["not answered for who has stopped it", { isStopped: true }, 1, false],
])(
  "a press that is asked about once more is %s",
  async (_, { asksOn, refusal, isStopped }: any, count, end) => {
    // The question shows from the first press on. It gives way to the success notice at the
    // second, unless asksOn keeps it there, and then submit does not answer it again and ends with
    // false.
    const { form, presses, stop } = open("kuaishou", "image", (pressed) => {
      const isOut = pressed.length === 2 && !asksOn;
      const notices = [isOut && "发布成功", pressed.length > 0 && refusal].filter(Boolean);
      return { notices, button: "ready", asks: pressed.length > 0 && !isOut };
    });
    // For pictures a ready button is enough, once it has stood for 30 simulated seconds.
    await form.upload(async () => undefined);
    // The stop comes during the press itself, so the first press counts and the question after it
    // is left alone.
    const submitted = form.submit("direct", 30_000, () => (stop.isStopped = isStopped));
    if (typeof end === "string") await expect(submitted).rejects.toThrow(end);
    else expect(await submitted).toBe(end);
    expect(presses).toHaveLength(count);
  },
);

// With a path the page moves on after the press, which counts as saved unless the address or the
// words speak of signing in. With an empty path it stays, and the words alone decide: an automatic
// save is not the one asked for.
test.each([
  ["/platform/post/list", "动态管理", true],
  ["/login.html", "视频号助手", false],
  ["/platform", "微信扫码登录", false],
  ["", "已保存", true],
  ["", "已自动保存 12:30", false],
])("a draft after which the page is at %j and says %j: %s", async (path, words, isSaved) => {
  const { form } = open("shipinhao", "image", ({ length }) => ({
    notices: length > 0 ? [words] : [],
    button: "ready",
    ...(length > 0 && path && { href: `https://channels.weixin.qq.com${path}` }),
  }));
  await form.upload(async () => undefined);
  expect(await form.submit("draft", 30_000, () => undefined)).toBe(isSaved);
});
