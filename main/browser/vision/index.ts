import { setTimeout as sleep } from "node:timers/promises";
import type { ViewportShot } from "../../../common/records/browser";
import { asText, type Fields, fieldsOf, listOf, reasonOf, trimmedText } from "../../../common/values";
import type { WebPage } from "../../../host";
import { createQueue } from "../../base/queue";
import type { Behind, BrowserCore } from "../core";
import type { Capture } from "../page/capture";
import { createHumanInputDriver, type Hands, KEY_NAMES } from "../page/hands";
import { type Kit, type Point, runIn } from "../page/kit";
import { noSuchTab, type Tab } from "../tabs";
import { checkSubmitting, type Submission } from "./agreement";
import { carryOut, isPlatformPage, readFastOrder } from "./fast-path";
import { type ModelOptions, prepareModel, type VisionModel } from "./model";
import { isUnknown, type Pressed } from "./press-names";
import { actPrompt, DONE_PROMPT, PRESS_PROMPT, pointPrompt, QUERY_PROMPT } from "./prompts";
import { type DomSnapshot, extractStructuredDomSnapshot } from "./snapshot";

const CYCLES = 4;
const ACTIONS_AT_ONCE = 5;
const AFTER_ACTION = 250;

export interface TaskOptions {
  /** What helps to understand the task. */
  context?: string;
  /** What a model that plans presses must heed. */
  caution?: string;
  /** Where to work; the active tab when it is left out. */
  tabId?: string;
  behind?: Behind;
  /** Skips what could be done without the model. */
  useVision?: boolean;
  /** Hears of a press that publishes or pays before it happens, and fails when it must not be. */
  agree?(press: Submission): Promise<void>;
  signal?: AbortSignal;
  onProgress?(tip: string): void;
}

/** Models also write "true" or 1. */
const says = (value: unknown) => !/^(?:false|no|0|否|)$/i.test(String(value ?? ""));

/** Whoever clicks a search box and types asks anew. In another field the words may be somebody's work. */
function selectOld({ focused, searches, selectContent }: Kit, wasClicked: boolean, replaces: boolean) {
  const field = focused() as HTMLElement | null;
  const isField = field && (field.matches("input, textarea") || field.isContentEditable);
  if (isField && (replaces || (wasClicked && searches(field)))) selectContent(field);
}

/** False when the keyboard is not in a field for a date or a time, or it is none. */
function fillDate({ focused, isDated }: Kit, text: string): boolean {
  const field = focused() as HTMLInputElement | null;
  if (!field || !isDated(field)) return false;
  const numbers = (text.match(/\d+/g) ?? []).map((number) => number.padStart(2, "0"));
  const days = { time: 0, month: 2 }[field.type] ?? 3;
  const parts = [numbers.slice(0, days).join("-"), numbers.slice(days, days + 2).join(":")];
  const before = field.value;
  field.value = parts.filter(Boolean).join("T");
  if (!field.value) field.value = before;
  for (const type of ["input", "change"]) field.dispatchEvent(new Event(type, { bubbles: true }));
  return field.value !== "";
}

/** False for an action that is not understood; it is then left out, with those that build on it. */
async function perform(
  action: Fields,
  page: WebPage,
  hands: Hands,
  model: VisionModel,
  shot: ViewportShot,
  before?: Fields,
): Promise<boolean> {
  const point = model.pointOf(action, shot);
  if (action.type === "click" && point) await hands.click(point);
  else if (action.type === "type" && typeof action.text === "string") {
    await hands.ready();
    if (await runIn(page, fillDate, action.text)) return true;
    await runIn(page, selectOld, before?.type === "click", says(action.replace));
    await hands.type(action.text);
  } else if (action.type === "key" && KEY_NAMES.includes(asText(action.key)))
    await hands.press(asText(action.key));
  else if (action.type === "scroll") {
    const middle = { x: shot.width / 2, y: shot.height / 2 };
    await hands.scroll(point ?? middle, shot.height * (action.direction === "up" ? -0.8 : 0.8));
  } else return false;
  return true;
}

export type Vizdrive = ReturnType<typeof createBrowserVizdrive>;

/** Works and reads a page as told in words: by its elements where that is certain, else by a model that looks at it. */
export function createBrowserVizdrive(core: BrowserCore, capture: Capture, modelOptions: ModelOptions) {
  const { tabs, view } = core;
  const inTurn = createQueue();

  async function look(tab: Tab) {
    if (!tabs.byId(tab.id)) throw noSuchTab(tab.id);
    return capture({ tabId: tab.id, format: "jpeg", quality: 85 });
  }

  function checkCancel(signal?: AbortSignal) {
    if (signal?.aborted) throw new Error("操作已取消");
  }

  /** One task at a time, on one tab, before the user's eyes if anybody's. */
  const task = <Result>(
    { signal, tabId, behind }: TaskOptions,
    work: (tab: Tab) => Promise<Result & { endedIn?: Tab }>,
  ) =>
    inTurn(async () => {
      checkCancel(signal);
      const known = core.bringUp({ tabId, behind });
      // On a slow day its page has opened another only after the last task.
      const tab = (known.run && tabs.takeOpened(known)) || known;
      if (!behind) await view.waitForRendererBounds(900);
      await tabs.waitForTabReady(tab, 8000);
      if (!behind) core.setAiStatus({ busy: true, tip: "正在识别网页…" });
      try {
        const { endedIn = tab, ...result } = await work(tab);
        const { id, url, title } = endedIn;
        return { ok: true as const, tabId: id, url, title: title || url, ...result };
      } catch (error) {
        checkCancel(signal);
        throw error;
      } finally {
        if (!behind) core.setAiStatus({ busy: false });
      }
    }, signal);

  /** What was done may have led to another page, in another tab. */
  async function settle(tab: Tab, limit: number, { behind }: TaskOptions): Promise<Tab> {
    await sleep(AFTER_ACTION);
    const active = tabs.getActiveTab();
    const opened = behind ? tabs.takeOpened(tab) : active?.openerId === tab.id && active;
    const now = opened || tab;
    await tabs.waitForTabReady(now, limit);
    return now;
  }

  /** Whether a press pays or publishes that nobody has looked at. Where that stays open, its user is asked. */
  async function submits(tab: Tab, names: string, signal?: AbortSignal): Promise<boolean> {
    try {
      const model = prepareModel(modelOptions, signal);
      const answer = await model.ask(PRESS_PROMPT, `控件：${JSON.stringify(names)}`, await look(tab));
      return says(answer.submits ?? true);
    } catch (error) {
      checkCancel(signal);
      core.log(`[browser] 视觉模型未能判断按钮：${reasonOf(error)}`);
      return true;
    }
  }

  /**
   * Judges the presses that no list knows. A model that has planned one with the page in view marks what pays; only a
   * name that reads like a command is looked at once more.
   */
  const marksFor =
    (tab: Tab, signal?: AbortSignal, isMarked?: () => boolean) => (pressed: Pressed[], at?: Point) => {
      if (isMarked?.()) return true;
      const unknown = pressed.filter((one) => isUnknown(isMarked ? { ...one, kind: "link" } : one));
      // Enter in a search field searches.
      const mayDoMore = at !== undefined || pressed.some(({ hasText }) => hasText);
      const names = unknown.flatMap((one) => one.names).join(" · ");
      return unknown.length > 0 && mayDoMore && submits(tab, names, signal);
    };

  async function tryFastDomAct(tab: Tab, instruction: string, options: TaskOptions) {
    const { context, agree, signal } = options;
    // What helps to judge must be read by somebody who judges.
    const needsEyes = trimmedText(context) !== "" || isPlatformPage(tab.url, core.platforms);
    const order = needsEyes ? undefined : readFastOrder(instruction);
    if (!order) return undefined;
    const page = await tabs.pageOf(tab);
    const check = agree && checkSubmitting(page, instruction, agree, marksFor(tab, signal));
    const done = await carryOut(page, order, check);
    if (!done) return undefined;
    const now = order.kind === "scroll" ? tab : await settle(tab, 4000, options);
    const results =
      order.kind === "type" && order.submit ? await extractStructuredDomSnapshot(now) : undefined;
    return { endedIn: now, fastDom: true, output: results?.ok ? results : done.output, tips: [done.tip] };
  }

  async function actBySight(first: Tab, instruction: string, options: TaskOptions) {
    const { context, caution, signal, onProgress, agree, behind } = options;
    const model = prepareModel(modelOptions, signal);
    const tips: string[] = [];
    const history: string[] = [];
    const told = () =>
      [`任务：${instruction}`, context && `补充说明：${context}`, caution, ...history]
        .filter(Boolean)
        .join("\n");
    let tab = first;
    let before: Fields | undefined;
    for (let cycle = 0; cycle < CYCLES; cycle += 1) {
      let isMarked = false;
      const page = await tabs.pageOf(tab);
      const marks = marksFor(tab, signal, () => isMarked);
      const hands = createHumanInputDriver(page, {
        isShown: () => behind !== undefined || view.isViewAttached(tab),
        checkPress: agree && checkSubmitting(page, instruction, agree, marks),
      });
      // Nobody pays for a plan that could not be carried out.
      await hands.ready();
      const shot = await look(tab);
      const answer = await model.ask(actPrompt(model.places(shot)), told(), shot);
      checkCancel(signal);
      const actions = listOf(answer.actions).slice(0, ACTIONS_AT_ONCE).map(fieldsOf);
      if (answer.giveUp) throw new Error(`视觉模型没有完成操作：${asText(answer.giveUp)}`);
      if (actions.length === 0) {
        if (says(answer.done)) return { endedIn: tab, fastDom: false, output: asText(answer.output), tips };
        history.push("上一次的回答无法理解，没有执行任何操作。");
        continue;
      }
      const tip = trimmedText(answer.tip) || "正在操作网页…";
      tips.push(tip);
      onProgress?.(tip);
      if (!behind) core.setAiStatus({ busy: true, tip });
      for (const action of actions) {
        checkCancel(signal);
        isMarked = says(action.submits);
        const understood = await perform(action, page, hands, model, shot, before);
        before = action;
        history.push(`${understood ? "已执行" : "无法执行"}：${JSON.stringify(action)}`);
        if (!understood) break;
        await sleep(AFTER_ACTION);
      }
      tab = await settle(tab, 5000, options);
    }
    // An agent that hears of a failure sends once more what the last round has sent.
    const asked = before && look(tab).then((shot) => model.ask(DONE_PROMPT, told(), shot));
    const seen = await asked?.catch(() => undefined);
    checkCancel(signal);
    if (String(seen?.done) === "true")
      return { endedIn: tab, fastDom: false, output: asText(seen?.output), tips };
    throw new Error(`视觉模型尝试了 ${CYCLES} 轮，仍未确认操作完成`);
  }

  async function act(given: string, options: TaskOptions = {}) {
    const instruction = trimmedText(given);
    if (!instruction) throw new Error("instruction 不能为空");
    return task(
      options,
      async (tab) =>
        (options.useVision ? undefined : await tryFastDomAct(tab, instruction, options)) ??
        (await actBySight(tab, instruction, options)),
    );
  }

  async function query(given: string, options: TaskOptions = {}) {
    const demand = trimmedText(given);
    if (!demand) throw new Error("demand 不能为空");
    const fromDom = (source: string, { searchValue, topItems: items, textPreview }: DomSnapshot) => ({
      fastDom: true,
      data: { source, demand, searchValue, items, textPreview } as unknown,
    });
    return task(options, async (tab) => {
      const read = await extractStructuredDomSnapshot(tab);
      const tells =
        read.ok && (read.textPreview.length >= 12 || read.topItems.length > 0 || read.searchValue);
      if (read.ok && tells && !options.useVision) return fromDom("dom-fast", read);
      try {
        options.onProgress?.("正在识别网页…");
        const answer = await prepareModel(modelOptions, options.signal).ask(
          QUERY_PROMPT,
          demand,
          await look(tab),
        );
        if (answer.data === undefined) throw new Error(asText(answer.giveUp) || "视觉模型的回答无法理解");
        return { fastDom: false, data: answer.data };
      } catch (error) {
        if (!read.ok || options.signal?.aborted) throw error;
        return { ...fromDom("dom-fallback", read), degradedFromVisionError: reasonOf(error) };
      }
    });
  }

  /** Where the model sees a control. It only points: what lies there is the caller's to check and to press. */
  const pointOut = (tab: Tab, what: string): Promise<Point | undefined> =>
    inTurn(async () => {
      const model = prepareModel(modelOptions);
      const shot = await look(tab);
      return model.pointOf(await model.ask(pointPrompt(model.places(shot)), what, shot), shot);
    }).catch((error) => void core.log(`[browser] 视觉模型未能查找${what}：${reasonOf(error)}`));

  return {
    act,
    query,
    pointOut,
    snapshot: (tabId: string) => inTurn(() => extractStructuredDomSnapshot(tabs.byId(tabId))),
  };
}
