import type { McpPreferences } from "../../common/channels/external-mcp";
import type { Host } from "../../host";
import { oneLine } from "../connectors/outside-text";
import type { MainWindow } from "../shell/main-window";
import type { VideoApproval } from "./types";

const ANSWER_LIMIT = 120_000;
const MAX_PROMPT = 1500;
const APPROVE = 1;

export interface VideoApprovalOptions {
  dialogs: Pick<Host["dialogs"], "message">;
  mainWindow: Pick<MainWindow, "get" | "show">;
  getPreferences(): McpPreferences;
}

/** The agent chose these words: they must not pass for the question's own. */
const named = (text: string) => oneLine(text.replace(/[「」]/g, " "), 80);

/** Videos are dear: before an agent has one made, the user sees which and says yes. Silence is a no. */
export function createVideoApproval({ dialogs, mainWindow, getPreferences }: VideoApprovalOptions) {
  let reviewingVideo = false;

  return async ({ projectName, title, seconds, model, prompt, late }: VideoApproval): Promise<boolean> => {
    if (getPreferences().requireVideoApproval === false) return true;
    const window = mainWindow.get();
    if (reviewingVideo || !(Number.isFinite(seconds) && seconds > 0) || !window || window.closed)
      return false;
    reviewingVideo = true;
    // A line of its own could read as the question.
    const wish = oneLine(prompt, MAX_PROMPT);
    try {
      mainWindow.show();
      const pressed = await dialogs.message({
        window,
        type: "warning",
        title: "确认外部 Agent 生成视频",
        message: `允许生成「${named(title) || "视频"}」并使用账户视频额度吗？`,
        detail: [
          `项目 ${named(projectName)}`,
          `模型 ${model} · ${seconds} 秒`,
          ...(late ? [`同样的视频「${named(late)}」已经付过费，还没出片，确认后会再付一次费`] : []),
          ...(wish ? [`提示词：${wish}`] : []),
        ].join("\n\n"),
        buttons: ["取消", "确认生成"],
        defaultId: 0,
        cancelId: 0,
        signal: AbortSignal.timeout(ANSWER_LIMIT),
      });
      return pressed === APPROVE;
    } finally {
      reviewingVideo = false;
    }
  };
}
