import { CHARACTER_TRANSFER_VIDEO_MODEL } from "../../../common/models/catalogue";
import { filmRatio } from "../../../common/models/model-switch";
import { namedBy, referenceSourceOf } from "../../../common/models/prompt-text";
import { orientationOf } from "../../../common/models/resolution";
import { promptMarkers, renameMarkers } from "../../../common/prompts/prompt-tokens";
import { unionBox } from "./boxes";
import { type Canvas, extend } from "./canvas";
import { GROUP_PADDING, GROUP_TIDY_GAP } from "./constants";
import type { NodeKind } from "./kinds";
import { timeMark } from "./lookups";
import { freePlace, withRoomToGrow } from "./room";
import { setFields } from "./set-fields";
import type { CanvasNode, PendingConnection, Point } from "./types";

export interface AddNodeOptions extends Partial<CanvasNode> {
  /** No toast. */
  silent?: boolean;
  /** Part of a larger operation, which records its own undo step, selects and redraws once at its end. */
  within?: boolean;
  /** Covers no other node, unless the user has pointed at its place. */
  clear?: boolean;
}

declare module "./canvas" {
  interface Canvas {
    /** Makes a node at the pending place; the actions "paste", "editor" and "upload" answer nothing. */
    addNode(type: string, overrides?: AddNodeOptions): CanvasNode | undefined;
    /** Words of the add menu that do something else than make a node. */
    addActions: Map<string, () => void>;
    connectNodes(sourceId: string | null | undefined, targetId: string | null | undefined): void;
    disconnectNodes(sourceId: string, targetId: string): boolean;
    /**
     * A film that is made from an upright picture or film is upright, unless its ratio was chosen or it was planned.
     * Answers whether that has changed it.
     */
    matchPortrait(source: Partial<CanvasNode> | undefined, film: CanvasNode): boolean;
    updateMediaNode(id: string, patch: Partial<CanvasNode>): boolean;
    /** Silent while another project is being worked on. */
    toast(message: string, iconName?: string): void;
  }
}

const MEDIA = new Set(["image", "video", "audio"]);
type Size = { width: number; height: number };
const NEW_MARK_MS = 220;
const MATCHED = "已连接节点，并自动匹配为 9:16 竖屏";

export function installModel(canvas: Canvas) {
  const { state, page } = canvas;
  const addActions = new Map<string, () => void>();

  function toast(message: string, iconName?: string) {
    if (canvas.ownerProject() === state.projectName) canvas.ui.showToast(message, iconName);
  }

  function joinPendingGroup(node: CanvasNode) {
    const group = canvas.nodeById(page.pendingGroupId);
    page.pendingGroupId = null;
    if (!group || !canvas.isGroup(group)) return;
    const children = canvas.groupChildren(group.id).filter((child) => child !== node);
    const place =
      children.length > 0
        ? {
            x: unionBox(children.map(withRoomToGrow)).right + GROUP_TIDY_GAP,
            y: Math.min(...children.map((child) => child.y)),
          }
        : { x: group.x + GROUP_PADDING, y: group.y + canvas.groupHeaderHeight(group) + GROUP_PADDING };
    node.x = Math.round(place.x);
    node.y = Math.round(place.y);
    node.parentId = group.id;
    group.collapsed = false;
    canvas.syncGroupBounds(group);
  }

  /** `clear` is the size of a node that is to cover no other. */
  function landing(kind: NodeKind, connection: PendingConnection | null, clear?: Size): Point {
    const { type, width, height } = kind;
    const placement = connection?.placement;
    const point = page.pendingPosition ?? canvas.viewportCenter();
    const isBeside = placement === "beside";
    const box = {
      x: placement ? point.x : point.x - width / 2,
      y: isBeside ? point.y : point.y - height / 2,
      width,
      height,
      type,
    };
    const isPointedAt = page.pendingPosition && !isBeside;
    // Beside its source is inside the source's group.
    const around = isBeside ? canvas.nodeById(connection?.sourceId)?.parentId : undefined;
    const others = canvas.visibleNodes().filter((node) => node.id !== around);
    const { x, y } = clear && !isPointedAt ? freePlace({ ...box, ...clear }, others, isBeside) : box;
    return { x: Math.round(x), y: Math.round(y) };
  }

  /** The card of a picture that is still to be made is higher than wide, whatever shape was chosen for it. */
  function isUpright(node: Partial<CanvasNode>): boolean {
    const { type, src, imageRatio = "", width = 0, height = 0 } = node;
    const [w, h] = imageRatio.split(":").map(Number);
    return filmRatio(node) === "9:16" || (type === "image" && height > width && (Boolean(src) || !(w > h)));
  }

  const hasPicture = ({ id, references }: CanvasNode) =>
    references?.some(({ kind = "image" }) => kind === "image") ||
    state.edges.some(
      ({ from, to }) => to === id && ["image", "subject"].includes(canvas.nodeById(from)?.type ?? ""),
    );

  /** A segment has the shape of the others; the node that its film was planned on has theirs, too. */
  const isInPlannedFilm = ({ id, parentId }: CanvasNode) =>
    Boolean(canvas.nodeById(parentId)?.longform?.sourceId) ||
    state.nodes.some(({ longform }) => longform?.sourceId === id);

  function matchPortrait(source: Partial<CanvasNode> | undefined, target: CanvasNode): boolean {
    if (!source || target.type !== "video" || target.src || target.videoShapeChosen) return false;
    if (target.modelId === CHARACTER_TRANSFER_VIDEO_MODEL) {
      // Whoever is put into a film does not change its shape.
      const kept = filmRatio(source);
      if (kept) setFields(target, { videoRatio: kept, videoOrientation: orientationOf(kept) });
      return false;
    }
    // Beside pictures a film is one more reference.
    if (!isUpright(source) || (source.type === "video" && hasPicture(target))) return false;
    const ratio = target.videoRatio ?? "16:9";
    // The next model may not be upright by itself.
    if (ratio === "9:16") target.videoShapeChosen = true;
    if (ratio !== "16:9" || isInPlannedFilm(target)) return false;
    // Some models know only the ratio, others only the orientation.
    setFields(target, { videoRatio: "9:16", videoOrientation: "portrait" });
    return true;
  }

  function addNode(type: string, { silent, within, clear, ...given }: AddNodeOptions = {}) {
    const action = addActions.get(type);
    if (action) {
      action();
      return undefined;
    }
    // What a caller does not know is not said.
    const overrides: Partial<CanvasNode> = Object.fromEntries(
      Object.entries(given).filter(([, value]) => value !== undefined),
    );
    // What the user is about to place waits for the user's own next node.
    const connection = within ? null : page.pendingConnection;
    const kind = canvas.kinds.get(type);
    const width = overrides.width ?? kind.width;
    const height = overrides.height ?? kind.height;
    const place =
      overrides.x !== undefined && overrides.y !== undefined
        ? { x: 0, y: 0 }
        : landing(kind, connection, clear ? { width, height } : undefined);
    if (!within) canvas.pushHistory();

    const node: CanvasNode = {
      id: canvas.newNodeId(),
      type,
      title: kind.title,
      ...place,
      width,
      height,
      text: "",
      references: [],
      isNew: true,
      ...overrides,
    };
    if (MEDIA.has(type)) node.status = overrides.status ?? (overrides.src ? "ready" : "empty");
    kind.prepare?.(node);
    state.nodes.push(node);
    if (page.pendingGroupId && !within) joinPendingGroup(node);
    if (connection) {
      state.edges.push({ id: `edge-${timeMark()}`, from: connection.sourceId, to: node.id });
      canvas.hooks.edgesChanged.run();
    }
    const isMatched = matchPortrait(canvas.nodeById(connection?.sourceId), node);
    canvas.syncMediaNodeDimensions(node);
    setTimeout(() => {
      node.isNew = false;
      document.querySelector(`[data-node-id="${CSS.escape(node.id)}"]`)?.classList.remove("is-new");
    }, NEW_MARK_MS);
    if (within) return node;

    state.selected = new Set([node.id]);
    state.generationClosedFor = null;
    canvas.closeAddMenu();
    if (!page.backgroundToolContext) canvas.hooks.closePanels.run();
    canvas.renderAll();
    // Beside its source it may lie outside the view.
    if (connection) canvas.revealNode(node);
    canvas.hooks.changed.run(state);
    const connected = isMatched ? MATCHED : "已创建节点并连接来源节点";
    if (!silent) toast(connection ? connected : `已添加${kind.word}节点`);
    return node;
  }

  /** Whoever is connected after somebody has gone takes their place in the prompt. */
  function succeed(source: CanvasNode, target: CanvasNode) {
    const named = promptMarkers(target.prompt).map(({ refId }) => refId);
    const [heir] = namedBy(source);
    // A long film tells its clips anew who is connected, unless the user has written there.
    if (!target.prompt || target.prompt === target.longform?.written) return;
    if (!heir || namedBy(source).some(({ id }) => named.includes(id))) return;
    const kindOf = (node: CanvasNode | undefined) => (!node || node.type === "subject" ? "image" : node.type);
    const ownerOf = (id: string) => state.nodes.find((node) => namedBy(node).some((one) => one.id === id));
    const lost = named.find(
      (id) => !referenceSourceOf(canvas.scene, target, id) && kindOf(ownerOf(id)) === kindOf(source),
    );
    if (!lost) return;
    const gone = [lost, ...namedBy(ownerOf(lost)).map(({ id }) => id)];
    target.prompt = renameMarkers(target.prompt, (id) => (gone.includes(id) ? heir.id : id));
  }

  function connectNodes(sourceId: string | null | undefined, targetId: string | null | undefined) {
    if (!sourceId || !targetId || sourceId === targetId) return;
    const source = canvas.nodeById(sourceId);
    const target = canvas.nodeById(targetId);
    if (!source || !target) return;
    if (canvas.hooks.connect.ask(source, target)) return;
    if (state.edges.some((edge) => edge.from === sourceId && edge.to === targetId)) {
      toast("这两个节点已经连接");
      return;
    }
    canvas.pushHistory();
    succeed(source, target);
    state.edges.push({ id: `edge-${timeMark()}`, from: sourceId, to: targetId });
    state.connection = null;
    const portrait = matchPortrait(source, target);
    canvas.renderAll();
    canvas.hooks.edgesChanged.run();
    canvas.hooks.changed.run(state);
    toast(portrait ? MATCHED : "已连接节点");
  }

  function disconnectNodes(sourceId: string, targetId: string) {
    const joins = (edge: { from: string; to: string }) => edge.from === sourceId && edge.to === targetId;
    if (!state.edges.some(joins)) return false;
    canvas.pushHistory();
    state.edges = state.edges.filter((edge) => !joins(edge));
    canvas.renderAll();
    canvas.hooks.edgesChanged.run();
    canvas.hooks.changed.run(state);
    toast("已断开节点");
    return true;
  }

  function updateMediaNode(id: string, patch: Partial<CanvasNode>) {
    const node = canvas.nodeById(id);
    if (!node || (node.type !== "image" && node.type !== "video")) return false;
    canvas.pushHistory();
    if ("src" in patch) canvas.putMedium(node, { src: patch.src ?? "" });
    if ("status" in patch) node.status = patch.status || (node.src ? "ready" : "empty");
    if (patch.title) node.title = patch.title;
    if (patch.width && patch.height) canvas.setMediaNodeDisplaySize(node, patch.width, patch.height);
    canvas.renderAll();
    canvas.hooks.changed.run(state);
    return true;
  }

  extend(canvas, {
    updateMediaNode,
    addActions,
    addNode,
    connectNodes,
    disconnectNodes,
    matchPortrait,
    toast,
  });
}
