// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import { testCanvas } from "../canvas.fixture";
import type { Canvas } from "../core/canvas";
import { modules } from "../modules";
import { addSubjectMembers, ensureSubjectNode, type SubjectNode } from "./members";

let canvas: Canvas;
let toasts: string[];
// A fresh canvas and a fresh list of messages for each test, so that history lengths and the last
// toast do not depend on the tests before.
beforeEach(() => {
  window.kelvoDesktop = undefined;
  ({ canvas, toasts } = testCanvas(...modules));
});

/**
 * Throws when nothing matches, so each press also proves that the control was drawn. Of several
 * matches the first is pressed.
 */
const press = (selector: string) => document.querySelector<HTMLElement>(selector)!.click();
const names = (node: any) => node.members.map((member: any) => member.name);

test("a stored record is brought into shape, and doing it twice changes nothing", () => {
  // Each value breaks a rule: two members lack a src, the versions are no list, 1 column is below
  // the least of 2, a zoom of 0.5 is below 1, the offset is no number, and cover and role name
  // nothing known. The cover then falls to "b", the first member left, and the active member
  // follows the cover.
  const node: any = {
    members: [null, { id: "a", src: "" }, { id: "b", src: "x", versions: 3 }],
    subjectColumns: 1,
    coverZoom: 0.5,
    coverOffsetY: "up",
    coverId: "gone",
    subjectRole: "boss",
  };
  // ensureSubjectNode answers the very object it was given. Without a copy the second run below
  // would be compared with itself and could not fail.
  const shaped = structuredClone(ensureSubjectNode(node));
  expect(shaped).toMatchObject({
    members: [{ id: "b", versions: [], section: "" }],
    subjectColumns: 3,
    coverZoom: 1,
    coverOffsetY: 0,
    coverId: "b",
    activeMemberId: "b",
    subjectRole: "角色",
  });
  expect(ensureSubjectNode(node)).toEqual(shaped);
});

// Only the last ending goes, so "a.b.png" keeps its inner dot, while "2.0" is no media ending and
// stays. ".png" has nothing left and takes the default name, and 50 characters are cut to 40.
test.each([
  ["a.b.png", "a.b"],
  [".png", "素材"],
  ["精华液 2.0", "精华液 2.0"],
  ["字".repeat(50), "字".repeat(40)],
  [undefined, "素材"],
])("a member called %s bears the name %s", (given, name) => {
  const node = canvas.addNode("subject")!;
  // One member comes of three items: the second repeats the address "1" and the third has none.
  // The unknown role "无" gives way to the node's own role.
  const items = [{ src: "1", name: given, role: "无" }, { src: "1" }, { src: "" }];
  expect(addSubjectMembers(node, items).map((member) => [member.name, member.role])).toEqual([
    [name, "角色"],
  ]);
});

// In a slot the name ends at the first word that is a media file: "阿凯.正面.jpg 副本 · 去背景" is cut to
// "阿凯.正面.jpg" and then loses its ending. Where no word is such a file, the whole name stays. The
// last case gets the slot's own default instead of the general one.
test.each([
  ["Dr. 林.png", "Dr. 林"],
  ["林夏.png · 高清", "林夏"],
  ["阿凯.正面.jpg 副本 · 去背景", "阿凯.正面"],
  ["Dr. 林", "Dr. 林"],
  ["精华液 2.0 · PNG 图", "精华液 2.0 · PNG 图"],
  [".png", "替换图"],
])("who comes with %s into a re-creation is called %s", (given, name) => {
  const slot = canvas.addNode("subject", { plevikSlot: {} })!;
  canvas.setPlevikSlotImage(slot, "1", given);
  expect(names(slot)).toEqual([name]);
});

test("members are kept by hand: cover, role, versions, name; each edit is one undo step", () => {
  const [a, b] = ["a", "b"].map((id) => ({ id, src: `${id}.png`, name: id, role: "角色" }));
  const version = { id: "v1", src: "old.png", name: "旧" };
  const { id } = canvas.addNode("subject", { members: [a, { ...b, versions: [version] }] as never })!;
  // Looked up afresh for each check, so that the test does not rely on undo keeping the same
  // object.
  const node = () => canvas.nodeById(id)!;
  const history = canvas.page.history.length;

  press('[data-subject-cover="b"]');
  press('[data-subject-role="b"]');
  press('[data-subject-history="b"]');
  press('[data-subject-version="b|v1"]');
  // The version's picture moves into the member, and b.png takes its place among the versions. The
  // name stays "b" although the version was called "旧", and the role has gone one step on from
  // "角色".
  expect(node().members?.[1]).toMatchObject({
    src: "old.png",
    name: "b",
    role: "场景",
    versions: [{ src: "b.png" }],
  });
  press('[data-subject-version="b|current"]');
  press('[data-subject-remove="b"]');
  // "b" was the cover, so its removal hands the cover to the first member left.
  expect(node()).toMatchObject({ coverId: "a", activeMemberId: "a" });
  // Six presses, four entries: a press that edits nothing must not cost the user an undo.
  expect(canvas.page.history).toHaveLength(history + 4);

  const field = document.querySelector<HTMLInputElement>('[data-subject-name="a"]')!;
  field.focus();
  // The canvas is redrawn after each input, as may happen while someone types. The field has to
  // stay the same focused element, or the rest of the typing would be lost.
  for (const typed of ["阿", "阿明"]) {
    field.value = typed;
    field.dispatchEvent(new Event("input", { bubbles: true }));
    canvas.renderAll();
  }
  expect(document.activeElement).toBe(field);
  field.dispatchEvent(new Event("change", { bubbles: true }));
  field.blur();
  expect(names(node())).toEqual(["阿明"]);
  // The first undo takes back the whole name, not its last letter; the second brings back the
  // removed member.
  canvas.undo();
  expect(names(node())).toEqual(["a"]);
  canvas.undo();
  expect(names(node())).toEqual(["a", "b"]);
});

test("what is added while a section is shown is seen there", () => {
  canvas.addNode("image", { title: "正面", src: "a.png", status: "ready" });
  // "b" belongs to no section and so is not shown in "造型". The picture taken from the canvas is
  // the only name field left, which proves that it went into the open section.
  const members = [{ id: "b", src: "b.png", name: "背面" }];
  const { id } = canvas.addNode("subject", {
    members: members as never,
    subjectSections: ["造型"],
    subjectSection: "造型",
  })!;
  press('[data-subject-action="add-canvas"]');
  const fields = [
    ...document.querySelectorAll<HTMLInputElement>(`[data-node-id="${id}"] [data-subject-name]`),
  ];
  expect(fields.map((field) => field.value)).toEqual(["正面"]);
});

test("a subject's card shows small copies, which are there at each redraw, and the original where one is looked at", () => {
  const members = ["a", "b"].map((id) => ({
    id,
    name: id,
    src: `kelvo-media://media/${id}.jpg`,
    kind: "image",
  }));
  canvas.addNode("subject", { members } as object);
  // A small copy is known by the "width=" in its address; the original has none.
  const isSmall = () =>
    [...document.querySelectorAll<HTMLImageElement>(".subject img")].map(({ src }) => src.includes("width="));
  expect(isSmall()).toEqual([true, true, true]);
  press("[data-subject-action='view']");
  // The preview adds a fourth image, and it alone loads the original.
  expect(isSmall()).toEqual([true, false, true, true]);
});

test("a replacement slot holds the picture that was given to it last, until it is cleared", () => {
  const slot = canvas.addNode("subject", { title: "女主", plevikSlot: { kind: "role" } })!;
  for (const title of ["一.png", "二.png"]) {
    canvas.connectNodes(canvas.addNode("image", { title, src: title })!.id, slot.id);
  }
  expect(names(canvas.nodeById(slot.id))).toEqual(["二"]);
  // Filling a slot by a connection leaves no edge behind. The toast quotes the node's full title,
  // while the member's name has lost its ending.
  expect([canvas.state.edges.length, toasts.at(-1)]).toEqual([0, "已将「二.png」填入「女主」替换槽"]);
  press("[data-plevik-clear-slot]");
  expect(names(canvas.nodeById(slot.id))).toEqual([]);
  // The step before the clearing is restored, so the second picture returns and not the first.
  canvas.undo();
  expect(names(canvas.nodeById(slot.id))).toEqual(["二"]);
});

test("a picture that is dragged onto a person of a film plays them, and stays where it was", () => {
  const slot = canvas.addNode("subject", { title: "角色 A", x: 900, y: 0, splitSlot: { kind: "role" } })!;
  const photo = canvas.addNode("image", { title: "林晚.jpg", src: "a.png", status: "ready", x: 0, y: 0 })!;
  const drag = (type: string, clientX: number, clientY: number) =>
    canvas
      .nodeElement(photo.id)!
      .dispatchEvent(
        new PointerEvent(type, { bubbles: true, button: 0, buttons: 1, pointerId: 1, clientX, clientY }),
      );
  drag("pointerdown", 20, 20);
  drag("pointermove", 940, 60);
  drag("pointerup", 940, 60);
  // The pointer travelled 920 pixels, yet the photo is still at 0: the drop counts as a choice and
  // not as a move. A single undo then empties the slot and leaves the photo there.
  expect([names(canvas.nodeById(slot.id)), canvas.nodeById(photo.id)?.x]).toEqual([["林晚"], 0]);
  canvas.undo();
  expect([names(canvas.nodeById(slot.id)), canvas.nodeById(photo.id)?.x]).toEqual([[], 0]);
});

/** The asset picker's dialog, which each opening draws anew. */
function pickerDialog() {
  const dialog = document.createElement("div");
  Object.assign(canvas.ui, {
    modalTitle: (title: string) => title,
    closeModal: () => dialog.remove(),
    openModal(markup: string) {
      const page = Object.assign(document.createElement("div"), { innerHTML: markup });
      // The page before is replaced and not added to, so a count of the assets in the document
      // covers the latest drawing alone.
      dialog.replaceChildren(page);
      document.body.append(dialog);
      return page;
    },
  });
  const make = (title: string, fields = {}) =>
    canvas.addNode("image", { title, src: `${title}.png`, ...fields, silent: true })!;
  const pick = (node: { id: string }) => press(`[data-asset-id="${node.id}"]`);
  return { dialog, make, pick };
}

test("the picker offers finished media and gives them back in canvas order", () => {
  const { dialog, make, pick } = pickerDialog();
  const [one, two, three] = ["一", "二", "三"].map((title) => make(title));
  make("未完", { status: "error" });
  let chosen: string[] = [];
  // With room for two, "三" and "二" are taken and "一" is refused with a toast. A second press on
  // "二" lets it go and makes room for "一". The answer is in canvas order, although "三" was picked
  // first.
  canvas.openAssetPicker({ max: 2, onConfirm: (items) => (chosen = items.map((item) => item.title)) });
  expect(dialog.querySelectorAll("[data-asset-id]")).toHaveLength(3);
  pick(three);
  pick(two);
  pick(one);
  expect(toasts.at(-1)).toBe("最多选择 2 项");
  pick(two);
  pick(one);
  press("[data-asset-confirm]");
  expect(chosen).toEqual(["一", "三"]);
});

test.each([
  [20, ["一", "照片"]],
  [1, ["照片"]],
])("of at most %s, what is uploaded in the picker is chosen beside what was", async (max, expected) => {
  const { make, pick } = pickerDialog();
  const one = make("一");
  const coming = make("生成中", { status: "generating" });
  // Stands in for the file dialog. While it is open, a running generation finishes and another
  // picture appears, and neither may be taken for the upload.
  canvas.pickLocalMedia = async () => {
    coming.status = "ready";
    make("别处画的");
    make("照片", { imported: true });
    return 1;
  };
  let chosen: string[] = [];
  canvas.openAssetPicker({ max, onConfirm: (items) => (chosen = items.map((item) => item.title)) });
  pick(one);
  press("[data-asset-upload]");
  // The upload is answered asynchronously, so the test waits for the list to be drawn again with
  // all four finished pictures.
  await expect.poll(() => document.querySelectorAll("[data-asset-id]").length).toBe(4);
  press("[data-asset-confirm]");
  // With a limit of 1 the uploaded picture takes the place of the one picked before; with 20 both
  // are kept.
  expect(chosen).toEqual(expected);
});

test("another picture for a role of the split workbench takes the place of the first, also one that it had before", () => {
  const node = canvas.addNode("subject", { splitSlot: { kind: "role", name: "甲" } })! as any;
  // The list goes from [a] to [b, a] to [a, b]. The second "a" is dropped from the kept members
  // first, so it is answered as new and does not stand there twice.
  for (const src of ["a", "b", "a"]) {
    expect(addSubjectMembers(node, [{ src }])).toHaveLength(1);
    expect(node.members[0].src).toBe(src);
  }
  expect(node.members).toHaveLength(2);
});

test("what lies below a subject makes way when its pictures make it higher", () => {
  // happy-dom lays nothing out, so the height of the content is dictated here. All elements share
  // this answer, as the getter is replaced on the prototype.
  const content = vi.spyOn(HTMLElement.prototype, "offsetHeight", "get").mockReturnValue(200);
  const subject = canvas.addNode("subject", { x: 0, y: 0 })!;
  canvas.renderAll();
  const [note, beside] = [0, 900].map(
    (x) => canvas.addNode("text", { x, y: subject.height + 40, within: true })!,
  );
  const places = [note.y, beside.y];
  content.mockReturnValue(500);
  addSubjectMembers(subject, [{ src: "a.png", name: "a" }]);
  canvas.renderAll();
  // The content grew from 200 to 500, so the note below moves down by 300. The one at x 900 is not
  // under the subject and stays.
  expect([note.y, beside.y]).toEqual([places[0] + 300, places[1]]);
  // A picture that comes and goes pushes nothing further, and neither does another look.
  note.y -= 10;
  const [member] = (subject as SubjectNode).members;
  // Two rounds of shrinking and growing, each by 300. Were each growth to push, the note would end
  // far lower than where it was after the first picture.
  for (const height of [200, 500, 200, 500]) {
    content.mockReturnValue(height);
    if (height === 200) canvas.removeSubjectMember(subject, (subject as SubjectNode).members[0].id);
    else addSubjectMembers(subject, [member]);
    canvas.renderAll();
  }
  expect(note.y).toBe(places[0] + 300);
  content.mockReturnValue(600);
  // Fewer columns make the card higher without a new picture, and this must leave the note alone.
  (subject as SubjectNode).subjectColumns = 2;
  canvas.renderAll();
  expect(note.y).toBe(places[0] + 300);
  // The getter sits on the shared prototype and would otherwise outlive this test.
  content.mockRestore();
});
