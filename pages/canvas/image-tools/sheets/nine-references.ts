/*
 * Keeps the list of reference pictures in a nine-grid draft and renders it as a strip with buttons
 * to add, remove and re-role them. Pictures come from the asset picker, from chosen files or from
 * nodes linked upstream, and all three ways end in `add`, which drops repeats, respects the limit
 * and hands out roles. The picker and the upload finish later, so they remember project and node
 * id and go through `land`; the upstream button changes the open draft at once. List order
 * matters, as it gives each picture its number and its index in the controls.
 */
import { NINE_REF_LIMIT, NINE_REF_ROLES } from "../../../../common/image-tools/nine-grid";
import {
  type NineGridDraft,
  type NineReference,
  nineGridRefs,
  nineNextRole,
} from "../../../../common/image-tools/nine-grid-prompt";
import { html, icon, type Markup } from "../../../html";
import type { IconName } from "../../../markup";
import type { Canvas } from "../../core/canvas";
import { timeMark } from "../../core/lookups";
import type { CanvasNode } from "../../core/types";
import type { ToolControl } from "../../toolbar/tools";

type Picture = Partial<Pick<NineReference, "name">> & { src: string };

/** References travel inside the request. */
const MAX_BYTES = 20 * 1024 ** 2;

/** The strip of pictures that a nine-grid sheet goes by, each with what it stands for. */
export function installNineReferences(canvas: Canvas) {
  // Counts the draft's raw `refs`, so it has to be asked again after each change to that list.
  const room = ({ refs }: NineGridDraft) => NINE_REF_LIMIT - refs.length;
  // Pictures without an address are dropped here too, such as a picked item whose `src` was
  // missing and became "".
  const fresh = (draft: NineGridDraft, pictures: Picture[]) =>
    pictures.filter(({ src }) => src && !draft.refs.some((ref) => ref.src === src));

  // Serves both the number on the button and the click itself, so the button announces as many as
  // it would add.
  const upstream = (node: CanvasNode, draft: NineGridDraft): Picture[] =>
    fresh(draft, canvas.connectedImageReferences(node)).slice(0, room(draft));

  /** Each takes the next free role; answers how many there was room for. */
  function add(draft: NineGridDraft, pictures: Picture[]): number {
    // Settled before the first push: with two places left and five new pictures, the first two go
    // in and the result is 2.
    const added = fresh(draft, pictures).slice(0, room(draft));
    for (const { name, src } of added) {
      // The list grows with each push, so its length keeps ids apart even when two are made at the
      // same moment.
      const id = `nine-ref-${timeMark()}-${draft.refs.length}`;
      // The role is worked out before the push takes effect, so it takes into account those added
      // earlier in this loop but not this picture.
      draft.refs.push({ id, name: name || "参考图", src, role: nineNextRole(draft) });
    }
    return added.length;
  }

  function tell(added: number) {
    if (added > 0) canvas.toast(`已加入 ${added} 张参考图`);
  }

  /** The pictures may arrive when another panel or project is open. */
  function land(project: string, nodeId: string, pictures: Picture[]) {
    // Node and draft are looked up again by id, because the ones at hand when the dialog opened
    // may be outdated. A node that is gone counts as 0 added, and callers also allow for no number
    // at all.
    return canvas.landIn(project, "image-tool", () => {
      const node = canvas.nodeById(nodeId);
      return node ? add(canvas.toolDraft(node, "nine-grid"), pictures) : 0;
    });
  }

  function pick(node: CanvasNode, draft: NineGridDraft) {
    // Taken before the picker opens; read inside the callback it would name whichever project is
    // open by then.
    const project = canvas.projectMark();
    canvas.openAssetPicker({
      title: "选择参考图",
      types: ["image"],
      max: room(draft),
      async onConfirm(items) {
        const added = await land(
          project,
          node.id,
          items.map(({ title, src = "" }) => ({ name: title, src })),
        );
        // An undefined result is not 0, so it passes to `tell` as 0 and shows no message.
        if (added === 0) canvas.toast("这些图已经在参考条里了", "alert");
        else tell(added ?? 0);
      },
    });
  }

  function upload(node: CanvasNode, draft: NineGridDraft) {
    const project = canvas.projectMark();
    const free = room(draft);
    canvas.chooseFiles({
      accept: "image/*",
      multiple: true,
      async use(files) {
        // Files of another type are dropped silently, while images that are too large are named
        // one by one. A file of exactly 20 × 1024 × 1024 = 20,971,520 bytes still passes.
        const images = files.filter(({ type }) => type.startsWith("image/"));
        const small = images.filter(({ size }) => size <= MAX_BYTES);
        for (const { name } of images.filter(({ size }) => size > MAX_BYTES))
          canvas.toast(`${name} 超过 20 MB，未添加`, "alert");
        const pictures: Picture[] = [];
        // In the media folder: inlined they would soon make the project too large to be saved.
        for (const file of small.slice(0, free)) {
          // Imported one after another, which keeps the chosen order. A failure throws before
          // `land` is reached, so none of this batch enters the draft.
          const kept = await canvas.importSingleFile(file);
          if (!kept.ok) throw new Error(`${file.name}：${kept.error}`);
          if (kept.kind === "image") pictures.push({ name: kept.title, src: kept.src });
        }
        tell((await land(project, node.id, pictures)) ?? 0);
        // With two free places and five files of fitting size, two are imported and this notice
        // explains the rest.
        if (small.length > free) canvas.toast(`最多 ${NINE_REF_LIMIT} 张参考图`, "alert");
      },
    });
  }

  // `index` is written into the controls and later applied to `draft.refs`, so the rendered list
  // must have the same order as that one.
  function tile({ id, name, src, role }: NineReference, index: number): Markup {
    const place = index + 1;
    const roles = NINE_REF_ROLES.map(
      (one) => html`<option value="${one.id}" ${one.id === role ? "selected" : ""}>${one.label}</option>`,
    );
    return html`<figure data-key="${id}"><img src="${canvas.mediaAddress(src)}" alt="${name || `参考图${place}`}" draggable="false" /><b>${place}</b><button type="button" class="icon-button small" data-nine-remove="${index}" aria-label="移除参考图 ${place}" title="移除">${icon("x")}</button><select class="input" data-nine-role="${index}" aria-label="图${place} 的用途" title="这张图负责什么">${roles}</select></figure>`;
  }

  function markup(node: CanvasNode, draft: NineGridDraft): Markup {
    const refs = nineGridRefs(draft);
    const many = upstream(node, draft).length;
    const button = (action: string, label: string, iconName: IconName) =>
      html`<button type="button" class="button small" data-nine-add="${action}">${icon(iconName)}${label}</button>`;
    // A full strip loses the first two buttons; the upstream one goes as well, since no room means
    // a count of 0.
    const adding = [
      refs.length < NINE_REF_LIMIT
        ? html`${button("canvas", "从画布选", "image")}${button("upload", "上传图片", "upload")}`
        : "",
      many > 0 ? button("upstream", `把连线上游的 ${many} 张也加进来`, "link") : "",
    ];
    const [count, hint] =
      refs.length > 0
        ? [
            `${refs.length} / ${NINE_REF_LIMIT} · 点用途可切换 · 顺序即图1、图2`,
            "每张图只管一件事：人物图锁脸，场景图锁屋子，画风图锁影调。要更像本人，就把人物特写也加进来。",
          ]
        : [
            "纯文字 · 不加图，人物与画风全由文字决定",
            "从画布选或上传；也可以先把图连到这个节点上，再点「加入」。",
          ];
    return html`<div class="nine-refs"><div class="tool-line"><strong>参考图 <small>${count}</small></strong><div>${adding}</div></div><div class="nine-strip">${refs.map(tile)}</div><p class="tool-hint">${hint}</p></div>`;
  }

  const controls: ToolControl<NineGridDraft>[] = [
    {
      on: "click",
      control: "[data-nine-add]",
      run({ node, draft, value }) {
        if (value === "canvas") pick(node, draft);
        else if (value === "upload") upload(node, draft);
        else tell(add(draft, upstream(node, draft)));
      },
    },
    {
      on: "click",
      control: "[data-nine-remove]",
      run: ({ draft, value }) => void draft.refs.splice(Number(value), 1),
    },
    {
      on: "change",
      control: "[data-nine-role]",
      // Here `value` is the chosen option, so the position has to be read from the element's own
      // attribute.
      run: ({ draft, element, value }) => void (draft.refs[Number(element.dataset.nineRole)].role = value),
    },
  ];
  return { markup, controls };
}
