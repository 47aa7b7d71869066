import type { GenerationRecord, Scene, SceneEdge } from "./types";

/** A canvas of a few records. `wires` reads "source>target"; a "~" in front marks provenance. */
export function sceneOf(nodes: GenerationRecord[], wires: string[] = [], fields: Partial<Scene> = {}): Scene {
  // "~a>b" gives { from: "a", to: "b", lineage: true }. The ends are not checked against the
  // nodes.
  const edges: SceneEdge[] = wires.map((wire) => {
    const [from, to] = wire.replace("~", "").split(">");
    return { from, to, lineage: wire.startsWith("~") };
  });
  // Given fields are spread last and replace a member whole: a catalog passed in must bring all
  // three of its lists.
  return {
    nodeById: (id) => nodes.find((node) => node.id === id),
    edges,
    catalog: { image: [], video: [], audio: [] },
    normalizeTableData: (columns, rows) =>
      Array.isArray(columns) && Array.isArray(rows) ? { ok: true, columns, rows } : { ok: false },
    ensureSubjectNode: (node) => node,
    normalizeKelvoMediaUrl: (address) => address,
    derivedAudioSourceLabel: () => "",
    shotsBeside: ({ id, parentId }) =>
      nodes.filter(
        (node) => parentId && node.parentId === parentId && node.id !== id && node.type === "video",
      ),
    isLaidOut: () => false,
    ...fields,
  };
}

export const image = (id: string, fields: GenerationRecord = {}): GenerationRecord => ({
  id,
  type: "image",
  title: id,
  status: "ready",
  src: `kelvo-media://media/${id}.png`,
  ...fields,
});
