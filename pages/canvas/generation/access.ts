import type { Canvas } from "../core/canvas";

const NO_KEY = "还没有配置 mirabo API Key，先在模型中心填入";

/** Whether the user is signed in and has a key; whoever lacks one has been led to it. */
export async function hasModelAccess(canvas: Canvas, noKey = NO_KEY): Promise<boolean> {
  const { ui } = canvas;
  if (!(await ui.requireModelLogin())) return false;
  // Its keys may have changed since the last time.
  if ((await canvas.syncGenerationLimit())?.hasKey) return true;
  // Whoever has just signed in may be faster than the account's key.
  await canvas.bridge?.points.ensureKey().catch(() => undefined);
  if ((await canvas.syncGenerationLimit())?.hasKey) return true;
  canvas.toast(noKey, "alert");
  void ui.openModelCenter(true);
  return false;
}

const BUCKETS = { image: "images", video: "videoSeconds", audio: "tokens" } as const;

/** What lands in a canvas that cannot be written is paid for, and gone with the window; its user has been told. */
export async function keepsResults(canvas: Canvas, project: string): Promise<boolean> {
  const isKept = await canvas.flushProjectSaveFor(project, "manual");
  const { failure } = canvas.autosave;
  if (isKept || !failure) return true;
  canvas.toast(
    failure.code === "PROJECT_OWNER_DENIED"
      ? "这张画布属于另一个账号，结果会丢：换回原账号，或把内容复制到新画布再生成"
      : `没有提交：画布没能保存，结果会丢（${failure.message || "检查磁盘空间和权限后重试"}）`,
    "alert",
  );
  return false;
}

/**
 * Signed in, with a key, enough quota and a canvas that is as it looks here; whoever lacks one has been told. The work
 * names its project, for another may be shown by now.
 */
export async function mayPay(
  canvas: Canvas,
  type: keyof typeof BUCKETS,
  project: string,
  noKey?: string,
): Promise<boolean> {
  if (!(await hasModelAccess(canvas, noKey)) || !(await canvas.ui.requireQuota(BUCKETS[type]))) return false;
  const name = canvas.resolveProjectName(project);
  if (!(await keepsResults(canvas, project))) return false;
  if (canvas.resolveProjectName(project) === name) return true;
  // The save went into a copy: what looks unmade here may be made, or on its way, in the other window.
  canvas.toast("没有提交：另一个窗口里可能已经在生成，先去看看；确实要再生成就再点一次", "alert");
  return false;
}
