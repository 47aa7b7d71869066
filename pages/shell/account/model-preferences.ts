/*
 * Shows a dialog in which the user ticks the models that the lists should offer, and keeps the
 * choice as a set of hidden ids. The boxes are drawn once from state.hiddenModelIds; after that
 * each change runs the other way, from the box into the set and from there to persistHiddenModels.
 * Nothing waits for a save, so the closing button only closes. The opener is attached to
 * shell.replica, which has to exist when the installer runs.
 */
import { isInternalModel } from "../../../common/models/catalogue-rules";
import { escapeHtml, icon, modalTitle } from "../markup";
import { persistHiddenModels } from "../preferences";
import type { Shell } from "../shell";

/** Which models the lists show. Nodes that use a hidden one go on using it. */
export function installModelPreferences(shell: Shell): void {
  const { state } = shell;

  function openModelPrefsModal(): void {
    const groups = [
      ["Agent", shell.v3Models],
      ["视频", shell.videoModels],
      ["图片", shell.imageModels],
      ["音频", shell.audioModels],
    ] as const;
    // The set names what is hidden, so a box is ticked when its id is absent, and a model that
    // nobody has chosen about starts out visible.
    const box = ({ id, displayName }: { id: string; displayName?: string }) =>
      `<label class="check"><input type="checkbox" value="${escapeHtml(id)}"${state.hiddenModelIds.has(id) ? "" : " checked"} /><span>${escapeHtml(displayName || id)}</span></label>`;
    const modal = shell.replica.openModal(`${modalTitle("自定义模型", "pencil")}
      <p class="modal-lead">勾选要在模型面板里显示的模型；取消勾选的会从列表里隐藏，已经在用的节点不受影响。</p>
      <div class="model-choices">${groups
        .map(
          ([title, models]) =>
            `<fieldset><legend>${title}</legend>${models
              .filter((model) => state.unlockedModels || !isInternalModel(model))
              .map(box)
              .join("")}</fieldset>`,
        )
        .join("")}</div>
      <div class="modal-actions">
        <button class="button" type="button" id="showAllModels">${icon("eye")}全部显示</button>
        <button class="button primary" type="button" id="modelPrefsDone">完成</button>
      </div>`);
    if (!modal) return;

    const boxes = modal.querySelectorAll<HTMLInputElement>(".model-choices input");
    // Change events bubble, so one listener on the container serves the boxes of all groups.
    modal.querySelector(".model-choices")!.addEventListener("change", (event) => {
      const { value, checked } = event.target as HTMLInputElement;
      if (checked) state.hiddenModelIds.delete(value);
      else state.hiddenModelIds.add(value);
      persistHiddenModels(state.hiddenModelIds);
    });
    modal.querySelector("#showAllModels")!.addEventListener("click", () => {
      // This also drops hidden ids that have no box here, such as internal models filtered out
      // while state.unlockedModels is false.
      state.hiddenModelIds.clear();
      persistHiddenModels(state.hiddenModelIds);
      // Setting checked from script fires no change event, which is why the set was cleared and
      // stored by hand first.
      for (const each of boxes) each.checked = true;
    });
    modal.querySelector("#modelPrefsDone")!.addEventListener("click", () => shell.replica.closeModal());
  }

  Object.assign(shell.replica, { openModelPrefsModal });
}
