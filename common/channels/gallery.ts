import type { SavedMediaFile } from "../gateway";
import type { ListedPortrait, Portrait } from "../records/gallery";
import { call, type Envelope } from "./define";

const answering = <Request, Data>(action: string) =>
  call<Request, Envelope<Data>>(`kelvo:gallery:custom-portraits:${action}`);

/** The people whom the user keeps. */
export const characterGallery = {
  /** The newest first. */
  listCustomPortraits: answering<void, ListedPortrait[]>("list"),
  /** `src` is any address of a picture, or the path of a file. */
  importCustomPortrait: answering<{ src: string; title?: string; section?: string }, Portrait>("import"),
  updateCustomPortrait: answering<{ id: string; title?: string; section?: string }, Portrait>("update"),
  deleteCustomPortrait: answering<{ id: string }, { id: string }>("delete"),
  /** A copy in the media folder, which outlives the person: canvases and conversations carry this one. */
  copyCustomPortrait: answering<{ id: string }, SavedMediaFile & { title: string }>("copy"),
};
