/*
 * Checks what becomes of work when no user is there to answer. Most tests script the model's
 * replies through `startAgent`, send each confirmation to `answerUnasked`, and then read the run's
 * `record` for what was not done. Prices, exports and the project store run on their real code,
 * while the canvas and the gateway's model list are stubs. The other tests call `whenSpoken` and
 * `numberedProject` directly.
 */
import { mkdirSync, mkdtempSync, readdirSync, realpathSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { ConfirmRequest } from "../../common/records/agent";
import type { ToolArgs } from "../base/tools/record";
import { createExchange, type ExchangeOptions } from "../media/exchange";
import { createProjectStore } from "../stores/project-store";
import { createPrices } from "./generation/prices";
import { createExchangeOps } from "./media/exchange";
import { startAgent } from "./run/run.fixture";
import { answerUnasked, numberedProject, projectPreparer, whenSpoken } from "./unattended";

test("a speech that is read anew is awaited, though its card still has the old one", async () => {
  const node = { id: "voice", status: "generating", src: "old.wav" };
  // Each call copies the node, so a card read before `land` keeps `old.wav`, and only a later read
  // can show `new.wav`.
  const canvas = { call: async () => ({ ok: true, error: "", node_id: node.id, data: { ...node } }) };
  const land = async () => Object.assign(node, { status: "ready", src: "new.wav" });
  const made = await whenSpoken(canvas, node.id, "雨", land, undefined);
  expect(made).toMatchObject({ src: "new.wav" });
});

/**
 * The story's 300 characters fill one block by themselves. The prompt's three start a second, so
 * the speech costs 2 credits. Priced by its prompt alone it would cost 1 and wrongly fit the
 * smaller budget.
 */
const pricing = { credits_per_call: 1, chars_per_block: 300 };
const catalogue = { image: [], video: [], audio: [{ id: "seed-audio-1.0", pricing }] };

// A budget of 2 equals the price and is enough; with 1 the speech must not be ordered.
test.each([
  ["speaks within its budget", 2, { record: "", inVain: false }, 1],
  ["does not speak beyond it", 1, { record: "「生成音频」没有成功", inVain: true }, 0],
])("a run with nobody at the window %s", async (_, maxCredits, summary, spoken) => {
  const audio = vi.fn(async () => ({ ok: true, node_id: "n1", credits: 2 }));
  const story = { id: "story", type: "text", text: "早".repeat(300) };
  const agent = startAgent({
    services: {
      generation: { ...createPrices({ listModels: async () => catalogue } as any), audio } as any,
      canvas: { call: async () => ({ ok: true, error: "", data: story }) },
    },
  });
  const speak = { tool: "generate_audio", args: { prompt: "早上好", reference_node_ids: ["story"] } };
  const order = {
    message: "给这句话配音",
    unattended: true,
    maxCredits,
    confirm: async (request: ConfirmRequest) => answerUnasked(request, () => true),
  };
  expect(await agent.run([speak, { reply: "好了。" }], order)).toMatchObject(summary);
  expect(audio).toHaveBeenCalledTimes(spoken);
  // The refusal must also reach the model, with its numbers, in the last request, so that its
  // reply can take account of it.
  if (!spoken) expect(JSON.stringify(agent.requests.at(-1))).toContain("需要约 2 积分，只剩 1");
});

test("with nobody at the window no speech is ordered while its listed price cannot be read", async () => {
  const audio = vi.fn();
  // The list itself fails here, which differs from a list that names no price.
  const listModels = async () => Promise.reject(new Error("断线"));
  const agent = startAgent({
    services: { generation: { ...createPrices({ listModels } as any), audio } as any },
  });
  const speak = { tool: "generate_audio", args: { prompt: "早上好" } };
  // No `maxCredits` is set, so the unknown price alone must stop the order.
  const summary = await agent.run([speak, { reply: "好了。" }], {
    unattended: true,
    confirm: async (request) => answerUnasked(request, () => true),
  });
  expect([summary.record, audio.mock.calls]).toEqual([expect.stringContaining("价格未知"), []]);
});

test.each<[string, ToolArgs, string, object?]>([
  ["audio_voice_op", { action: "clone", node_id: "n" }, "「音色库管理与克隆」没有执行：需要你在电脑上确认"],
  ["submit_video_node", { node_id: "n" }, "另建一个视频节点来重做就不用"],
  [
    "submit_video_node",
    { node_id: "n" },
    "同样的视频「海边」已经付过费",
    { src: "", late: [{ id: "late", title: "海边", task: "t", isSame: true }] },
  ],
])(
  "whatever nobody could be asked for says so, and not that the user did not agree: %s",
  async (tool, args, reason, other) => {
    // `other` is spread last, so the third case empties `src` and adds a late task for the same
    // film, while the second keeps a finished film.
    const film = {
      id: "n",
      type: "video",
      videoInput: { prompt: "海浪" },
      src: "kelvo-media://media/a.mp4",
      status: "ready",
      ...other,
    };
    // `whyOwed` and `whyNoFilm` give no reason against the film, so the expected words must come
    // from elsewhere.
    const generation = { whyOwed: () => "", whyNoFilm: async () => "", mayCome: () => true };
    const agent = startAgent({
      services: {
        generation: { ...createPrices({ listModels: async () => catalogue } as any), ...generation } as any,
        canvas: { call: async () => ({ ok: true, error: "", data: film }) },
      },
    });
    const summary = await agent.run([{ tool, args }, { reply: "好了。" }], {
      unattended: true,
      confirm: async (request) => answerUnasked(request, () => true),
    });
    expect(summary.record).toContain(reason);
  },
);

test("a daily task saves its picture on the second day, too, and nowhere else than in open places", async () => {
  // The temporary folder can lie behind a symbolic link, as on macOS; resolving it first keeps
  // later path comparisons exact.
  const home = realpathSync(mkdtempSync(join(tmpdir(), "kelvo-home-")));
  // Node takes the home folder from `HOME` on POSIX systems and from `USERPROFILE` on Windows, so
  // `~` leads into the temporary folder on both.
  for (const name of ["HOME", "USERPROFILE"]) vi.stubEnv(name, home);
  const mediaDir = join(home, "media");
  mkdirSync(mediaDir);
  writeFileSync(join(mediaDir, "p.png"), "picture");
  // The object has no methods, so an export that tried to open a dialog would fail.
  const dialogs = {} as ExchangeOptions["dialogs"];
  // Both have been moved, as clouds do.
  const userFolder = async (name: string) => join(home, "云盘", name);
  const exchange = createExchange({ mediaDir: () => mediaDir, dialogs, userFolder });
  const node = { id: "n", type: "image", title: "早安图", src: "kelvo-media://media/p.png" };
  // Every day gets a new agent but shares the folders and the exchange, so a later day meets the
  // files of the earlier ones.
  async function day(...places: string[]) {
    const agent = startAgent({
      services: {
        mediaDir,
        canvas: { call: async () => ({ ok: true, error: "", data: node }) },
        toolContext: { mediaToolOps: createExchangeOps(exchange as any), userFolder } as any,
      },
    });
    const save = (target_path?: string) => ({
      tool: "canvas_export_media",
      args: { node_id: "n", ...(target_path && { target_path }) },
    });
    // The first save never names a target, so each day repeats the plain export before it tries
    // `places`.
    return agent.run([save(), ...places.map(save), { reply: "存好了。" }], {
      unattended: true,
      confirm: async (request) => answerUnasked(request, () => false),
    });
  }
  expect((await day()).record).toBe("");
  expect((await day("~/Downloads/早安图-2.png", "~/Desktop/")).record).toBe("");
  // Three saves have gone to Downloads by now, yet just two files may lie there. `-` sorts before
  // `.`, which puts the numbered name first.
  expect(readdirSync(await userFolder("Downloads")).sort()).toEqual(["早安图-2.png", "早安图.png"]);
  // A target that ends in a slash is a folder, and the file takes its name from the node's title.
  expect(readdirSync(await userFolder("Desktop"))).toEqual(["早安图.png"]);
  expect((await day("~/.config/autostart/早安图.png")).record).toContain("不能存到 ~/.config");
  vi.unstubAllEnvs();
});

test("a new project passes over the names of other accounts", async () => {
  const dir = mkdtempSync(join(tmpdir(), "kelvo-unattended-"));
  // The store gets a function, not a value, so assigning `owner` switches the account without a
  // new store.
  let owner = "kelvo:anna";
  const prepare = projectPreparer(createProjectStore({ userData: dir, accountOwner: () => owner }), () => {});
  expect(await numberedProject(prepare, "早报")).toBe("早报");
  owner = "kelvo:bert";
  expect(await numberedProject(prepare, "早报")).toBe("早报 2");
  // For the second account the plain name stays refused, as the first one owns it, while the
  // numbered project is its own and can be prepared again.
  expect([await prepare("早报", true), await prepare("早报 2", true)]).toEqual([false, true]);
});
