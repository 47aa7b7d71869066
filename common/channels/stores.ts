import { call, event } from "./define";

export const projects = {
  list: call<any, any>("kelvo:project:list"),
  load: call<any, any>("kelvo:project:load"),
  save: call<any, any>("kelvo:project:save"),
  forget: call<any, any>("kelvo:project:forget"),
  setFolder: call<any, any>("kelvo:project:set-folder"),
};

/** Submitted generations that the main process follows in the background. */
export const generations = {
  list: call<any, any>("kelvo:generation:list"),
  ack: call<any, any>("kelvo:generation:ack"),
  inflight: call<void, any>("kelvo:generation:inflight"),
  onChanged: event<any>("kelvo:generation:changed"),
};

/** Local folders bound to projects. */
export const workspace = {
  list: call<any, any>("kelvo:workspace:list"),
  folders: call<any, any>("kelvo:workspace:folders"),
  pick: call<any, any>("kelvo:workspace:pick"),
  updateFolder: call<any, any>("kelvo:workspace:update-folder"),
  relocateFolder: call<any, any>("kelvo:workspace:relocate-folder"),
  removeFolder: call<any, any>("kelvo:workspace:remove-folder"),
  openDir: call<any, any>("kelvo:workspace:open-dir"),
  readContext: call<any, any>("kelvo:workspace:read-context"),
  saveContext: call<any, any>("kelvo:workspace:save-context"),
  listAssets: call<any, any>("kelvo:workspace:list-assets"),
  archiveCanvas: call<any, any>("kelvo:workspace:archive-canvas"),
};

export const knowledge = {
  list: call<any, any>("kelvo:kb:list"),
  search: call<any, any>("kelvo:kb:search"),
  upsert: call<any, any>("kelvo:kb:upsert"),
  delete: call<any, any>("kelvo:kb:delete"),
  onChanged: event<any>("kelvo:kb:changed"),
};
