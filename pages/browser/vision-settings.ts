/*
 * Builds and runs the dialog for the vision model settings, with a card below the form that
 * connects or disconnects the Playwright connector. The stored configuration is read first and
 * turned into markup; the form is then sent as a whole on submit, and the dialog closes only when
 * saving succeeded. The mode chosen by the radio buttons decides which section is visible and
 * whether the browser validates the fields. The connector card works apart from the form: it reads
 * the connector's state again after each switch and draws itself from that.
 */
import {
  DEFAULT_VISION_CONFIG,
  type MaskedVisionConfig,
  type VisionPatch,
} from "../../common/records/browser";
import { failureOf } from "../../common/values";
import { cancelButton, closeDialog } from "../shell/dialog-parts";
import { escapeHtml, modalTitle } from "../shell/markup";
import { complain, ignore, type Pane, succeeded } from "./context";
import { option, part } from "./parts";

/**
 * The keys are the values that the form submits and the configuration holds; only the texts on the
 * right may be reworded freely.
 */
const GATEWAY_MODELS = {
  "gemini-4-neon": "Gemini 4 Neon（推荐 · 速度快）",
  "gemini-4-hydrogen": "Gemini 4 Hydrogen（复杂页面高精度）",
  "qwen3.8-omni-flash": "Qwen 3.8 Omni Flash（轻量多模态）",
};
const FAMILIES = {
  gemini: "gemini（Gemini 系列）",
  "doubao-seed": "doubao-seed（豆包 Seed 系列）",
  "doubao-vision": "doubao-vision（豆包视觉旧版）",
  "qwen3-vl": "qwen3-vl（Qwen3-VL 系列）",
  "qwen3.6": "qwen3.6（Qwen 3.5 / 3.6 系列）",
  qwen4: "qwen4（Qwen 4 系列）",
  "vlm-ui-tars-doubao": "vlm-ui-tars-doubao（UI-TARS 豆包微调）",
  "glm-v": "glm-v（智谱 GLM-V 系列）",
  "gpt-5": "gpt-5（GPT-5 系列）",
  "gpt-6": "gpt-6（GPT-6 系列）",
};
const CONNECTOR = { id: "playwright" };

const field = (label: string, control: string) =>
  `<label class="field"><span>${escapeHtml(label)}</span>${control}</label>`;
const select = (name: string, choices: Record<string, string>, chosen: string) =>
  `<select class="input" name="${name}">${Object.entries(choices)
    .map(([value, label]) => option(value, label, value === chosen))
    .join("")}</select>`;
/**
 * Only `value` is escaped. The placeholder goes into the markup as it stands, so it has to be a
 * fixed text without quotation marks.
 */
const input = (name: string, type: string, value: string, placeholder: string) =>
  `<input class="input" name="${name}" type="${type}" autocomplete="off" spellcheck="false" value="${escapeHtml(value)}" placeholder="${placeholder}" />`;

function markupOf(config: MaskedVisionConfig): string {
  const mode = (value: string, label: string) =>
    `<label class="choice"><input type="radio" name="mode" value="${value}"${config.mode === value ? " checked" : ""} />${label}</label>`;
  // The key field is always drawn empty, also when a key is stored. The label shows the masked
  // form and tells the user that leaving the field empty keeps the key.
  const keyLabel = config.hasApiKey ? `API Key（已保存：${config.apiKeyMasked}，留空则保持不变）` : "API Key";
  const keyHint = config.hasApiKey ? "已加密保存，留空保持原 Key" : "填入 sk-… 或服务商 Key";
  return `${modalTitle("内置浏览器 · Vizdrive 视觉模型设置", "settings")}
    <p>默认自动复用你已登录的 Kelvo 网关 Key（推荐 <code>gemini-4-neon</code>）。如需使用自己的视觉模型接口，可切换为自定义模式（API Key 加密保存在本地）。</p>
    <form class="modal-form">
      <div class="choices">${mode("gateway", "默认复用当前网关")}${mode("custom", "自定义视觉模型")}</div>
      <div data-part="gateway">${field("网关视觉模型", select("gatewayModel", GATEWAY_MODELS, config.gatewayModel))}</div>
      <div class="browser-stack" data-part="custom">
        ${field("Base URL（OpenAI 兼容，含 /v1）", input("customBaseUrl", "url", config.customBaseUrl, "例如 https://models.example.com/api/v3"))}
        ${field("模型名称", input("customModel", "text", config.customModel, "例如 doubao-seed-2-1-turbo-260628 / qwen3-vl-plus"))}
        ${field("视觉坐标族", select("customFamily", FAMILIES, config.customFamily))}
        ${field(keyLabel, input("apiKey", "password", "", keyHint))}
      </div>
      <div class="modal-actions">${cancelButton}<button class="button primary" type="submit">保存设置</button></div>
    </form>
    <div class="card browser-card">
      <div class="browser-row"><strong>Playwright MCP 连接器（后台长表单 / 无障碍树）</strong><span class="badge" data-part="status">读取中…</span></div>
      <p class="field-hint" data-part="about">已预置微软官方 @playwright/mcp 无障碍树浏览器自动化服务，点击连接即可秒连，适合高速精准填写多字段长表单与上传文件。</p>
      <button class="button" type="button" data-part="switch" disabled>检查状态中…</button>
      <p class="field-error" data-part="error" role="alert" hidden></p>
    </div>`;
}

/** The switch acts at once, whatever becomes of the settings above it. */
function bindConnector(pane: Pane, dialog: HTMLElement) {
  const { connectors } = pane.desktop;
  const [status, control] = [part(dialog, "status"), part<HTMLButtonElement>(dialog, "switch")];
  const showError = (textContent = "") =>
    Object.assign(part(dialog, "error"), { textContent, hidden: !textContent });
  // Set by `paintPlaywright` alone and read by the click handler to decide between connecting and
  // disconnecting.
  let connected = false;

  async function paintPlaywright(failure = "") {
    // A failed listing is treated like one without the connector: `row` is undefined, the status
    // reads "未注册" and the button stays disabled.
    const listed = await connectors.list().catch(ignore);
    const row = listed?.ok ? listed.data.find(({ id }) => id === CONNECTOR.id) : undefined;
    connected = row?.state === "connected";
    const found = row?.installed ? "已检测到 Node.js · 未连接" : "未检测到 Node.js";
    status.textContent = connected ? `已连接 · ${row?.toolCount ?? 0} 个工具` : row ? found : "未注册";
    status.classList.toggle("accent", connected);
    control.textContent = row ? `${connected ? "断开" : "连接"} Playwright MCP` : "连接器未就绪";
    control.disabled = !row;
    if (row?.hint) part(dialog, "about").textContent = row.hint;
    // An error that the connector reports about itself goes before the one from the last click;
    // with neither, the line is hidden.
    showError(row?.error || failure);
  }

  control.addEventListener("click", async () => {
    // Blocks a second click while the request runs. The repaint at the end sets the text and the
    // disabled state again from the connector's new state.
    Object.assign(control, { disabled: true, textContent: connected ? "断开中…" : "连接中…" });
    showError();
    let failure = "";
    try {
      const answer = await (connected ? connectors.disconnect(CONNECTOR) : connectors.connect(CONNECTOR));
      // `connected` still holds the state from before the click, because only the repaint changes
      // it; true here means that the connector has just been disconnected.
      if (answer.ok) pane.shell.showToast(connected ? "已断开 Playwright MCP" : "Playwright MCP 已连接");
      else {
        failure = answer.error || "连接失败";
        complain(pane, answer.error || "操作失败");
      }
    } catch (error) {
      failure = failureOf(error).message || "连接异常";
    }
    // Runs after success, refusal and exception alike, so the card shows the state as listed and
    // not the one hoped for.
    await paintPlaywright(failure);
  });
  void paintPlaywright();
}

export async function openVisionSettingsModal(pane: Pane) {
  const { browser, shell } = pane;
  const read = await browser.getConfig().catch(ignore);
  // When the configuration cannot be read, the dialog still opens, with the default values and no
  // stored key.
  const config = read?.ok ? read.data : { ...DEFAULT_VISION_CONFIG, hasApiKey: false, apiKeyMasked: "" };
  const dialog = shell.openModal(markupOf(config));
  if (!dialog) return;
  const form = dialog.querySelector("form")!;
  // The hidden section's fields are sent too, so that a change of mode loses nothing.
  const values = () => Object.fromEntries(new FormData(form)) as VisionPatch;
  // Runs once before the first change, since the markup hides neither section. For example, an
  // unfinished address in the hidden custom section would otherwise stop the gateway mode from
  // being saved.
  const showSection = () => {
    for (const mode of ["gateway", "custom"]) part(dialog, mode).hidden = values().mode !== mode;
    // A field that nobody sees must not refuse the form.
    form.noValidate = values().mode !== "custom";
  };

  showSection();
  // Change events bubble, so one listener on the form hears the radio buttons and all other
  // fields.
  form.addEventListener("change", showSection);
  form.addEventListener("submit", async (event) => {
    event.preventDefault();
    // A failed save leaves the dialog open with everything the user has typed.
    if (!(await succeeded(pane, browser.saveConfig(values()), "保存失败"))) return;
    closeDialog(shell, dialog);
    shell.showToast("内置浏览器视觉模型设置已保存");
  });
  bindConnector(pane, dialog);
}
