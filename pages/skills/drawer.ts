/*
 * Builds the drawer that presents one skill, with an overview and a materials tab, and hands the
 * skill to the chat. `open` creates a fresh `SkillDetail`, writes the markup and replaces the
 * drawer's handlers; these record the user's choices in that object and repaint the action button
 * from it. A skill with a start gets settings in its overview, one without gets facts and
 * switchable previews. The action button finally passes the object to `takeIntoChat`, which goes
 * to the canvas page and fills the draft or sends a message.
 */
import type { SkillEntry } from "../conversation/skills/catalogue";
import { escapeHtml, icon } from "../markup";
import { summaryOf } from "./gallery";
import { createMaterials } from "./materials";
import { type Medium, mediumOf, previewMarkup } from "./media";
import { type SkillStart, startOf, withoutFill } from "./starts";
import { DESCRIPTIONS } from "./tables";

/** The skill that is looked at, and what the user has settled for it. */
export interface SkillDetail {
  skillId: string;
  tab: "overview" | "files";
  /** 0 until it is chosen. */
  seconds: number;
  /**
   * Stays false for a skill whose start offers no modes, as no radio button is drawn to change it.
   */
  oneShot: boolean;
}

/**
 * Rows without text are left out, and with none left there is no list at all. Texts are escaped
 * here; labels go in as they are and must be plain literals.
 */
const facts = (rows: [label: string, text: string | undefined][]): string => {
  const given = rows.filter(([, text]) => text);
  const markup = given.map(([label, text]) => `<div><dt>${label}</dt><dd>${escapeHtml(text)}</dd></div>`);
  return markup.length > 0 ? `<dl class="skill-facts">${markup.join("")}</dl>` : "";
};

/**
 * The arguments go into the markup unchanged. `chosen` is compared as a string, and when it equals
 * no option's value nothing is checked.
 */
function choices(
  title: string,
  name: string,
  options: [value: string, label: string][],
  chosen: string,
): string {
  const boxes = options.map(
    ([value, label]) =>
      `<label class="choice"><input type="radio" name="${name}" value="${value}"${value === chosen ? " checked" : ""} />${label}</label>`,
  );
  return `<fieldset class="skill-choice"><legend>${title}</legend><div class="choices">${boxes.join("")}</div></fieldset>`;
}

/**
 * Lengths become strings to suit `choices`: 15 turns into the value `15` and the label `15 秒`. The
 * empty mode value is the step-by-step default, which `onchange` reads back as false.
 */
function startMarkup({ facts: rows, seconds, preset, hasModes }: SkillStart): string {
  const lengths = seconds.map((value): [string, string] => [`${value}`, `${value} 秒`]);
  const modes: [string, string][] = [
    ["", "逐步确认（默认）"],
    ["1", "⚡ 一键直出"],
  ];
  return (
    facts(rows) +
    choices("成片时长", "seconds", lengths, `${preset}`) +
    (hasModes ? choices("生成方式", "oneShot", modes, "") : "")
  );
}

/**
 * `data-preview` holds the position in `media`, which `showPreview` uses to look the medium up
 * again. Three media give the buttons 封面, 示例 1 and 示例 2.
 */
function previewsMarkup(media: Medium[], name: string, canSwitch: boolean): string {
  if (media.length === 0) return "";
  const buttons = media.map(
    (_, index) =>
      `<button type="button" data-preview="${index}" aria-pressed="${index === 0}">${index === 0 ? "封面" : `示例 ${index}`}</button>`,
  );
  return (
    `<div class="skill-preview-box">${previewMarkup(media[0], name)}</div>` +
    (canSwitch && media.length > 1
      ? `<div class="tabs" role="group" aria-label="切换预览">${buttons.join("")}</div>`
      : "")
  );
}

/**
 * A start with modes shows no preview, and any other start shows just the first medium without
 * buttons.
 */
function overviewMarkup(skill: SkillEntry, media: Medium[], start: SkillStart | undefined): string {
  const described = DESCRIPTIONS[skill.id];
  const summary = summaryOf(skill);
  // The skill's own summary is added under 原始简介 only where `summaryOf` answered with a different
  // text.
  const own = summary === skill.summary ? "" : skill.summary;
  return (
    (start?.hasModes ? "" : previewsMarkup(media, skill.name, !start)) +
    (summary ? `<p>${escapeHtml(summary)}</p>` : "") +
    (start
      ? startMarkup(start)
      : facts([
          ["需要提供", described?.input],
          ["可交付", described?.output],
        ]) +
        (own ? `<details><summary>原始简介</summary><p>${escapeHtml(own)}</p></details>` : "") +
        facts([
          ["作者", skill.author],
          ["分类", skill.categories.join(" · ")],
        ]))
  );
}

const drawerMarkup = (skill: SkillEntry, overview: string) =>
  `<header><h2 id="skillsDetailTitle">${escapeHtml(skill.name)}</h2>` +
  `<button type="button" class="icon-button" data-close-skill aria-label="关闭详情" title="关闭详情">${icon("x")}</button></header>` +
  `<div class="tabs" role="group" aria-label="技能资料"><button type="button" data-tab="overview" aria-pressed="true">概览</button>` +
  `<button type="button" data-tab="files" aria-pressed="false">素材<span data-file-count></span></button></div>` +
  `<div class="skill-panel" data-panel="overview">${overview}</div><div class="skill-panel" data-panel="files" hidden></div>` +
  `<footer><button type="button" class="button primary" data-use-skill></button></footer>`;

/** The drawer of one skill; `closed` tells the page that it has gone. */
export function createDrawer(drawer: HTMLElement, closed: () => void) {
  // Null while the drawer is closed. Its identity also tells one opening from the next, even for
  // the same skill.
  let detail: SkillDetail | null = null;
  const part = (selector: string) => drawer.querySelector<HTMLElement>(selector)!;

  // `detail` is cleared first, so `closed` already sees no skill, and a file count that arrives
  // later is ignored.
  function close(): void {
    detail = null;
    drawer.hidden = true;
    drawer.replaceChildren();
    closed();
  }

  function open(skill: SkillEntry): void {
    const start = startOf(skill.id);
    // Addresses for which `mediumOf` has no answer are dropped, so the positions count only usable
    // media.
    const media = [skill.cover, ...skill.showcase].flatMap((address) => mediumOf(address) ?? []);
    const now: SkillDetail = {
      skillId: skill.id,
      tab: "overview",
      seconds: start?.preset ?? 0,
      oneShot: false,
    };
    // The handlers below change this same object, so `detail()` reports the current tab and
    // choices.
    detail = now;
    drawer.innerHTML = drawerMarkup(skill, overviewMarkup(skill, media, start));
    // Needed before the focus call at the end, as a hidden element cannot take focus.
    drawer.hidden = false;
    const materials = createMaterials(part("[data-panel='files']"), skill.id, (count) => {
      // The count may arrive after the drawer was closed or opened again; it would then land on
      // another skill's tab or find no element.
      if (detail === now && count > 0) part("[data-file-count]").textContent = ` ${count}`;
    });

    // On the files tab of a skill with a start, the button leads back to the settings and stays
    // enabled. On the overview it is disabled while `seconds` is 0, that is until a length is
    // chosen. Without a start it can be pressed on both tabs.
    function paintAction(): void {
      const button = part("[data-use-skill]") as HTMLButtonElement;
      const isBack = !!start && now.tab === "files";
      button.textContent = isBack ? "返回设置" : (start?.label ?? "在对话中使用");
      button.disabled = !!start && !isBack && now.seconds === 0;
    }

    // Sets `now.tab` before `paintAction`, which derives the button's text and state from it.
    function showTab(tab: SkillDetail["tab"]): void {
      now.tab = tab;
      for (const button of drawer.querySelectorAll<HTMLElement>("[data-tab]")) {
        button.setAttribute("aria-pressed", String(button.dataset.tab === tab));
      }
      for (const panel of drawer.querySelectorAll<HTMLElement>("[data-panel]")) {
        panel.hidden = panel.dataset.panel !== tab;
      }
      paintAction();
      // Called on each switch to this tab, not when the drawer opens.
      if (tab === "files") void materials.load();
    }

    function showPreview(index: number): void {
      part(".skill-preview-box").innerHTML = previewMarkup(media[index], skill.name);
      for (const button of drawer.querySelectorAll<HTMLElement>("[data-preview]")) {
        button.setAttribute("aria-pressed", String(Number(button.dataset.preview) === index));
      }
    }

    // Assigning the property replaces the handler of the previous opening; added listeners would
    // pile up on the lasting drawer element and keep acting on old details.
    drawer.onchange = ({ target }) => {
      const { name, value } = target as HTMLInputElement;
      if (name === "seconds") now.seconds = Number(value);
      else if (name === "oneShot") now.oneShot = value !== "";
      paintAction();
    };
    drawer.onclick = ({ target }) => {
      // The dataset values are strings, so preview `0` still passes the truth test. The close and
      // use attributes carry no value and read as empty strings, hence the comparisons with
      // `undefined`.
      const { tab, preview, closeSkill, useSkill } =
        (target as Element).closest<HTMLElement>("button")?.dataset ?? {};
      if (tab) showTab(tab as SkillDetail["tab"]);
      else if (preview) showPreview(Number(preview));
      else if (closeSkill !== undefined) close();
      else if (useSkill === undefined) return;
      else if (start && now.tab === "files") showTab("overview");
      else takeIntoChat(now, start);
    };
    paintAction();
    part(start ? "input:checked, input" : "[data-close-skill]").focus();
  }

  // `detail` is handed out as a function because the variable changes with each opening.
  return { open, close, detail: () => detail };
}

/** The skill goes with the next message; what the user had begun to write there stays. */
function takeIntoChat({ skillId, seconds, oneShot }: SkillDetail, start: SkillStart | undefined): void {
  const shell = window.replica;
  const canvas = window.canvasDemo;
  canvas?.clearDemoNodes();
  shell?.navigate("canvas");
  // A start answers with text to `fill` into the input or text to `send` at once; without a start
  // there is no message, and only the skill is taken along.
  const message = start?.message(seconds, oneShot);
  const isFilled = !!message && "fill" in message;
  // When the skill is not taken, nothing is filled in or sent.
  if (!shell?.trySkillInChat(skillId, { silent: isFilled })) return;
  if (!message) return;
  if (isFilled) {
    const typed = (document.getElementById("chatInput") as HTMLTextAreaElement | null)?.value ?? "";
    // The fill goes in front of what the input holds, after `withoutFill` has been applied to that
    // text.
    canvas?.setDraft(message.fill + withoutFill(typed));
    shell.showToast(message.notice);
  } else void shell.sendChatMessage(message.send, { skillId, mentions: [], videoModelId: "video-fast" });
}
