import type { Accounts } from "./accounts";
import type { Bots } from "./bots";
import type { Said, Sent } from "./bots/log";
import type { createChat } from "./chat";
import type { Answer, Asked } from "./chat/asked";
import type { CreatorFault, Creators, Post } from "./creators";
import type { createFaults, Fault } from "./faults";
import { Refusal, type Routes } from "./http";
import type { PictureOrder } from "./images";
import type { createPay } from "./pay";
import type { createSite } from "./site";
import { BUCKETS, type Bucket, type Store } from "./store";
import type { TaskFailure, Tasks } from "./tasks";
import type { SubmittedFilm } from "./videos";

/** How tests steer the gateway; each takes at most one argument, so that it can travel as JSON. */
export interface Control {
  /** Something goes wrong with the next matching requests. */
  fail(fault: Fault): void;
  /** How many requests have arrived and wait for the end of their `delay`. */
  delayed(): number;
  /** Nothing goes wrong any more. */
  clear(): void;
  /** Paid submissions so far: image, video, speech, transcription, voice, chat, prompt. */
  paid(): Record<string, number>;
  /** Model, tier, shape and length of the film that was ordered last. */
  lastFilm(): string;
  /** The newest requests for pictures that were carried out, the oldest first. */
  lastPictures(): PictureOrder[];
  /** The latest video submissions, in their order. */
  films(): SubmittedFilm[];
  /** The code last sent to a phone number. */
  code(phone: string): string | undefined;
  /** Pays an order, by default the newest; answers its id. */
  pay(orderId?: string): string;
  /** Sets what is left in a quota, for one phone number or for everybody. */
  quota(change: { phone?: string; bucket: Bucket; left: number }): void;
  /** One more key for an account, with so much of every quota; answers its text, which `fail` can name. */
  addKey(wish: { phone: string; left: number }): string;
  /** Keeps every task running until it is called with false. */
  hold(keep: boolean): void;
  /** The next task fails; what it cost is given back, unless its result can be recovered. */
  failTask(failure?: TaskFailure): void;
  /** The next submission is answered with an old task, by default the newest, and not charged. */
  reuseTask(id?: string): void;
  /** The next chat requests get these answers, one each. */
  answer(answers: Answer | Answer[]): void;
  /** The newest chat request. */
  lastChat(): Asked | undefined;
  /** What has arrived at the creator sites. */
  posts(): Post[];
  /** How often a draft or publish button was pressed there. */
  presses(): number;
  /** A creator site misbehaves until this is called without a fault. */
  creatorFault(wish: { platform: string; fault?: CreatorFault }): void;
  /** Somebody writes to a bot. */
  botSay(message: Said): void;
  /** The WeChat code is scanned and confirmed. */
  botScan(): void;
  /** What the bots have sent. */
  botSent(): Sent[];
  /** The QQ bot's connection breaks. */
  botDrop(): void;
}

interface Options {
  store: Store;
  accounts: Accounts;
  faults: ReturnType<typeof createFaults>;
  site: ReturnType<typeof createSite>;
  pay: ReturnType<typeof createPay>;
  tasks: Tasks;
  creators: Creators;
  bots: Bots;
  videos: Pick<Control, "lastFilm" | "films">;
  images: Pick<Control, "lastPictures">;
  chat: ReturnType<typeof createChat>;
}

export function createControl({
  store,
  accounts,
  faults,
  site,
  pay,
  tasks,
  videos,
  images,
  chat,
  creators,
  bots,
}: Options): Control {
  const { state, save } = store;
  return {
    fail: faults.add,
    delayed: faults.delayed,
    clear() {
      faults.clear();
      tasks.clear();
      chat.clear();
      creators.clear();
    },
    paid: () => state.paid,
    lastFilm: videos.lastFilm,
    lastPictures: images.lastPictures,
    films: videos.films,
    code: site.codeOf,
    pay: pay.payFor,
    quota({ phone, bucket, left }) {
      const owner = Object.values(state.accounts).find((account) => account.phone === phone);
      for (const key of Object.values(state.keys)) {
        if (!phone || key.uid === owner?.uid) key.left[bucket] = left;
      }
      save();
    },
    addKey({ phone, left }) {
      const owner = Object.values(state.accounts).find((account) => account.phone === phone);
      if (!owner) throw new Refusal(404, "not_found", `没有账号 ${phone}`);
      const key = accounts.createKey(owner, "备用");
      for (const bucket of BUCKETS) key.left[bucket] = key.total[bucket] = left;
      save();
      return key.secret;
    },
    hold: tasks.hold,
    failTask: tasks.failNext,
    reuseTask: tasks.reuse,
    answer: chat.script,
    lastChat: chat.last,
    posts: creators.posts,
    presses: creators.presses,
    creatorFault: creators.fault,
    botSay: bots.say,
    botScan: bots.scan,
    botSent: bots.sent,
    botDrop: bots.drop,
  };
}

/** The same commands for another process that knows the token. */
export function controlRoutes(control: Control, token: string): Routes {
  return {
    "POST /practice/:command": ({ params, headers, body }) => {
      if (headers.authorization !== `Bearer ${token}`) throw new Refusal(403, "forbidden", "只供测试使用");
      const command: unknown =
        Object.hasOwn(control, params.command) &&
        (control as unknown as Record<string, unknown>)[params.command];
      if (typeof command !== "function")
        throw new Refusal(404, "not_found", `没有「${params.command}」这个命令`);
      return { json: { result: command(body.argument) } };
    },
  };
}

/** `Control` from outside: every command answers a promise. */
export type RemoteControl = {
  [Command in keyof Control]: (
    ...argument: Parameters<Control[Command]>
  ) => Promise<ReturnType<Control[Command]>>;
};

export function remoteControl(address: () => Promise<string>, token: string): RemoteControl {
  return new Proxy({} as RemoteControl, {
    get: (_, command) => async (argument?: unknown) => {
      const response = await fetch(`${await address()}/practice/${String(command)}`, {
        method: "POST",
        headers: { authorization: `Bearer ${token}`, "content-type": "application/json" },
        body: JSON.stringify({ argument }),
      });
      const { result, error } = (await response.json()) as { result: never; error?: { message?: string } };
      if (!response.ok) throw new Error(`practice.${String(command)}: ${error}`);
      return result;
    },
  });
}
