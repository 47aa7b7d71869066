import { element } from "./element";
import { type AnswerReply, type ChooserQuestion, CREATE, type FolderListing, LIST } from "./questions";
import type { HostWire } from "./wire";

const isAbsolute = (path: string) => /^([\\/]|[a-z]:[\\/])/i.test(path);

/** A file dialog in the page: the path can be typed, and the list under it walks through the folders. */
export function chooserBox(
  wire: HostWire,
  id: string,
  question: ChooserQuestion,
  answer: (value: unknown) => Promise<AnswerReply>,
) {
  let folder = question.folder;
  let selected = new Set<string>();
  let replace = "";

  const path = element("input", { name: "path", value: folder, spellcheck: false });
  const name = element("input", { name: "name", value: question.name, spellcheck: false });
  const list = element("div", { role: "listbox" });
  const filter = element("select", { name: "filter" });
  filter.ariaLabel = "文件类型";
  filter.append(...question.filters.map(({ name }) => element("option", { textContent: name })));
  filter.onchange = () => void go(folder);
  const problem = element("p", { className: "problem" });
  const up = element("button", { type: "button", textContent: "上一级", name: "up" });
  const create = element("button", { type: "button", textContent: "新建文件夹", name: "create" });
  const cancel = element("button", { type: "button", textContent: "取消", name: "cancel" });
  const accept = element("button", {
    type: "submit",
    textContent: question.buttonLabel,
    name: "accept",
    className: "primary",
  });
  path.ariaLabel = "路径";
  const complain = (text: string) => {
    problem.textContent = text;
    problem.setAttribute("role", "alert");
  };
  const separator = () => (folder.includes("\\") ? "\\" : "/");
  const within = (entry: string) => (/[\\/]$/.test(folder) ? folder : folder + separator()) + entry;
  const full = (typed: string) => (isAbsolute(typed) ? typed : within(typed));

  function select(entry: string, option: HTMLElement) {
    if (!question.multiple) {
      selected = new Set();
      for (const other of list.querySelectorAll("[aria-selected=true]")) other.ariaSelected = "false";
    }
    const chosen = !selected.has(entry);
    if (chosen) selected.add(entry);
    else selected.delete(entry);
    option.ariaSelected = String(chosen);
  }

  function row(entry: string, kind: "folder" | "file") {
    const option = element("div", { role: "option", textContent: entry, tabIndex: 0 });
    option.dataset.kind = kind;
    const enter = () => (kind === "folder" ? go(within(entry)) : void submit());
    const pick = () => {
      if (kind === "folder" && question.kind !== "folder") return;
      if (question.kind === "save") name.value = entry;
      else select(entry, option);
    };
    option.onclick = pick;
    option.ondblclick = () => {
      if (kind === "file" && question.kind === "files") selected.add(entry);
      void enter();
    };
    option.onkeydown = (event) => {
      if (event.key === " ") pick();
      else if (event.key === "Enter") void enter();
      else return;
      event.preventDefault();
    };
    return option;
  }

  let steps = 0;
  async function go(wanted: string) {
    complain("");
    replace = "";
    steps += 1;
    const step = steps;
    const before = path.value;
    const listing: FolderListing = await wire.call(LIST, {
      id,
      path: wanted,
      filter: filter.selectedIndex,
    });
    // A slow folder must not come back over the one that was opened after it.
    if (step !== steps) return;
    if (listing.error) {
      complain(listing.error);
      return;
    }
    folder = listing.path;
    // Somebody who types while the folder is read keeps what was typed.
    if (path.value === before) path.value = folder;
    selected = new Set();
    up.disabled = listing.parent === folder;
    up.onclick = () => void go(listing.parent);
    const files = question.kind === "folder" ? [] : listing.files;
    list.replaceChildren(
      ...listing.folders.map((entry) => row(entry, "folder")),
      ...files.map((entry) => row(entry, "file")),
    );
    if (list.childElementCount === 0) {
      list.append(
        element("div", {
          className: "empty",
          textContent: listing.files.length > 0 ? "没有子文件夹，里面只有文件" : "这个文件夹是空的",
        }),
      );
    }
  }

  /** What the person means: the marked entries, else the typed path. */
  function chosen(): string[] {
    if (question.kind === "save") {
      const typed = name.value.trim();
      return typed ? [full(typed)] : [];
    }
    if (selected.size > 0) return [...selected].map(within);
    const typed = path.value.trim();
    return typed && (question.kind === "folder" || typed !== folder) ? [full(typed)] : [];
  }

  async function submit() {
    // A typed folder is entered first, so that a file in it can be chosen.
    if (question.kind === "save" && path.value.trim() !== folder) {
      await go(full(path.value.trim()));
      if (problem.textContent) return;
    }
    const paths = chosen();
    const reply = await answer({ paths, replace: replace !== "" && replace === paths[0] });
    if (reply.exists) {
      replace = paths[0];
      accept.textContent = "替换";
      complain("已有同名文件，再按一次将替换它");
    } else complain(reply.error ?? "");
  }

  const newName = element("input", { name: "new-folder", value: "新建文件夹", spellcheck: false });
  const newRow = element("div", { className: "row", hidden: true }, newName);
  async function makeFolder() {
    const wanted = within(newName.value.trim());
    try {
      await wire.call(CREATE, { id, path: wanted });
      newRow.hidden = true;
      await go(wanted);
    } catch (error) {
      complain(error instanceof Error ? error.message : String(error));
    }
  }
  create.onclick = () => {
    if (!newRow.hidden) {
      void makeFolder();
      return;
    }
    newRow.hidden = false;
    newName.select();
  };
  newName.onkeydown = (event) => {
    if (event.key !== "Enter" || event.isComposing) return;
    event.preventDefault();
    void makeFolder();
  };
  cancel.onclick = () => void answer(null);
  name.oninput = () => {
    replace = "";
    accept.textContent = question.buttonLabel;
  };
  path.onkeydown = (event) => {
    if (event.key !== "Enter" || event.isComposing) return;
    event.preventDefault();
    const typed = path.value.trim();
    if (typed === folder) void submit();
    else
      void go(full(typed)).then(() => {
        // No folder: perhaps the full path of a file.
        if (problem.textContent && question.kind === "files") void submit();
      });
  };

  const form = element("form", {});
  form.onsubmit = (event) => {
    event.preventDefault();
    void submit();
  };
  form.append(
    element("h2", { textContent: question.title }),
    element("div", { className: "row" }, up, path),
    list,
    newRow,
  );
  if (question.kind === "save") {
    form.append(element("div", { className: "row" }, element("label", { textContent: "文件名" }), name));
  }
  const extras = [...(question.filters.length > 1 ? [filter] : []), ...(question.create ? [create] : [])];
  form.append(element("footer", {}, problem, ...extras, cancel, accept));
  const box = element("dialog", { className: "chooser" }, form);
  box.setAttribute("aria-label", question.title);
  void go(folder);
  return {
    box,
    cancel: () => void answer(null),
    focus: () => (question.kind === "save" ? name : path).focus(),
  };
}
