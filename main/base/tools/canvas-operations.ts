import type { NodeChange, NodeNote, NodeQuestion } from "../../../common/records/node-view";
import type { Fields } from "../../../common/values";

interface Operation<Args> {
  /** Its answer names a node that is new, or new in what it shows. */
  makes: boolean;
  /** The run knows its card's words by it, which it writes or reads: with any arguments, or with these. */
  words: boolean | ((args: Args) => boolean);
  /** It changes storyboards, or the clips that are written from them: the canvas hears who does. */
  signed: boolean;
}
const operation = <Args = Fields>(facts: Operation<Args>) => facts;

/** What the page does for callers in the main process, with the type of its arguments. */
export const CANVAS_OPERATIONS = {
  canvas_list_nodes: operation({ makes: false, words: false, signed: false }),
  // Many a node is read for its picture only, or by the program.
  canvas_get_node: operation<NodeQuestion>({
    makes: false,
    words: ({ told, ack_baseline }) => told === true || ack_baseline === true,
    signed: false,
  }),
  canvas_note_node: operation<NodeNote>({ makes: false, words: false, signed: false }),
  canvas_write_node: operation({
    makes: true,
    words: ({ kind, prompt }) => kind === "text" || prompt !== undefined,
    signed: true,
  }),
  canvas_write_table: operation({ makes: false, words: true, signed: true }),
  canvas_update_node: operation<NodeChange>({ makes: false, words: true, signed: true }),
  canvas_patch_node: operation({ makes: false, words: ({ prompt }) => prompt !== undefined, signed: true }),
  canvas_open_image_tool: operation({ makes: false, words: false, signed: false }),
  canvas_create_panorama: operation({ makes: true, words: false, signed: false }),
  canvas_graph_op: operation({ makes: false, words: false, signed: false }),
  canvas_subject_op: operation({ makes: false, words: false, signed: false }),
  canvas_editor_op: operation({ makes: false, words: false, signed: false }),
  canvas_panorama_op: operation({ makes: false, words: false, signed: false }),
  image_local_edit: operation({ makes: true, words: false, signed: false }),
  canvas_apply_split_plan: operation({ makes: false, words: false, signed: false }),
  canvas_join_film: operation({ makes: true, words: false, signed: false }),
};
export type CanvasOperation = keyof typeof CANVAS_OPERATIONS;

/** Undefined for what the page does not do. */
export const operationOf = (name: string): Operation<Fields> | undefined =>
  Object.hasOwn(CANVAS_OPERATIONS, name) ? CANVAS_OPERATIONS[name as CanvasOperation] : undefined;

export type CanvasArgs<Name extends CanvasOperation> =
  (typeof CANVAS_OPERATIONS)[Name] extends Operation<infer Args extends Fields> ? Args : never;
