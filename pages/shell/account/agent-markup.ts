/*
 * Builds the pane for outside agents as one HTML string, which the painting and binding code later
 * fills and wires. The ids written here are the link between them: that code looks elements up by
 * id and mostly assumes they exist, so an id changed here must change there too. No status is read
 * at this point, so badges start on a waiting text and many buttons start disabled or hidden until
 * the first status is painted. The small template functions insert their arguments unescaped and
 * are therefore given fixed texts, while project names are escaped where they are painted.
 */
import type { McpPermission } from "../../../common/channels/external-mcp";
import { icon } from "../markup";
import { SITE_NAME } from "./site-name";

/**
 * Drives both the header cells and the checkboxes of the grants table, so the two stay in step
 * when an entry is added or moved. The first part is the key that gets saved: ticking 读取 for
 * project `p` ends up as `grants.p.read = true`. The second part is the visible label and also
 * opens the aria-label by which a repaint finds the focused box again.
 */
export const EXTERNAL_MCP_PERMISSIONS: readonly [McpPermission, string][] = [
  ["read", "读取"],
  ["write", "写入"],
  ["generate", "生成"],
];

/**
 * The position lives in `aria-checked` alone, where `isOn` and `setOn` read and write it; there is
 * no checkbox behind it. Two more ids are derived from `id`: `externalMcpAllProjects` gives
 * `externalMcpAllProjectsLabel` and `externalMcpAllProjectsDesc`, and `paintAccess` rewrites the
 * latter. `mark` is inserted as finished HTML.
 */
const switchRow = (
  id: string,
  label: string,
  note: string,
  on: boolean,
  mark = "",
) => `<div class="setting-row">
    <div><strong id="${id}Label">${label}</strong>${mark}<small id="${id}Desc">${note}</small></div>
    <button class="switch" type="button" role="switch" id="${id}" aria-checked="${on}" aria-labelledby="${id}Label" aria-describedby="${id}Desc"></button>
  </div>`;

/**
 * The waiting text stays until `mark` replaces both text and class. The tests take its
 * disappearance from `externalMcpStatus` as the sign that the first read has ended.
 */
const statusMark = (id: string) => `<span class="badge" id="${id}">读取中…</span>`;

/**
 * Read-only instead of disabled, so that the text can still be selected: a click selects all of
 * it, which is the way out when the clipboard refuses. An emptied value brings the placeholder
 * back.
 */
const instruction = (id: string, label: string, placeholder: string) =>
  `<textarea class="input instruction" id="${id}" rows="3" readonly aria-label="${label}" placeholder="${placeholder}"></textarea>`;

/**
 * Rendered empty in advance because a live region announces changes to its content. Later only the
 * text and `data-tone` change, and a step's `line` decides which report is used.
 */
const report = (id: string) => `<p class="report" id="${id}" role="status" aria-live="polite"></p>`;

/** The controls of the service for outside agents; their state comes from the service alone. */
export const agentPaneMarkup = (): string => `
  <section class="card account-card" aria-label="本机连接">
    ${switchRow(
      "externalMcpLocal",
      "允许本机 Agent 连接",
      "开启本机 MCP 服务后，Claude Code、Cursor、WorkBuddy 等工具可连接 Kelvo Design。",
      false,
      statusMark("externalMcpStatus"),
    )}
    <div class="input-row">
      <code class="address" id="externalMcpAddress">http://127.0.0.1:17680/mcp</code>
      <label class="port">端口<input class="input" id="externalMcpPort" type="number" min="1024" max="65535" step="1" value="17680" aria-label="本地 MCP 端口" /></label>
      <button class="button" type="button" id="externalMcpPortApply" hidden>应用端口</button>
    </div>
    <div class="button-row">
      <button class="button small" type="button" id="externalMcpCopyConfig" disabled>复制 JSON 配置</button>
      <button class="button small" type="button" id="externalMcpRotate" disabled>重置令牌</button>
    </div>
  </section>

  <section class="card account-card" aria-labelledby="externalMcpPromptTitle">
    <header><h3 id="externalMcpPromptTitle">本机接入指令</h3><button class="button primary small" type="button" id="externalMcpCopyPrompt">开启并复制指令</button></header>
    ${instruction("externalMcpPrompt", "本机 Agent 接入指令", "允许本机 Agent 连接后，在这里显示接入指令。")}
    <p class="field-hint">接入指令包含本机令牌，请勿公开分享。只把指令交给受信任的 Agent，并通过画布权限管理访问范围。</p>
  </section>

  <section class="card account-card" aria-labelledby="externalMcpCloudTitle">
    <header><h3 id="externalMcpCloudTitle">云电脑 Agent 接入</h3>${statusMark("externalMcpCloudStatus")}</header>
    <p class="field-hint">登录后可通过 ${SITE_NAME} 获取当前账号与设备的专属地址。云电脑访问期间，请保持 Kelvo Design 打开。</p>
    <div class="button-row">
      <button class="button primary small" type="button" id="externalMcpCloudStart" disabled>生成并复制云端指令</button>
      <button class="button small" type="button" id="externalMcpCloudStop" hidden>断开云端</button>
    </div>
    <code class="address" id="externalMcpCloudUrl" hidden></code>
    ${instruction("externalMcpCloudPrompt", "给云电脑 Agent 的接入指令", "生成后，在这里显示给云电脑 Agent 的接入指令。")}
    <div class="button-row">
      <button class="button small" type="button" id="externalMcpCloudCopy" hidden disabled>复制自定义接入指令</button>
      <button class="button small" type="button" id="externalMcpCloudToken" disabled>复制云端令牌</button>
      <button class="button small" type="button" id="externalMcpCloudRotate" disabled>重置云端令牌</button>
    </div>
    <p class="field-hint">云端 Agent 使用下方画布权限。请将令牌填入 Agent 的连接器凭据设置。</p>
    ${report("externalMcpCloudReport")}
    <details class="more" id="externalMcpLegacy" hidden><summary>绑定旧画布</summary>
      <p class="field-hint">早期未绑定账号的画布保留在本机。确认归属后，云端 Agent 才能按当前账号的权限访问。</p>
      <div class="input-row">
        <select class="input" id="externalMcpLegacyList" aria-label="选择旧画布"></select>
        <button class="button" type="button" id="externalMcpClaim" disabled>绑定当前账号</button>
      </div>
    </details>
    <details class="more" id="externalMcpCustom"><summary>使用自定义中转地址</summary>
      <div class="input-row">
        <input class="input" id="externalMcpCloudAddress" type="url" placeholder="https://agent.example.com/mcp/cloud" aria-label="云端 MCP 地址" spellcheck="false" autocomplete="off" />
        <button class="button" type="button" id="externalMcpCloudSave" disabled>保存地址</button>
      </div>
      <p class="field-hint">将 /mcp/cloud 转发到上方本机端口，保留鉴权头，并使用本机地址作为 Host。</p>
    </details>
  </section>

  <section class="card account-card" aria-label="画布权限">
    ${switchRow("externalMcpAllProjects", "允许访问全部画布", "读取中…", true)}
    <div id="externalMcpGrants" hidden>
      <p class="field-hint">请为每个项目选择要向云端 Agent 开放的权限。</p>
      <div class="grants" id="externalMcpGrantsTable" tabindex="0" role="region" aria-label="项目权限"></div>
    </div>
  </section>

  <section class="card account-card" aria-labelledby="externalMcpOutputTitle">
    <header><h3 id="externalMcpOutputTitle">生成与导出</h3></header>
    ${switchRow(
      "externalMcpApproval",
      "外部 Agent 提交视频前确认",
      "开启后，Kelvo Design 会在外部 Agent 提交视频生成前请你确认。",
      true,
    )}
    <div class="setting-row">
      <div><strong>素材导出目录</strong><small id="externalMcpExport">未选择</small></div>
      <div class="button-row">
        <button class="button small" type="button" id="externalMcpExportPick">选择目录</button>
        <button class="button small" type="button" id="externalMcpExportClear" aria-label="清除导出目录" disabled>清除</button>
      </div>
    </div>
  </section>
  <div class="agent-report">
    ${report("externalMcpReport")}
    <button class="button small" type="button" id="externalMcpReload" hidden>${icon("refresh")}重新读取</button>
  </div>`;
