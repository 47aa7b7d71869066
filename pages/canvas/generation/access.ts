import type { Canvas } from "../core/canvas";

/** Whether the user is signed in and has a key; whoever lacks one has been led to it. */
export async function hasModelAccess(canvas: Canvas): Promise<boolean> {
  const { ui } = canvas;
  if ((await ui.requireModelLogin?.()) === false) return false;
  // Its keys may have changed since the last time.
  const config = await canvas.syncGenerationLimit();
  if (config?.hasKey) return true;
  canvas.toast("还没有配置 mirabo API Key，先在模型中心填入", "alert");
  void ui.openModelCenter?.(true);
  return false;
}
