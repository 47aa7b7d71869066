/*
 * Registers the link card with the canvas: how it is drawn and sized, what is put right when a
 * document opens, and which keys, clicks and menu entries set work going. A press or a menu choice
 * finds its node and hands it to a function taken from `inner(canvas)`, or to `addLinkToClip`.
 * Those functions are read while this installer runs, so the installers that supply them must have
 * run before it. Whether a card is busy is read from the shared `linkWork` map rather than from
 * the node.
 */
import type { IconName } from "../../markup";
import type { Canvas } from "../core/canvas";
import { NODE_HEADING } from "../core/constants";
import { fitHeights } from "../core/fit-height";
import type { CanvasNode } from "../core/types";
import { followTyping } from "../core/typing";
import { installDerivedMedia } from "./derived";
import { inner } from "./inner";
import { ensureLinkNode, linkLook, linkNodeMarkup } from "./link-node";
import { installLinkResolution } from "./resolve";
import { installLinkSettings } from "./settings";
import { moveTrimEnd, paintTrimPanel } from "./trim-panel";

const MIN_HEIGHT = 96;
const BORDER = 2;

/** Cards that fetch the film or the pictures behind a share link. */
function installLinkNodes(canvas: Canvas) {
  const { controls, state, hooks } = canvas;

  canvas.kinds.add({
    type: "link",
    title: "视频链接",
    width: 340,
    height: MIN_HEIGHT,
    word: "演示",
    icon: "link",
    menu: { order: 6, note: "抖音 / 小红书" },
    byAgents: true,
    ownFailures: true,
    body: (node) => linkNodeMarkup(canvas, node),
    write({ id }) {
      canvas.nodeElement(id)?.querySelector<HTMLElement>("[data-link-url]")?.focus({ preventScroll: true });
    },
    prepare(node) {
      ensureLinkNode(node);
      void inner(canvas).refreshTikhubStatus();
    },
  });
  // A height is measured again when this key changes, so whatever makes the card taller or shorter
  // belongs in it. A finished film with its trim panel open at width 340 gives "ready:1::340"; the
  // gap is the absent error code.
  fitHeights(canvas, {
    type: "link",
    field: "linkFitKey",
    key: (node) =>
      [linkLook(canvas, node), node.trim?.open ? 1 : 0, node.errorCode ?? "", Math.round(node.width)].join(
        ":",
      ),
    content: ".link-card",
    height: (content) => Math.max(MIN_HEIGHT, content + BORDER + NODE_HEADING),
  });
  hooks.opening.add((nodes) => {
    const links = nodes.filter((node) => node.type === "link");
    for (const link of links) {
      // Whoever was at work on it has ended with the page.
      if (link.status === "parsing") delete link.status;
      // Comes after the stale `status` is gone, so the card falls back on its `linkStatus`, which
      // is repaired here too.
      ensureLinkNode(link);
    }
    if (links.length > 0) void inner(canvas).refreshTikhubStatus();
  });

  followTyping(canvas, {
    attribute: "data-link-url",
    field: "url",
    write(node, _, typed) {
      node.url = typed;
    },
  });
  canvas.element("canvasNodes").addEventListener("keydown", (event) => {
    const field = event.target as HTMLElement;
    // An Enter that confirms a word in an input method is still composing and must not start the
    // work.
    if (event.key !== "Enter" || event.isComposing || !field.matches("[data-link-url]")) return;
    event.preventDefault();
    // A card that is written in is not redrawn.
    canvas.element("canvasViewport").focus({ preventScroll: true });
    // Going through the button keeps one way in: while a resolve runs the button is disabled, and
    // a click on a disabled button does nothing.
    field.closest("[data-node-id]")?.querySelector<HTMLElement>("[data-link-resolve]")?.click();
  });
  const press = (attribute: string, run: (node: CanvasNode) => unknown) =>
    controls.add({
      on: "click",
      attribute,
      stop: true,
      run({ node }) {
        if (node) void run(node);
      },
    });
  press("data-link-resolve", inner(canvas).resolveLinkNode);
  press("data-link-install", inner(canvas).installYtdlp);
  press("data-link-tikhub", inner(canvas).openTikhubSettings);
  press("data-link-trim-apply", inner(canvas).applyLinkTrim);
  press("data-link-trim-cancel", inner(canvas).closeLinkTrim);
  // Dragging fires "input" for each step and "change" once at the end. The first moves the end
  // that the attribute names and repaints; the second just repaints, with the flag that tells the
  // panel the drag is over.
  for (const on of ["input", "change"] as const) {
    controls.add({
      on,
      attribute: "data-link-trim",
      run({ node, value, element }) {
        if (!node) return;
        const link = ensureLinkNode(node);
        if (on === "input") moveTrimEnd(link, value, Number((element as HTMLInputElement).value));
        paintTrimPanel(canvas, link, on === "change");
      },
    });
  }

  // Shared by the buttons on the cards and the entries of the node menu, so both run the same
  // function for the same name.
  const actions: Record<string, (node: CanvasNode) => unknown> = {
    "extract-audio": inner(canvas).extractLinkAudio,
    trim: inner(canvas).openLinkTrim,
    "add-to-clip": (node) => canvas.addLinkToClip(node),
    reparse: inner(canvas).resolveLinkNode,
  };
  controls.add({
    on: "click",
    attribute: "data-link-action",
    stop: true,
    run({ value, element }) {
      // These buttons name their card in `data-link-id`, so the node is looked up from that and
      // not from the element around them.
      const node = canvas.nodeById(element.dataset.linkId);
      // The name comes from the markup; `hasOwn` keeps inherited ones such as "toString" from
      // being called.
      if (node && Object.hasOwn(actions, value)) void actions[value](node);
    },
  });

  /** The selected card, when it alone is selected and its film is there. */
  const selectedFilm = () => {
    const [id, ...others] = state.selected;
    const node = others.length === 0 ? canvas.nodeById(id) : undefined;
    return node?.type === "link" && node.src && !node.isImageNote ? node : undefined;
  };
  const entry = (action: string, label: string, icon: IconName, order: number) =>
    canvas.menuEntries.push({
      action: `link-${action}`,
      label,
      icon,
      menu: "node",
      order,
      when: () => !!selectedFilm(),
      // Work of any kind blocks all four entries, a running audio extraction as much as a resolve.
      disabled: () => inner(canvas).linkWork.has(selectedFilm()?.id ?? ""),
      run() {
        // The selection is read again at the moment of the choice, since it may differ from the
        // one the menu was opened for.
        const node = selectedFilm();
        if (node) void actions[action](node);
      },
    });
  entry("extract-audio", "分离音频", "audio", 20);
  entry("trim", "裁剪片段", "scissors", 30);
  entry("add-to-clip", "加入剪辑", "film", 35);
  entry("reparse", "重新解析", "refresh", 40);
}

/**
 * The order matters: `installLinkNodes` stands last because it takes functions out of
 * `inner(canvas)` that the installers above put there.
 */
export const linkModules: ((canvas: Canvas) => void)[] = [
  installLinkResolution,
  installLinkSettings,
  installDerivedMedia,
  installLinkNodes,
];
