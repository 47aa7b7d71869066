/*
 * Draws grouped shortcuts to platform sites and sends the browser pane to the one that is pressed.
 * Publishing and shop addresses come from the pane's platform table, the browsing ones from the
 * fixed home addresses. Each row carries its address in `data-shortcut`, from which the press
 * handler reads it.
 */
import { SITE_HOME_URLS as HOME, type PlatformTable } from "../../common/platforms";
import { choiceMarkup, onPress } from "../shell/dialog-parts";
import { icon } from "../shell/markup";
import { ignore, type Pane, platformsOf } from "./context";
import { button } from "./parts";

/**
 * The address may be undefined, where the platform table has none.
 */
type Shortcut = [name: string, description: string, address: string | undefined];

/**
 * The keys are the headings, shown in the order written here. `explore` is joined straight to the
 * home address, which therefore has to end in a slash.
 */
const shortcutGroups = ({
  xiaohongshu,
  douyin,
  kuaishou,
  shipinhao,
}: PlatformTable): Record<string, Shortcut[]> => ({
  创作者发布与登录: [
    ["小红书创作服务平台", "视频/图文笔记发布、数据看板", xiaohongshu.publishVideoUrl],
    ["抖音创作者中心", "短视频/图文发布、作品管理", douyin.publishVideoUrl],
    ["快手创作者服务平台", "快手视频/图文发布、热点与数据分析", kuaishou.publishVideoUrl],
    ["微信视频号助手", "扫码登录发布视频号动态、直播与数据管理", shipinhao.publishVideoUrl],
  ],
  达人带货与选品后台: [
    ["快手小店 / 达人带货工作台", "快手带货达人/小店登录、订单与带货管理", kuaishou.commerceUrl],
    ["快分销选品广场（快手带货）", "快手达人选品挂车、CPS 佣金推广", kuaishou.commerceSelectionUrl],
    ["微信小店带货助手（视频号达人）", "视频号达人带货选品、佣金与订单管理", shipinhao.commerceUrl],
    ["微信小店商家后台", "微信小店店铺与商品管理后台", shipinhao.commerceShopUrl],
    ["抖音精选联盟 / 巨量百应", "抖音达人带货选品与商品橱窗", douyin.commerceUrl],
  ],
  热点刷片与商品调研: [
    ["快手网页版", "刷快手热门带货短视频与评论调研", HOME.kuaishou],
    ["小红书首页发现", "热点笔记与对标爆款参考", `${HOME.xiaohongshu}explore`],
    ["抖音网页版", "刷热点视频与评论区调研", HOME.douyin],
    ["B站创作首页", "UP 主视频灵感与长视频参考", HOME.bilibili],
    ["淘宝精选商品", "带货选品与详情页参考", HOME.taobao],
  ],
});

export function renderPlatformsSubnav(pane: Pane, screen: HTMLElement) {
  // The default turns a missing address into an empty value, so the row is still drawn.
  const row = ([name, note, value = ""]: Shortcut) =>
    choiceMarkup({ attribute: "data-shortcut", value, lead: icon("globe"), name, note });
  screen.innerHTML =
    Object.entries(shortcutGroups(platformsOf(pane)))
      .map(
        ([title, rows]) => `<h4>${title}</h4><div class="browser-shortcuts">${rows.map(row).join("")}</div>`,
      )
      .join("") +
    button("打开发布作品工作台", 'data-subnav="publish"', "primary") +
    button("多账号扫码登录", 'data-subnav="profiles"', "");
  // A rejected navigation is swallowed; the row itself reports nothing.
  onPress(screen, "data-shortcut", (url) => pane.browser.navigate({ url }).catch(ignore));
}
