/*
 * Shows a short usage guide in the shell's dialog. The list is fixed text, built once at
 * installation and reused on each opening.
 */
import { modalTitle } from "../markup";
import type { Shell } from "../shell";

const TIPS = [
  [
    "文件夹与画布",
    "点击侧边栏「+」添加真实本地文件夹，再在文件夹里直接新建画布。支持拖拽画布跨文件夹整理，移除文件夹不会删除硬盘文件。",
  ],
  [
    "项目大脑与素材联动",
    "在文件夹设定中编辑 KELVO.md 上下文，文件夹内所有画布的 Agent 都会自动读取；输入 @ 可直接引用文件夹图片与文档。",
  ],
  [
    "一键归档交付与快捷键",
    "画布顶栏点击「归档交付」可将成片、表格 CSV、文稿 MD 整洁输出到项目目录；V 选择、H 平移、Shift+1 适应视图。",
  ],
];

export function installTutorial(shell: Shell): void {
  // The zero is a fixed prefix, so numbers run 01, 02, 03; a tenth tip would read 010.
  const tips = TIPS.map(
    ([heading, text], index) =>
      `<li><span class="tip-number">0${index + 1}</span><div><h3>${heading}</h3><p>${text}</p></div></li>`,
  );
  Object.assign(shell, {
    openTutorialModal() {
      shell.openModal(
        `${modalTitle("使用指南", "book")}<ol class="tips">${tips.join("")}</ol>` +
          `<div class="modal-actions"><button class="button primary" type="button" data-close-modal data-autofocus>开始体验</button></div>`,
      );
    },
  } satisfies Partial<Shell>);
}
