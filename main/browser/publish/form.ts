import { setTimeout as sleep } from "node:timers/promises";
import { steadyNow } from "../../../common/steady-time";
import type { WebPage } from "../../../host";
import { watchLogin } from "../login-checks";
import { ignore, until } from "../outcomes";
import { openClosedRoots } from "../page/closed-roots";
import { scanFileInputs, suits, takesAnything } from "../page/file-inputs";
import type { Hands } from "../page/hands";
import { type Point, runIn } from "../page/kit";
import type { Draft } from "./draft";
import * as scripts from "./form-scripts";
import { CONTROLS, FIELDS, NOTICES, SIGNED_OUT, SUCCESS_PATHS, TITLE_IN_BODY, UPLOAD_SIGNS } from "./signs";

const PAGE_LIMIT = 35_000;
const UPLOAD_LIMIT = 600_000;
/** For a control that the page draws a moment after what came before. */
const CONTROL_LIMIT = 5000;
/** How long a state must last before it is believed. */
const STEADY = 2000;
/** The same where nothing was seen of the upload: it may have been over before the form came. */
const UNSEEN_STEADY = 30_000;

const FIELD_NAMES = { title: "标题输入框", body: "正文输入框" };
const UNREACHED: Record<string, string> = {
  absent: "不在页面上",
  disabled: "不可用",
  covered: "被页面上的其它内容挡住了",
};
export const BUTTON_NAMES = { draft: "保存草稿", direct: "发布" };

/** Editors add white space of their own, and marks without a width. */
const bare = (text: string) => text.replace(/[\s\u200b-\u200d\ufeff]/gu, "");

export interface FormOptions {
  page: WebPage;
  hands: Hands;
  draft: Draft;
  /** Throws when the user no longer wants the post. */
  checkStop(): void;
  /** The same, also after the press. */
  isStopped(): boolean;
  /** The last way to find a control: somebody who looks at the page. */
  pointOut(what: string): Promise<Point | undefined>;
}

/** One creator page, step by step. A step that fails throws why. */
export function createForm({ page, hands, draft, checkStop, isStopped, pointOut }: FormOptions) {
  const { platform, postType } = draft;
  const typed: Partial<Record<scripts.FieldName, string>> = {};
  /** What the page has said since it got the files. */
  let hearUpload: Awaited<ReturnType<typeof listen>>;
  /** Whether they were seen on their way. */
  let hasUploaded = false;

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

  /** Where that button is: a form may keep its own in a closed shadow root while a menu's stands open. */
  async function findButton(mode: "draft" | "direct", how?: "look") {
    await openClosedRoots(page).catch(ignore);
    return runIn(page, scripts.aimAtControl, CONTROLS[mode], how);
  }

  /**
   * Waits until a control is there and stands still. What the page has laid over it is put away: a hint, or the topics
   * that it proposes.
   */
  async function reach<Found extends Point | string>(look: () => Promise<Found>): Promise<Found> {
    let found = await look();
    await until(CONTROL_LIMIT, async () => {
      if (found === "covered") {
        await checkChallenge();
        const known = await runIn(page, scripts.aimAtControl, CONTROLS.known);
        await (typeof known === "string" ? hands.press("Escape") : hands.click(known));
      }
      const before = found;
      await sleep(100);
      found = await look();
      return typeof found !== "string" && JSON.stringify(found) === JSON.stringify(before);
    });
    return found;
  }

  /** Some sites lead to their form from their first page only. */
  async function enter() {
    const hasInput = async () => (await runIn(page, scanFileInputs, "").catch(ignore))?.inputs.length;
    if (!platform.creatorStatusUrl || (await hasInput())) return;
    const way = await reach(() => runIn(page, scripts.aimAtControl, CONTROLS.way));
    if (typeof way === "string") return;
    await hands.click(way);
    await until(PAGE_LIMIT, hasInput);
  }

  /** Answers the place of the input that takes this post's files. */
  async function findInput(): Promise<number> {
    await enter();
    const aimAtTab = () => runIn(page, scripts.aimAtControl, CONTROLS.pictureTab);
    if (postType === "image" && (await aimAtTab()) !== "absent") {
      const tab = await reach(aimAtTab);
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

  const isUploading = async () => (await hearUpload()).notOwn.some((words) => NOTICES.uploading.test(words));

  async function upload(put: (index: number) => Promise<void>) {
    const index = await findInput();
    hearUpload = await listen();
    await put(index);
    await finishUpload();
  }

  /**
   * A page may read a film for some seconds before it uploads it, and look ready meanwhile: without its film the post
   * would go out.
   */
  async function finishUpload() {
    const sign = postType === "video" && UPLOAD_SIGNS[platform.id];
    let readySince = 0;
    const finished = await until(UPLOAD_LIMIT, async () => {
      checkStop();
      const { notOwn, from, to } = await hearUpload();
      const isAway = [SIGNED_OUT.address, SUCCESS_PATHS[platform.id]].some((path) => path.test(to.pathname));
      if (to.origin !== from.origin || isAway) throw new Error("页面已经离开上传页");
      stopAtChallenge(notOwn);
      const failure = notOwn.find((words) => NOTICES.uploadFailed.test(words));
      if (failure) throw new Error(failure);
      const says = (notice: RegExp) => notOwn.some((words) => notice.test(words));
      const goesOn = says(NOTICES.uploading) || says(NOTICES.working);
      if (!goesOn && says(NOTICES.uploaded)) return true;
      const button = goesOn ? "" : await findButton("direct", "look");
      hasUploaded ||=
        says(NOTICES.uploading) || (button === "disabled" && (sign === "button" || postType === "image"));
      // Of a film that was not seen on its way a ready button tells nothing, however long it stands there.
      const mayTell = hasUploaded || postType === "image";
      const isReady =
        (mayTell && button === "ready") || (!goesOn && sign !== "button" && says(NOTICES.replaceable));
      readySince = isReady ? readySince || steadyNow() : 0;
      const steady = hasUploaded ? STEADY : sign ? Infinity : UNSEEN_STEADY;
      return isReady && steadyNow() - readySince >= steady;
    });
    if (!finished) throw new Error("等了 10 分钟，页面仍未显示上传完成");
    hasUploaded = true;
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
    const point = await reach(async () => (await runIn(page, scripts.aimAtField, name)) ?? "covered");
    if (typeof point === "string") throw new Error(`${FIELD_NAMES[name]}被页面上的其它内容挡住了`);
    await hands.click(point);
    if (!(await runIn(page, scripts.selectField, name))) throw new Error(`无法在${FIELD_NAMES[name]}中输入`);
    for (const piece of pieces) await hands.type(piece);
    typed[name] = pieces.join("");
    await readBack(name);
  }

  async function fill() {
    // Some forms come long after the film.
    if (!(await until(PAGE_LIMIT, () => hold("body")))) await holdPointedOut("body");
    const inBody = TITLE_IN_BODY.includes(platform.id) && !(await hold("title"));
    if (!inBody && draft.title) {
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

  const aiBox = (at?: Point) => runIn(page, scripts.findAiBox, CONTROLS.ai, at);

  async function isDeclared(): Promise<boolean> {
    if (await runIn(page, scripts.isAnswered, CONTROLS.ai)) return true;
    return (await aiBox())?.checked ?? false;
  }

  /** Answers whether the page shows the declaration made: its box is ticked, or it was chosen from a list. */
  async function declareAi(): Promise<boolean> {
    if (await isDeclared()) return true;
    let box = await aiBox();
    const aimAt = (name: "question" | "line", words: RegExp) => () =>
      runIn(page, scripts.aimAtLine, name, words);
    const question = aimAt("question", CONTROLS.declarations);
    let point = await reach(async () => {
      box = await aiBox();
      return box ? (box.point ?? "covered") : question();
    });
    if (typeof point !== "string" && !box) {
      await hands.click(point);
      point = await reach(aimAt("line", CONTROLS.ai));
    }
    if (typeof point === "string") {
      const at = await pointOut("声明内容由 AI 生成的勾选框");
      box = at ? await aiBox(at) : null;
      if (!box?.point) return box?.checked ?? false;
      point = box.point;
    }
    await hands.click(point);
    // A dialog takes the answer with a button of its own.
    const settle = await until(STEADY, async () => {
      const found = await runIn(page, scripts.aimAtControl, CONTROLS.settle, "list");
      return found !== "disabled" && found;
    });
    if (typeof settle === "object") await hands.click(settle);
    return (await until(CONTROL_LIMIT, isDeclared)) ?? false;
  }

  /**
   * Presses the button once. True when the page confirms; false when it says nothing in time; a refusal is thrown
   * with the page's words.
   */
  async function submit(mode: "draft" | "direct", limit: number, pressing: () => void): Promise<boolean> {
    let button: false | Awaited<ReturnType<typeof findButton>>;
    let hear: Awaited<ReturnType<typeof listen>>;
    do {
      await hands.ready();
      await checkChallenge();
      if (await isUploading()) await finishUpload();
      button = await reach(() => findButton(mode));
      if (typeof button === "string") throw new Error(`「${BUTTON_NAMES[mode]}」按钮${UNREACHED[button]}`);
      // Only now: what lay over the button may have been part of the form.
      for (const name of Object.keys(typed) as scripts.FieldName[]) await readBack(name);
      if (draft.aiGenerated && !(await isDeclared())) throw new Error("AI 生成声明没有保持勾选");
      hear = await listen();
      // Meanwhile the page may have moved it, or laid something over it.
      button = !(await isUploading()) && (await findButton(mode));
    } while (typeof button !== "object");
    // The page may be gone before it has answered the press; what counts is what it says afterwards.
    let pressed = false;
    let hasAnswered = false;
    await hands
      .click(button, () => {
        pressed = true;
        pressing();
      })
      .catch((error) => {
        if (!pressed) throw error;
      });

    let leftAt = 0;
    let askedAt = "";
    /** True or false, or where the page asks about the press once more. */
    const hearOutcome = () =>
      until(limit, async () => {
        if (page.gone) return "gone";
        const { fresh, notOwn, from, to } = await hear();
        // Another page lists older posts, whose states say nothing of this one.
        if (to.origin + to.pathname !== from.origin + from.pathname) {
          if (to.origin !== from.origin) return false;
          if (mode === "direct") return SUCCESS_PATHS[platform.id].test(to.pathname);
          // Whoever has saved a draft is led away, but so is who has to sign in again.
          leftAt ||= steadyNow();
          const isSignIn = [to.href, ...fresh].some(
            (words) => SIGNED_OUT.address.test(words) || SIGNED_OUT.words.test(words),
          );
          return fresh.length > 0 && !isSignIn && steadyNow() - leftAt >= STEADY;
        }
        const refusals = notOwn.filter((words) => NOTICES.refusal.test(words));
        if (notOwn.some((words) => NOTICES[mode].test(words) && !refusals.includes(words))) return true;
        stopAtChallenge(notOwn);
        if (refusals.length > 0) throw new Error(`页面提示「${refusals[0]}」`);
        const again =
          mode === "direct" &&
          !hasAnswered &&
          (await runIn(page, scripts.aimAtControl, CONTROLS.again, "dialog"));
        // A dialog moves while it opens.
        const before = askedAt;
        askedAt = JSON.stringify(again);
        return typeof again === "object" && askedAt === before && again;
      });
    let outcome = await hearOutcome();
    if (typeof outcome === "object") {
      // Its user may have been away: what counts is what the page says by then.
      await hands.ready();
      outcome = await hearOutcome();
    }
    if (typeof outcome === "object" && !isStopped()) {
      hasAnswered = true;
      await hands.click(outcome).catch(ignore);
      outcome = await hearOutcome();
    }
    return outcome === true;
  }

  return { isSignedIn, upload, fill, declareAi, submit };
}
