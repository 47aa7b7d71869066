/*
 * Builds the HTML of the dialog in which a scheduled task is created or edited. Small helpers draw
 * the labelled controls, and editorMarkup joins them into one form, with the project names and
 * recipients that the caller passes in. No stored settings are written into it: the controls get
 * their values afterwards, through their names. Those names and the data attributes are what the
 * code for filling, reading and login checks looks up, so changing one here means changing it
 * there too.
 */
import { PLATFORM_CONFIG, PLATFORM_ORDER } from "../../common/platforms";
import { BOT_NAMES } from "../../common/records/chat-bots";
import {
  MODES,
  modesBy,
  type NotifyChannel,
  REPEATING,
  type ScheduleSpec,
  WEEKDAY_NAMES,
} from "../../common/records/schedules";
import { cancelButton } from "../shell/dialog-parts";
import { escapeHtml, icon, modalTitle } from "../shell/markup";
import { keyOfChannel } from "./editor-delivery";
import { CREDITS } from "./tasks";

/**
 * Values and labels go in unescaped, so this is for the fixed choices of the program and not for
 * names that a user typed. The first entry is the one selected until the form is filled. Keys that
 * look like whole numbers, such as the retry counts, are listed in ascending order however they
 * are written.
 */
const options = (choices: Record<string, string>) =>
  Object.entries(choices)
    .map(([value, label]) => `<option value="${value}">${label}</option>`)
    .join("");

/**
 * The attributes are inserted as raw markup, here and in the two helpers below, so they must be
 * well-formed and already escaped.
 */
const select = (name: string, label: string, choices: Record<string, string>, attributes = "") =>
  `<label class="field"><span>${label}</span><select class="input" name="${name}" ${attributes}>${options(choices)}</select></label>`;

const input = (name: string, label: string, attributes: string) =>
  `<label class="field"><span>${label}</span><input class="input" name="${name}" autocomplete="off" ${attributes} /></label>`;

/**
 * Without a value attribute a checkbox has the value "on", so single switches are read through
 * checked. Boxes that share a name, like the platforms, need their own value to be told apart.
 */
const check = (name: string, label: string, attributes = "") =>
  `<label class="check"><input type="checkbox" name="${name}" ${attributes} /><span>${label}</span></label>`;

/**
 * Built once when the module loads, since the platforms do not depend on the task. Each badge
 * starts as unconfirmed and carries the platform's id in data-login-state, by which the login
 * controls find it and replace its words; data-login tells them which platform's page to open.
 */
const platforms = PLATFORM_ORDER.map(
  (id) => `<div class="schedule-platform">${check("platform", PLATFORM_CONFIG[id].name, `value="${id}"`)}
    <span class="badge" data-login-state="${id}">未确认</span><button class="button small quiet" type="button" data-login="${id}">去登录</button></div>`,
).join("");

/**
 * The value is the same key that deliveryFields compares when it ticks the boxes, so both must
 * come from keyOfChannel. An empty target would leave the label blank and is therefore named as
 * the default recipient.
 */
const recipient = (one: NotifyChannel) =>
  `<label class="choice"><input type="checkbox" name="chat" value="${escapeHtml(keyOfChannel(one))}" />${BOT_NAMES[one.channel]} · ${escapeHtml(one.targetKey || "默认接收人")}</label>`;

/**
 * Pairs each mode with its display name, in the order of MODES, as select expects its choices.
 */
const modes = Object.fromEntries(MODES.map((mode) => [mode, REPEATING[mode].name]));
/**
 * Writes the name of the deciding control, then the values that concern this block. It is the same
 * form as the attributes written out by hand below: "confirmPolicy auto-budget ask" names two of
 * the three policies and leaves out skip-paid. Taking the modes from modesBy keeps the form in
 * step with the schedule rules when a mode gains or loses a field.
 */
const when = (field: keyof ScheduleSpec) => `data-when="mode ${modesBy(field).join(" ")}"`;
/**
 * Sets only the order of the boxes. Each number stays the index into WEEKDAY_NAMES and the value
 * of its box, so putting 0 last changes nothing in what is stored.
 */
const WEEK = [1, 2, 3, 4, 5, 6, 0];

/**
 * Whether the task exists changes only the title and the submit button. The recipients must
 * already contain those that the task names, because filling ticks existing boxes and adds none.
 * Blocks start hidden to suit the first choices: new-project comes first, so the project list is
 * hidden, while auto-budget comes first, so the credit limit shows. With novalidate the browser
 * does not hold back a submit over min, max or type, so the reader of the form has to check
 * ranges. Marks like {{date}} have no dollar sign and therefore stay in the text as written.
 */
export const editorMarkup = (
  exists: boolean,
  projects: string[],
  recipients: NotifyChannel[],
) => `${modalTitle(exists ? "编辑定时任务" : "新建定时任务", "calendar")}
<form class="modal-form schedule-editor" novalidate>
  ${input("name", "任务名称", `maxlength="60" placeholder="例如：每日早报配图" data-autofocus`)}
  <label class="field"><span>要 Agent 做什么</span>
    <textarea class="input" name="prompt" rows="4" maxlength="8000" placeholder="像在对话里那样写。可以用 {{date}}、{{time}}、{{weekday}} 代表执行那一刻。"></textarea></label>

  <fieldset class="schedule-group" data-times>
    <legend>什么时候</legend>
    <div class="schedule-words"><input class="input" name="words" maxlength="200" autocomplete="off" aria-label="用一句话说时间" placeholder="用一句话说，例如：每周一早上九点" />
      <button class="button" type="button" data-read-words>填入</button></div>
    <div class="schedule-row">
      ${select("mode", "重复", modes)}
      <div ${when("dayOfMonth")} hidden>${input("dayOfMonth", "几号", `type="number" min="1" max="31"`)}</div>
      <div ${when("time")}>${input("time", "时间", `type="time"`)}</div>
      <div ${when("intervalMinutes")} hidden>${input("intervalMinutes", "间隔（分钟）", `type="number" min="1" max="43200"`)}</div>
      <div ${when("runAt")} hidden>${input("runAt", "日期与时间", `type="datetime-local"`)}</div>
      <div ${when("cron")} hidden>${input("cron", "表达式", `maxlength="100" spellcheck="false"`)}</div>
    </div>
    <div class="choices" ${when("weekdays")} role="group" aria-label="星期" hidden>${WEEK.map(
      (day) =>
        `<label class="choice"><input type="checkbox" name="weekday" value="${day}" />${WEEKDAY_NAMES[day]}</label>`,
    ).join("")}</div>
    <p class="field-hint" data-preview role="status"></p>
  </fieldset>

  <fieldset class="schedule-group">
    <legend>画在哪里，花多少</legend>
    <div class="schedule-row">
      ${select("canvasMode", "结果放进", { "new-project": "每次新建一个项目", "existing-project": "指定的项目", none: "不使用画布" })}
      <div data-when="canvasMode existing-project" hidden><label class="field"><span>项目</span><select class="input" name="targetProject"><option value="">请选择</option>${projects
        .map((name) => `<option>${escapeHtml(name)}</option>`)
        .join("")}</select></label></div>
      ${select("confirmPolicy", "付费工具", { "auto-budget": "预算内自动使用", "skip-paid": "不使用", ask: "每次先问我" })}
      <div data-when="confirmPolicy auto-budget ask">${input("maxCredits", "每次执行的积分上限", `type="number" min="0" max="10000" step="1"`)}</div>
    </div>
    <p class="field-hint" data-when="confirmPolicy auto-budget ask">${CREDITS}</p>
    <label class="check" data-when="confirmPolicy auto-budget ask"><input type="checkbox" name="autoRenderVideo" /><span>有视频镜头时自动生成并拼成一部（积分上限要够付全部镜头）</span></label>
    <div data-when="autoRenderVideo true" hidden>${check("autoExtractVoices", "后面的镜头沿用第一个镜头的角色音色（多一次转写）")}</div>
  </fieldset>

  <fieldset class="schedule-group">
    <legend>发到哪里</legend>
    ${check("publishEnabled", "做好后把成片或图片自动发到平台")}
    <div class="schedule-hook" data-when="publishEnabled true" hidden>
      <div class="schedule-row">
        ${select("profileId", "账号空间", { "": "执行时正在使用的空间" }, "data-listed-later")}
        ${select("submitMode", "怎么提交", { preview: "只填好，不发布", draft: "存为草稿", direct: "直接发布，不再问我" })}
        <button class="button" type="button" data-check-logins>${icon("refresh")}检查登录</button>
      </div>
      <div class="schedule-platforms" role="group" aria-label="平台">${platforms}</div>
      <div class="schedule-row">
        ${input("titleTemplate", "标题", `maxlength="120" placeholder="留空由模型来写，可用 {{date}}"`)}
        ${input("tags", "话题（用空格分开）", `placeholder="留空由模型来写"`)}
      </div>
      <label class="field"><span>正文</span><textarea class="input" name="contentTemplate" rows="2" maxlength="1500" placeholder="留空由模型来写"></textarea></label>
      ${check("aiGenerated", "声明内容由 AI 生成")}
    </div>
  </fieldset>

  <fieldset class="schedule-group">
    <legend>怎么通知</legend>
    <div class="schedule-row">
      ${select("desktop", "桌面通知", { all: "每次完成都通知", error: "只在失败时通知", none: "不通知" })}
      <label class="check schedule-check"><input type="checkbox" name="webhookEnabled" /><span>推送到飞书、钉钉或企业微信群</span></label>
    </div>
    <div class="schedule-hook" data-when="webhookEnabled true" hidden>
      <div class="schedule-row">
        ${select("webhookType", "群机器人", { auto: "按地址识别", feishu: "飞书", dingtalk: "钉钉", wecom: "企业微信", custom: "自定义" })}
        ${input("webhookUrl", "Webhook 地址", `type="url" inputmode="url" spellcheck="false" placeholder="https://"`)}
        ${input("webhookSecret", "签名密钥（没有就留空）", `type="password" spellcheck="false"`)}
      </div>
      <button class="button small" type="button" data-test-webhook>${icon("bell")}发送测试消息</button>
    </div>
    ${check("autoNotifyConnected", "通过已连接的微信或 QQ 提醒我")}
    <div class="choices" role="group" aria-label="通知这些接收人">${recipients.map(recipient).join("")}</div>
  </fieldset>

  <details class="schedule-more"><summary>更多设置</summary>
    <div class="schedule-row">
      <label class="check schedule-check"><input type="checkbox" name="misfirePolicy" /><span>到点时程序没开，24 小时内打开后补做一次</span></label>
      ${select("retryCount", "失败后", { 0: "不重试", 1: "5 分钟后重试一次", 2: "最多重试两次" })}
    </div>
  </details>

  <p class="notice danger" data-problem role="alert" hidden></p>
  <div class="modal-actions">${cancelButton}<button class="button primary" type="submit">${exists ? "保存" : "创建任务"}</button></div>
</form>`;
