import { channels as table } from "../../common/channels";
import type { MainChannels } from "../channels";
import type { GenerationLedger } from "./generation-ledger";
import type { KnowledgeBase } from "./knowledge-base";
import type { ProjectStore } from "./project-store";

export function answerProjects({ handle }: MainChannels, store: ProjectStore) {
  const { projects } = table;
  handle(projects.list, () => store.list());
  handle(projects.load, (request) => store.loadPacked(request ?? {}));
  handle(projects.save, (request) => store.save(request ?? {}));
  handle(projects.forget, (request) => store.forget(request ?? {}));
  handle(projects.setFolder, (request) => store.setFolder(request ?? {}));
}

export function answerGenerations({ handle }: MainChannels, ledger: GenerationLedger) {
  const { generations } = table;
  handle(generations.list, (request) => ledger.list(request ?? {}));
  handle(generations.ack, (request) => ledger.ack(request ?? {}));
  handle(generations.inflight, () => ledger.listInflight());
}

export function answerKnowledge({ handle }: MainChannels, base: KnowledgeBase) {
  const { knowledge } = table;
  handle(knowledge.list, (request) => ({
    ok: true as const,
    data: base.snapshot(),
    filtered: base.list(request ?? {}),
  }));
  handle(knowledge.search, (request) => ({ ok: true as const, data: base.search(request ?? {}) }));
  handle(knowledge.upsert, (request) => base.upsert(request));
  handle(knowledge.delete, (request) => base.remove(request?.id));
}
