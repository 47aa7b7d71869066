export type { FolderMeta } from "../../common/records/folders";

/** A project of the library: one canvas, known to the page by its name. */
export interface ProjectMeta {
  id: string;
  name: string;
  kind: "local";
  /** The bound folder it belongs to; empty means 未分组. */
  folderId: string;
  covers: string[];
  createdAt: string;
  updatedAt: string;
  /** Found by the disk sync; never stored. */
  fromDisk?: boolean;
}
