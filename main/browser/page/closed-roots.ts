/*
 * Makes closed shadow roots reachable for scripts in the page's isolated world, by filing each
 * root there under its host element. The debugger describes the whole document, the closed roots
 * in it are resolved into objects of that world, and a small function called on each does the
 * filing. Roots that appear later need another call.
 */
import type { WebPage } from "../../../host";
import { WORLD } from "../../../host/sessions/guards";
import { ignore } from "../outcomes";
import { type Kit, runIn } from "./kit";

interface DomNode {
  backendNodeId: number;
  shadowRootType?: string;
  children?: DomNode[];
  shadowRoots?: DomNode[];
}

/**
 * Goes through children and shadow roots alike, so a closed root nested in another root is found
 * as well.
 */
const closedIn = (node: DomNode): DomNode[] => [
  ...(node.shadowRootType === "closed" ? [node] : []),
  ...[node.children, node.shadowRoots].flatMap((inner) => inner?.flatMap(closedIn) ?? []),
];

/** Elements of a site's own, which may hide what they show. */
const mayHide = ({ all }: Kit) => all("*").some((one) => one.localName.includes("-") && !one.shadowRoot);

/** Shows the kit the closed shadow roots that the page has now, which only the debugger finds. */
export async function openClosedRoots(page: WebPage) {
  // The whole page is described for it.
  if (!(await runIn(page, mayHide))) return;
  // Each world has its own globals, so the roots must be resolved in the very world whose scripts
  // will look for the map.
  const { frameTree } = await page.send<{ frameTree: { frame: { id: string } } }>("Page.getFrameTree");
  const world = { frameId: frameTree.frame.id, worldName: WORLD };
  const { executionContextId } = await page.send<{ executionContextId: number }>(
    "Page.createIsolatedWorld",
    world,
  );
  const inWorld = (backendNodeId: number) =>
    page.send<{ object: { objectId: string } }>("DOM.resolveNode", { backendNodeId, executionContextId });
  const document = { objectId: await page.reference("document") };
  const { node } = await page.send<{ node: DomNode }>("DOM.describeNode", {
    ...document,
    depth: -1,
    pierce: true,
  });
  const roots = await Promise.all(closedIn(node).map((root) => inWorld(root.backendNodeId)));
  // `??=` keeps the map of an earlier call, and its weak keys do not keep removed hosts alive.
  const functionDeclaration =
    "function () { (globalThis.closedRoots ??= new WeakMap()).set(this.host, this); }";
  for (const { object } of roots)
    await page.send("Runtime.callFunctionOn", { ...object, functionDeclaration });
  // The debugger's handles would keep these nodes in memory. Nothing depends on the release, so it
  // is neither awaited nor allowed to fail the call.
  for (const { objectId } of [document, ...roots.map(({ object }) => object)]) {
    page.send("Runtime.releaseObject", { objectId }).catch(ignore);
  }
}
