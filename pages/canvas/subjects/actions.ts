/*
 * Turns clicks, selections and typing in a subject's card into changes of its node. A click
 * handler gets the node prepared by `ensureSubjectNode`, and afterwards the card is selected
 * unless ready pictures are. Most changes pass through `edit`, which takes a history entry first
 * and redraws last; switches such as an open panel or the shown section redraw without an entry.
 * Work that waits for a dialog or an upload keeps ids and looks the node up again when it resumes,
 * since the node can be gone by then.
 */
import { storeMedia } from "../../store-media";
import { type Canvas, extend } from "../core/canvas";
import { setFields } from "../core/set-fields";
import type { CanvasNode } from "../core/types";
import { followTyping } from "../core/typing";
import { coverStyle, readyImages } from "./card";
import type { SubjectMember } from "./fields";
import {
  addSubjectMembers,
  ensureSubjectNode,
  type NewMember,
  nextRole,
  type SubjectNode,
  swapVersion,
  versionOf,
} from "./members";

declare module "../core/canvas" {
  interface Canvas {
    /** Does what a button of a subject's card does: "add-file". */
    handleSubjectAction(node: CanvasNode, action: string): void;
  }
}

/** What the controls of a subject's card do. */
export function installSubjectActions(canvas: Canvas) {
  const { state, controls } = canvas;

  // Callers alter the node first: the redraw and the `changed` listeners both read the state as it
  // is now.
  function show() {
    canvas.renderAll();
    canvas.hooks.changed.run(state);
  }
  /** A change that an undo takes back. */
  function edit(change: () => unknown) {
    // The entry must come before the change, or an undo would have no earlier state to return to.
    canvas.pushHistory();
    change();
    show();
  }

  // `done` goes before the count and `none` stands alone: two new members after an import give
  // "已导入 2 张素材". The `true` is `isSeen`, because the user looks for the additions in the section
  // now shown.
  function addMembers(subject: SubjectNode, items: NewMember[], done: string, none: string) {
    canvas.pushHistory();
    const { length } = addSubjectMembers(subject, items, true);
    show();
    canvas.toast(length > 0 ? `${done} ${length} 张素材` : none);
  }

  // Serves two cases. With `plevikSlot` the one picture of the node is replaced; otherwise up to
  // 20 pictures join as members. The id outlives the dialog, not the node object, so a node
  // deleted meanwhile ends the action quietly.
  function addFromPicker({ id, title, plevikSlot }: SubjectNode) {
    canvas.openAssetPicker({
      title: plevikSlot ? `替换「${title || "资产槽"}」` : "添加素材到主体",
      types: ["image"],
      max: plevikSlot ? 1 : 20,
      onConfirm(items) {
        const node = canvas.nodeById(id);
        if (!node) return;
        const chosen = items.map((item) => ({ src: item.src, name: item.title }));
        if (!plevikSlot) {
          addMembers(ensureSubjectNode(node), chosen, "已添加", "这些素材已经在主体里了");
          return;
        }
        // The picker confirms with at least one item and `max` was 1 here, so the first entry is
        // the whole choice.
        const [{ src, name }] = chosen;
        if (!src) return;
        canvas.pushHistory();
        canvas.setPlevikSlotImage(node, src, name || "替换图");
        canvas.toast(`已替换「${node.title}」`);
      },
    });
  }

  // Selected ready pictures take precedence, and without any all ready ones are taken: of five
  // ready with two selected, two are passed on; with none selected, all five.
  function addFromCanvas(subject: SubjectNode) {
    const ready = readyImages(canvas);
    const selected = ready.filter((node) => state.selected.has(node.id));
    const pool = selected.length > 0 ? selected : ready;
    if (pool.length === 0) {
      canvas.toast("画布上还没有可导入的图片节点", "alert");
      return;
    }
    const items = pool.map(({ src, title }) => ({ src, name: title }));
    // The selection moves to the subject before `addMembers` redraws, so the import button stops
    // counting these pictures as selected. `choose` then finds none of them either and selects the
    // card.
    state.selected = new Set([subject.id]);
    addMembers(subject, items, "已导入", "这些图片已经在主体里了");
  }

  /** The picture is written to the media folder first; the member takes it in when it is there. */
  function uploadVersion({ id, members, historyMemberId }: SubjectNode) {
    // The remembered id may belong to a member that has been removed, so it counts only if the
    // list still has it.
    const memberId = members.find((member) => member.id === historyMemberId)?.id;
    if (!memberId) {
      canvas.toast("先选一个素材再上传新版本", "alert");
      return;
    }
    // Taken before any waiting begins and handed to `landIn` with the stored picture, which ties
    // the result to the project that was open at the start.
    const owner = canvas.projectMark();
    canvas.chooseFiles({
      accept: "image/*",
      async use([file]) {
        // `accept` is merely a hint to the file dialog, so the type is tested again here.
        if (!file.type.startsWith("image/")) return;
        // Takes the last dot and the word after it: `a.b.jpeg` gives `.jpeg`. A name without such
        // an ending gets `.png`.
        const ext = /\.\w+$/.exec(file.name)?.[0] ?? ".png";
        const src = await storeMedia(canvas, file, { prefix: "subject", ext });
        await canvas.landIn(owner, "subject-version", () => {
          const node = canvas.nodeById(id);
          const member = node && ensureSubjectNode(node).members.find((one) => one.id === memberId);
          if (!member) return;
          canvas.pushHistory();
          // The present picture has to be filed before `src` is overwritten, or it would be lost.
          // It goes to the front because versions run from newest to oldest.
          member.versions.unshift(versionOf(member));
          member.src = src;
          node.historyMemberId = memberId;
          canvas.toast("已上传新版本，可在历史里切回旧版");
        });
      },
    });
  }

  function addSection({ id }: SubjectNode) {
    const { ui } = canvas;
    const dialog = canvas.openProjectDialog(
      `${ui.modalTitle("新建分区", "layers")}<form class="modal-form"><label class="field"><span>分区名称</span><input class="input" name="section" autocomplete="off" data-autofocus value="新分区" /></label><div class="modal-actions"><button class="button" type="button" data-close-modal>取消</button><button class="button primary" type="submit">确定</button></div></form>`,
    );
    dialog?.querySelector("input")?.select();
    dialog?.querySelector("form")?.addEventListener("submit", (event) => {
      event.preventDefault();
      // Read while the form still stands. The dialog closes whatever was typed, so a blank name
      // just dismisses it.
      const name = dialog.querySelector("input")?.value.trim();
      ui.closeModal();
      const node = canvas.nodeById(id);
      if (!name || !node) return;
      edit(() => {
        const subject = ensureSubjectNode(node);
        // A name that already exists adds no second section; the existing one is shown instead.
        if (!subject.subjectSections.includes(name)) subject.subjectSections.push(name);
        subject.subjectSection = name;
      });
    });
  }

  // The keys are the values of `data-subject-action` that `card.ts` writes into its buttons, so a
  // renamed key must change in both places. `cover-remove` falls back to the first member as cover
  // and closes the panel.
  const actions: Record<string, (subject: SubjectNode) => void> = {
    layout: (subject) =>
      edit(() => (subject.subjectLayout = subject.subjectLayout === "grid" ? "gallery" : "grid")),
    view: (subject) =>
      edit(() => (subject.subjectView = subject.subjectView === "grid" ? "preview" : "grid")),
    // Cycles through 2, 3 and 4: 3 becomes 4, and 4 or more goes back to 2.
    columns: (subject) =>
      edit(() => (subject.subjectColumns = subject.subjectColumns >= 4 ? 2 : subject.subjectColumns + 1)),
    // Opening or closing the panel makes no history entry, unlike the settings inside it.
    cover(subject) {
      subject.coverPanel = !subject.coverPanel;
      show();
    },
    "cover-remove": (subject) =>
      edit(() => setFields(subject, { coverId: subject.members[0]?.id ?? "", coverPanel: false })),
    "add-section": addSection,
    "new-version": uploadVersion,
    "add-file": addFromPicker,
    "add-canvas": addFromCanvas,
  };

  // `Object.hasOwn` keeps inherited names such as `toString` from being run as actions, and an
  // unknown action does nothing. The node is prepared here as well because callers of the canvas
  // method may not have done so.
  function handleSubjectAction(node: CanvasNode, action: string) {
    if (Object.hasOwn(actions, action)) actions[action](ensureSubjectNode(node));
  }

  /** Whoever works in a card has chosen it, unless the pictures chosen now are still to be imported into it. */
  function choose({ id }: SubjectNode) {
    if (!readyImages(canvas).some((node) => state.selected.has(node.id))) canvas.selectNode(id);
  }

  const click = (attribute: string, run: (subject: SubjectNode, value: string) => void) =>
    controls.add({
      on: "click",
      attribute,
      stop: true,
      run({ node, value }) {
        if (node?.type !== "subject") return;
        run(ensureSubjectNode(node), value);
        choose(node as SubjectNode);
      },
    });
  // The attribute's value starts with the member's id, optionally followed by `|` and more:
  // `m1|v2` finds member `m1` and passes the full value on. A click for a member that is gone
  // changes no member.
  const onMember = (
    attribute: string,
    run: (member: SubjectMember, subject: SubjectNode, value: string) => void,
  ) =>
    click(attribute, (subject, value) => {
      const member = subject.members.find((one) => one.id === value.split("|")[0]);
      if (member) run(member, subject, value);
    });

  extend(canvas, { handleSubjectAction });
  click("data-subject-action", handleSubjectAction);
  click("data-subject-cover-shape", (subject, value) =>
    edit(() => (subject.coverShape = value === "circle" ? "circle" : "rounded")),
  );
  click("data-subject-section", (subject, value) => {
    subject.subjectSection = value;
    show();
  });
  click("data-subject-history-close", (subject) => {
    subject.historyMemberId = "";
    show();
  });
  // A second click on the same member closes its history; a click on another switches the panel to
  // that one.
  onMember("data-subject-history", ({ id }, subject) => {
    subject.historyMemberId = subject.historyMemberId === id ? "" : id;
    show();
  });
  // The button of the present picture sends `current` instead of a version id. The lookup lets
  // such a click pass without a swap or an empty history entry.
  onMember("data-subject-version", (member, _, value) => {
    const [, version] = value.split("|");
    if (member.versions.some((one) => one.id === version)) edit(() => swapVersion(member, version));
  });
  onMember("data-subject-cover", ({ id }, subject) => {
    if (subject.coverId !== id) edit(() => (subject.coverId = id));
  });
  // Uses the canvas method, not the function in `members`, because the method also redirects
  // prompts that named the removed member.
  onMember("data-subject-remove", ({ id, name }, subject) => {
    edit(() => canvas.removeSubjectMember(subject, id));
    canvas.toast(`已从主体移除「${name || "素材"}」`);
  });
  onMember("data-subject-role", (member) => edit(() => (member.role = nextRole(member.role))));
  onMember("data-subject-active", ({ id }, subject) => {
    subject.activeMemberId = id;
    show();
  });
  controls.add({
    on: "change",
    attribute: "data-subject-section-pick",
    run({ node, value, element }) {
      // The attribute holds the member's id, while the chosen section is the value of the select
      // itself.
      const member = node && ensureSubjectNode(node).members.find((one) => one.id === value);
      if (!member) return;
      const { value: section } = element as HTMLSelectElement;
      // The card is not redrawn while a field in it has the keyboard.
      element.blur();
      edit(() => (member.section = section));
    },
  });

  const memberOf = (node: CanvasNode, id: string) =>
    (node as SubjectNode).members?.find((member) => member.id === id);
  followTyping(canvas, {
    attribute: "data-subject-name",
    field: "members",
    // Stores the text without a redraw of its own, so the field being typed in is not replaced
    // from here.
    write(node, id, typed) {
      const member = memberOf(node, id);
      if (member) member.name = typed;
    },
  });
  for (const [attribute, field] of [
    ["data-subject-cover-zoom", "coverZoom"],
    ["data-subject-cover-offset", "coverOffsetY"],
  ] as const) {
    followTyping(canvas, {
      attribute,
      field,
      // The slider's text becomes a number, and the new transform is painted straight onto the
      // avatar, so the picture follows the slider without a redraw from here. A subject without a
      // cover has no such image, hence the `?.`.
      write(node, _, typed) {
        node[field] = Number(typed);
        const avatar = canvas.nodeElement(node.id)?.querySelector(".subject-avatar img");
        avatar?.setAttribute("style", coverStyle(node as SubjectNode));
      },
    });
  }
}
