import type { CatalogEntry } from "../../../../common/models/types";
import type { FieldLook } from "../../controls";
import { textField } from "../../controls";
import type { Desk } from "../desk";
import type { VideoJob } from "../jobs";
import type { SegmentData } from "../segment";
import type { Shelves } from "../shelves";

/** What the studio is drawn from. */
export interface StudioView {
  desk: Desk;
  data: SegmentData;
  shelves: Shelves;
  jobs: VideoJob[];
  /** A confirmation stands for this very version. */
  isQuoted: boolean;
}

export type TextName = {
  [Name in keyof SegmentData]: string extends SegmentData[Name] ? Name : never;
}[keyof SegmentData];

export const boundText = (data: SegmentData, label: string, name: TextName, look?: FieldLook) =>
  textField(label, name, data[name], look);

/** The chosen one is listed also when the gateway no longer offers it. */
export function modelOptions(
  models: Pick<CatalogEntry, "id" | "displayName">[],
  chosen: string,
): [string, string][] {
  const listed = models.map(({ id, displayName }): [string, string] => [id, displayName || id]);
  return listed.some(([id]) => id === chosen) ? listed : [[chosen, chosen], ...listed];
}
