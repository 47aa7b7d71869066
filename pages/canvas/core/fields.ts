import {
  type Field,
  type FieldsOf,
  kept,
  ofMedium,
  ofRun,
  passing,
  unlessEmpty,
} from "../../../common/node-fields";
import { asNumber, cutTo, listOf } from "../../../common/values";
import type { Canvas } from "./canvas";
import type { CanvasNode, MediaKind, NodeStatus, Reference } from "./types";

const always = {
  id: kept<string>(),
  type: kept<string>(),
  title: kept<string>({ take: (said) => unlessEmpty(cutTo(String(said).trim(), 80)), mayChange: true }),
  x: kept<number>(),
  y: kept<number>(),
  width: kept<number>({ isRead: true }),
  height: kept<number>({ isRead: true }),
  text: kept<string>({ isRead: true }),
  references: kept<Reference[]>(),
};
export type Always = Required<FieldsOf<typeof always>>;

export const coreFields = {
  ...always,
  isNew: passing<boolean>(),
  status: kept<NodeStatus>({ take: unlessEmpty }),
  src: kept<string>({ isRead: true, take: String }),
  poster: ofMedium<string>(),
  mediaKind: kept<MediaKind>({ take: String }),
  /** Its file was put there as it is: nothing that the card says has made it. */
  imported: ofMedium<boolean>({ isRead: true, take: Boolean }),
  mediaWidth: ofMedium<number>({ isRead: true }),
  mediaHeight: ofMedium<number>({ isRead: true }),
  mediaRatio: ofMedium<string>(),
  mediaRatioLabel: kept<string>(),
  durationSec: ofMedium<number>({ isRead: true, take: asNumber }),
  progress: ofRun<number>({ isRead: true, take: asNumber }),
  error: ofRun<string>({ isRead: true, take: String }),
  errorHint: kept<string>({ isRead: true, take: String }),
  /** The group that the node belongs to; where it lies decides nothing. */
  parentId: kept<string | null>({ isRead: true }),
  /** The node's result was handed over to another node. */
  hidden: kept<boolean>(),
  /** New media has just landed. */
  reveal: passing<boolean>(),
  columns: kept<string[]>({ isRead: true }),
  rows: kept<string[][]>({ isRead: true }),
  editing: passing<boolean>(),
  derivedFrom: kept<string>({ take: String }),
  derivedKind: kept<string>({ isRead: true, take: String }),
  derivedFor: kept<string>(),
  /** Of a film: the nodes that it shows, in its order. */
  joinedFrom: ofMedium<string[]>({ isRead: true, take: (said) => listOf(said).map(String) }),
};

export type NodeFields = Record<keyof CanvasNode, Field>;

export const fieldsWhere = ({ fields }: Canvas, isMeant: (field: Field) => unknown) =>
  (Object.keys(fields) as (keyof CanvasNode)[]).filter((name) => isMeant(fields[name]));
