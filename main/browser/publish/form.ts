import { steadyNow } from "../../../common/steady-time";
import type { WebPage } from "../../../host";
import { watchLogin } from "../login-checks";
import { ignore, until } from "../outcomes";
import { scanFileInputs, suits, takesAnything } from "../page/file-inputs";
import type { Hands } from "../page/hands";
import { type Point, runIn } from "../page/kit";
import type { Draft } from "./draft";
import * as scripts from "./form-scripts";
import { CONTROLS, FIELDS, NOTICES, SIGNED_OUT, SUCCESS_PATHS, TITLE_IN_BODY } from "./signs";

const PAGE_LIMIT = 35_000;
const UPLOAD_LIMIT = 600_000;
/** For a control that the page draws a moment after what came before. */
const CONTROL_LIMIT = 5000;

const FIELD_NAMES = { title: "标题输入框", body: "正文输入框" };
export const BUTTON_NAMES = { draft: "保存草稿", direct: "发布" };

/** Editors add white space of their own, and marks without a width. */
const bare = (text: string) => text.replace(/[\s\u200b-\u200d\ufeff]/gu, "");

export interface FormOptions {
  page: WebPage;
  hands: Hands;
  draft: Draft;
  /** Throws when the user no longer wants the post. */
  checkStop(): void;
  /** The last way to find a control: somebody who looks at the page. */
  pointOut(what: string): Promise<Point | undefined>;
}

/** One creator page, step by step. A step that fails throws why. */
export function createForm({ page, hands, draft, checkStop, pointOut }: FormOptions) {
  const { platform, postType } = draft;
  const typed: Partial<Record<scripts.FieldName, string>> = {};

  const misleading = [draft.title, ...draft.content.split("\n"), ...draft.tags]
    .map((line) => line.replace(/\s+/g, " ").trim())
    .filter((line) => Object.values(NOTICES).some((sign) => sign.test(line)));
  /** The post's own words, shown back whole or cut short, are not the page's. */
  function withoutOwn(words: string): string {
    const cut = /^(.+?)(?:…|\.{3})$/.exec(words)?.[1];
    if (cut && misleading.some((line) => line.startsWith(cut))) return "";
    return misleading.reduce((rest, line) => rest.replace(line, ""), words);
  }

  /** What the page says from now on and did not say before. */
  async function listen() {
    const before = await runIn(page, scripts.readNotices);
    return async () => {
      if (page.gone) throw new Error("网页已经关闭");
      // A page that is on its way to another cannot be read.
      const now = (await runIn(page, scripts.readNotices).catch(ignore)) ?? before;
      const old = [...before.notices];
      const fresh = now.notices.filter(
        (words) => !(old.includes(words) && old.splice(old.indexOf(words), 1)),
      );
      const [from, to] = [before.href, now.href].map((href) => new URL(href));
      return { fresh, notOwn: fresh.map(withoutOwn), from, to };
    };
  }

  function stopAtChallenge(notices: string[]) {
    const challenge = notices.find((words) => NOTICES.challenge.test(words));
    if (challenge) throw new Error(`页面要求人工验证（${challenge}），请在内置浏览器中完成`);
  }

  async function checkChallenge() {
    stopAtChallenge((await runIn(page, scripts.readNotices)).notices.map(withoutOwn));
  }

  async function isSignedIn(): Promise<boolean> {
    const end = steadyNow() + PAGE_LIMIT;
    const status = await watchLogin(page, platform, () => {
      checkStop();
      return steadyNow() < end;
    });
    if (status !== "unknown") return status === "signed-in";
    if (page.state.failure) throw new Error(page.state.failure);
    await checkChallenge();
    throw new Error("页面上没有出现上传入口");
  }

  /** Answers the place of the input that takes this post's files. */
  async function findInput(): Promise<number> {
    if (postType === "image") {
      const tab = await runIn(page, scripts.aimAtControl, CONTROLS.pictureTab);
      if (typeof tab !== "string") await hands.click(tab);
    }
    const input = await until(CONTROL_LIMIT, async () => {
      const scan = await runIn(page, scanFileInputs, "").catch(ignore);
      const usable = scan?.inputs.filter(({ disabled }) => !disabled) ?? [];
      const fitting = [...usable.filter((one) => suits(one, postType)), ...usable.filter(takesAnything)];
      // The input for a single picture is often that for a film's cover.
      return (postType === "image" && fitting.find(({ multiple }) => multiple)) || fitting.at(0);
    });
    if (!input) throw new Error(`页面上没有可以上传${postType === "video" ? "视频" : "图片"}的入口`);
    if (new URL(page.state.url).origin !== new URL(platform.publishVideoUrl).origin) {
      throw new Error("页面已经离开创作者中心");
    }
    return input.idx;
  }

  async function upload(put: (index: number) => Promise<void>) {
    const index = await findInput();
    const hear = await listen();
    await put(index);
    const finished = await until(UPLOAD_LIMIT, async () => {
      checkStop();
      const { fresh, from, to } = await hear();
      if (to.origin !== from.origin || SIGNED_OUT.address.test(to.pathname))
        throw new Error("页面已经离开上传页");
      stopAtChallenge(fresh);
      const failure = fresh.find((words) => NOTICES.uploadFailed.test(words));
      if (failure) throw new Error(failure);
      const says = (sign: RegExp) => fresh.some((words) => sign.test(words));
      return says(NOTICES.uploaded) && !says(NOTICES.uploading);
    });
    if (!finished) throw new Error("等了 10 分钟，页面仍未显示上传完成");
  }

  const hold = (name: scripts.FieldName, at?: Point) =>
    runIn(page, scripts.holdField, name, FIELDS[name], at);

  async function holdPointedOut(name: scripts.FieldName) {
    await checkChallenge();
    const at = await pointOut(FIELD_NAMES[name]);
    if (!at || !(await hold(name, at))) throw new Error(`找不到${FIELD_NAMES[name]}`);
  }

  async function readBack(name: scripts.FieldName) {
    const holds = async () => bare(await runIn(page, scripts.readField, name)) === bare(typed[name] ?? "");
    if (!(await until(1000, holds))) throw new Error(`${FIELD_NAMES[name]}里的内容与要填写的不一致`);
  }

  /** Each piece by itself: a page makes a topic of a word when the blank after it comes. */
  async function type(name: scripts.FieldName, pieces: string[]) {
    await checkChallenge();
    const point = await until(CONTROL_LIMIT, () => runIn(page, scripts.aimAtField, name));
    if (!point) throw new Error(`${FIELD_NAMES[name]}被页面上的其它内容挡住了`);
    await hands.click(point);
    if (!(await runIn(page, scripts.selectField, name))) throw new Error(`无法在${FIELD_NAMES[name]}中输入`);
    for (const piece of pieces) await hands.type(piece);
    typed[name] = pieces.join("");
    await readBack(name);
  }

  async function fill() {
    if (!(await until(CONTROL_LIMIT, () => hold("body")))) await holdPointedOut("body");
    const inBody = TITLE_IN_BODY.includes(platform.id) && !(await hold("title"));
    if (!inBody) {
      if (!(await until(CONTROL_LIMIT, () => hold("title")))) await holdPointedOut("title");
      await type("title", [draft.title]);
    }
    const text = [inBody ? draft.title : "", draft.content].filter(Boolean).join("\n");
    const pieces = [
      text && draft.tags.length > 0 ? `${text} ` : text,
      ...draft.tags.flatMap((tag) => [tag, " "]),
    ];
    if (pieces.some(Boolean)) await type("body", pieces);
  }

  const aiBox = (at?: Point) => runIn(page, scripts.findAiBox, CONTROLS.aiBox, at);

  /** Answers whether the page shows the declaration ticked. */
  async function declareAi(): Promise<boolean> {
    let box = await aiBox();
    if (!box?.checked && !box?.point) {
      const opener = await runIn(page, scripts.aimAtControl, CONTROLS.declarations);
      if (typeof opener !== "string") {
        await hands.click(opener);
        box = (await until(2000, async () => ((box = await aiBox())?.point ? box : null))) ?? null;
      }
    }
    if (!box) {
      const at = await pointOut("声明内容由 AI 生成的勾选框");
      box = at ? await aiBox(at) : null;
    }
    if (!box?.point || box.checked) return box?.checked ?? false;
    await hands.click(box.point);
    return (await until(2000, async () => (await aiBox())?.checked)) ?? false;
  }

  /**
   * Presses the button once. True when the page confirms; false when it says nothing in time; a refusal is thrown
   * with the page's words.
   */
  async function submit(mode: "draft" | "direct", limit: number, pressing: () => void): Promise<boolean> {
    await hands.ready();
    await checkChallenge();
    for (const name of Object.keys(typed) as scripts.FieldName[]) await readBack(name);
    if (draft.aiGenerated && !(await aiBox())?.checked) throw new Error("AI 生成声明没有保持勾选");
    const hear = await listen();
    let button = await runIn(page, scripts.aimAtControl, CONTROLS[mode]);
    await until(CONTROL_LIMIT, async () => {
      if (typeof button === "string") button = await runIn(page, scripts.aimAtControl, CONTROLS[mode]);
      return typeof button !== "string";
    });
    if (typeof button === "string") {
      const why = { absent: "不在页面上", disabled: "不可用", covered: "被页面上的其它内容挡住了" }[button];
      throw new Error(`「${BUTTON_NAMES[mode]}」按钮${why}`);
    }
    // The page may be gone before it has answered the press; what counts is what it says afterwards.
    let pressed = false;
    await hands
      .click(button, () => {
        pressed = true;
        pressing();
      })
      .catch((error) => {
        if (!pressed) throw error;
      });

    const confirmed = await until(limit, async () => {
      if (page.gone) return "gone";
      const { notOwn, from, to } = await hear();
      // Another page lists older posts, whose states say nothing of this one.
      if (to.origin + to.pathname !== from.origin + from.pathname) {
        return mode === "direct" && to.origin === from.origin && SUCCESS_PATHS[platform.id].test(to.pathname);
      }
      const refusals = notOwn.filter((words) => NOTICES.refusal.test(words));
      if (notOwn.some((words) => NOTICES[mode].test(words) && !refusals.includes(words))) return true;
      stopAtChallenge(notOwn);
      if (refusals.length > 0) throw new Error(`页面提示「${refusals[0]}」`);
      return false;
    });
    return confirmed === true;
  }

  return { isSignedIn, upload, fill, declareAi, submit };
}
