import type { MiraboImageResult } from "../../common/gateway";
import { at, fieldsOf, isRecord, listOf, recordsOf } from "../../common/values";
import { readJson, writeFileAtomic } from "../base/json-files";

export interface ImageParameters {
  layerDecomposition: boolean;
  model: string;
  size: string;
  quality: string;
}

/** Pictures that are paid for and have not landed. */
export interface PaidAnswer {
  /** The gateway's answer, until its pictures are fetched. */
  data: unknown;
  parameters: ImageParameters;
  createdAt: number;
  /** The same by the gateway's clock. */
  madeAt?: number;
  /** Its buyer knows it by a ticket, and will say when it has landed. */
  hasTicket?: boolean;
  /** Its download has begun and has not failed; after a start: the program ended meanwhile. */
  isFetching?: boolean;
  /** The pictures are in the media folder. */
  result?: MiraboImageResult;
}

/** A project may stay closed for long, and a link says itself when it has expired. */
const PENDING_IMAGE_RECOVERY_TTL_MS = 30 * 24 * 3600_000;
const PENDING_IMAGE_RECOVERY_MAX = 24;
const STORE_AGAIN_MS = 10_000;

export const entriesOf = (answer: unknown) => recordsOf(fieldsOf(answer).data);

/** The record of what is paid for and has not landed, oldest first. It outlives the program. */
export function createPaidAnswers(file: string, now: () => number) {
  const stored = listOf(readJson(file)).filter((entry) => isRecord(at(entry, 1)));
  const answers = new Map(stored as [string, PaidAnswer][]);

  let timer: NodeJS.Timeout | undefined;

  function store() {
    clearTimeout(timer);
    // A picture that came within the answer is written at once, or could not be written here either.
    const linked = [...answers].filter(([, { data }]) => !entriesOf(data).some((entry) => entry.b64_json));
    try {
      writeFileAtomic(file, JSON.stringify(linked), 0o600);
    } catch {
      // Until the disk has room they can be fetched only as long as the program runs.
      timer = setTimeout(store, STORE_AGAIN_MS).unref();
    }
  }

  function prune(time = now()) {
    // A large order may fail as a whole, and the date of an earlier start may be wrong: neither alone may end one.
    for (const [id, { createdAt }] of [...answers].slice(0, -PENDING_IMAGE_RECOVERY_MAX)) {
      if (time - createdAt > PENDING_IMAGE_RECOVERY_TTL_MS) answers.delete(id);
    }
  }

  return {
    prune,
    get(id: string) {
      prune();
      return answers.get(id);
    },
    note(id: string, answer: PaidAnswer) {
      answers.set(id, answer);
      prune();
      store();
    },
    forget(id: string) {
      if (answers.delete(id)) store();
    },
    /** Those that were being fetched when the program ended. */
    interrupted: () => [...answers].filter(([, { isFetching }]) => isFetching).map(([id]) => id),
  };
}
