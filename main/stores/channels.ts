import { channels as table } from "../../common/channels";
import type { MainChannels } from "../channels";
import type { ProjectStore } from "./project-store";

export function answerProjects({ handle }: MainChannels, store: ProjectStore) {
  const { projects } = table;
  handle(projects.list, () => store.list());
  handle(projects.load, (request) => store.loadPacked(request ?? {}));
  handle(projects.save, (request) => store.save(request ?? {}));
  handle(projects.forget, (request) => store.forget(request ?? {}));
  handle(projects.setFolder, (request) => store.setFolder(request ?? {}));
}
