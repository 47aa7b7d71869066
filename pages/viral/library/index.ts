/*
 * Builds the library tab: it loads the templates when first opened, then draws the filters and a
 * growing list of cards. Filter choices, the number of cards shown and the loading state live in
 * the closure, and the markup is worked out from them afresh at each drawing. What happens to a
 * template that is used or taken apart is left to the caller, who also gets a way to add one to
 * the user's own.
 */
import type { TemplateLibrary, ViralTemplate } from "../../../common/records/viral";
import { HOOK_LABELS, MARKET_LABELS, VIDEO_TYPE_LABELS } from "../../../common/records/viral-names";
import { failureOf } from "../../../common/values";
import { dataOf } from "../../answer";
import { html, icon } from "../../html";
import { button, type Options, selectField, switches, textField } from "../controls";
import type { Tab, TemplateTaker, Workshop } from "../workshop";
import { cardMarkup, marketLabel, SOURCE_LABELS } from "./cards";
import { type DetailActions, openTemplateDetailModal } from "./detail";
import { filteredLibraryItems, type LibraryFilter, NO_FILTER } from "./filter";

const PAGE_SIZE = 24;
const LENGTHS = Object.entries({ short: "≤ 10 秒快节奏", medium: "11–20 秒常规", long: "> 20 秒深度测评" });

/** The built-in templates and the user's own, to be searched and handed on. */
export function createLibraryTab(
  workshop: Workshop,
  others: TemplateTaker & Pick<DetailActions, "deconstruct">,
) {
  const { bridge, render, toast, fail } = workshop;
  const filter = { ...NO_FILTER };
  let library: Omit<TemplateLibrary, "stats"> = { meta: {}, builtin: [], custom: [] };
  // "now" keeps a second load from starting beside the first. "done" is set after a failure too,
  // so opening the tab again does not retry; the reload button does.
  let loading: "never" | "now" | "done" = "never";
  let error = "";
  let shown = PAGE_SIZE;

  // The user's own come first, and stay in front as long as no search ranks the list.
  const all = () => [...library.custom, ...library.builtin];
  // Makes an action on a template into one on its id, which is what the card's buttons hand over.
  // An id that is no longer in the library does nothing.
  const withTemplate = (run: (template: ViralTemplate) => unknown) => (id: string) => {
    const template = all().find((one) => one.id === id);
    return template && run(template);
  };

  async function load() {
    if (loading === "now") return;
    [loading, error] = ["now", ""];
    try {
      // When this throws, the assignment does not take place and the library keeps what it held
      // before.
      library = await dataOf(bridge.viralStudio.loadLibrary(), "加载爆款库失败");
    } catch (failure) {
      error = failureOf(failure).message || "加载爆款库失败";
    }
    loading = "done";
    render();
  }

  const use = (template: ViralTemplate) =>
    others.applyTemplate(template, "参考脚本已带入，请填写你的商品信息");

  async function remove(id: string) {
    try {
      // The card goes only after the deletion has succeeded; a failure jumps to the catch and
      // leaves the list as it was.
      await dataOf(bridge.viralStudio.deleteCustom({ id }), "删除失败");
      library.custom = library.custom.filter((one) => one.id !== id);
      toast("已从私有库移除");
      render();
    } catch (failure) {
      fail(failure, "删除失败");
    }
  }

  function filtersMarkup() {
    const { markets: listed = [], categories = [] } = library.meta;
    // Before the library has loaded, and when it names no markets, the choice is filled from the
    // known labels.
    const markets = listed.length > 0 ? listed.map(({ code }) => code) : [...MARKET_LABELS.keys()];
    // Puts "all" at the head of the options, the value by which a filter lets everything through.
    const choice = (label: string, name: keyof LibraryFilter, every: string, options: Options) =>
      selectField(label, name, [["all", every], ...options], filter[name], true);
    // These counts cover the whole library, whatever the other filters leave over.
    const sources = Object.entries(SOURCE_LABELS).map(
      ([origin, label]) =>
        [origin, `${label} (${all().filter((one) => one.origin === origin).length})`] as const,
    );
    // The further filters stand open while one of them is set, so that a choice which narrows the
    // list is not hidden. Source and search have their own controls above and do not count.
    return html`<div class="viral-heading">
        ${switches("案例来源", "source", [["all", `全部 (${all().length})`], ...sources], filter.source, { filters: true })}
        <div class="search-field">${icon("search")}${textField("搜索案例", "query", filter.query, { bare: true, placeholder: "搜商品或场景，例如咖啡杯、通勤" })}</div>
      </div>
      <details class="viral-more"${Object.entries(filter).some(([name, value]) => name !== "source" && name !== "query" && value !== "all") ? " open" : ""}><summary>更多筛选</summary><div class="viral-fields">
        ${choice(
          "市场筛选",
          "market",
          `全部市场 (${markets.length})`,
          markets.map((code) => [code, marketLabel(code)]),
        )}
        ${choice(
          "品类筛选",
          "category",
          `全部品类 (${categories.length || 30})`,
          categories.map(({ id, label }) => [id, label || id]),
        )}
        ${choice("视频形态", "videoType", "全部形态", VIDEO_TYPE_LABELS)}
        ${choice("钩子类型", "hook", "全部钩子", HOOK_LABELS)}
        ${choice("时长", "duration", "全部时长", LENGTHS)}
      </div></details>`;
  }

  function listMarkup() {
    if (loading !== "done") return html`<div class="empty">正在加载案例…</div>`;
    if (error) return html`<div class="empty"><strong>${error}</strong>${button("重新加载", "reload")}</div>`;
    const found = filteredLibraryItems(all(), filter);
    if (found.length === 0)
      return html`<div class="empty">没有找到符合条件的爆款模板，试试放宽市场或关键词筛选。</div>`;
    const note = [`共匹配 ${found.length} 条结构化爆款模板`, library.meta.attribution]
      .filter(Boolean)
      .join(" · ");
    // With 50 matches the button is there at 24 and at 48 cards; the next click raises the limit
    // to 72, all are shown and the note takes its place.
    return html`<div class="viral-cards">${found.slice(0, shown).map((template) => cardMarkup(template, others.isTaking(template)))}</div>
      <p class="viral-end">${found.length > shown ? button(`加载更多（已显示 ${shown} / ${found.length} 条）`, "more") : note}</p>`;
  }

  // Makes the handler for one filter. It goes back to the first page, since a limit raised for the
  // former list means nothing for the new one.
  const narrowing = (name: string) => (value: string) => {
    Object.assign(filter, { [name]: value });
    shown = PAGE_SIZE;
  };

  const tab: Tab = {
    markup: () => html`${filtersMarkup()}${listMarkup()}`,
    opened: () => void (loading === "never" && load()),
    fields: Object.fromEntries(Object.keys(filter).map((name) => [name, narrowing(name)])),
    actions: {
      source: narrowing("source"),
      reload: load,
      more: () => (shown += PAGE_SIZE),
      detail: withTemplate((template) => openTemplateDetailModal(workshop, template, { ...others, use })),
      use: withTemplate(use),
      remove,
    },
  };
  return {
    ...tab,
    // A template whose id is already among the user's own replaces the old one and moves to the
    // front, so the id does not stand there twice.
    add(template: ViralTemplate) {
      library.custom = [template, ...library.custom.filter(({ id }) => id !== template.id)];
    },
  };
}
