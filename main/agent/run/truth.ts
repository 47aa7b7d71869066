import type { RunNode, ToolCallRecord } from "../../../common/records/agent";
import { type NodeView, nodesIn } from "../../../common/records/node-view";
import { cutTo, listOf, recordsOf } from "../../../common/values";
import { FILMS_FOLLOW } from "../unattended";
import { SUBMITS, workOf } from "./admission";
import { wantsMedia } from "./reading";
import type { Run } from "./state";

/** What a run has done, by its calls. What the model says of it is not asked. */

function hasChanged({ services }: Run, { ok, sideEffect, tool, node_id }: ToolCallRecord): boolean {
  const changes = sideEffect !== "none" || services.registry.get(tool)?.changes;
  return ok && (changes === "node" ? node_id !== null : changes === true);
}
export const made = (run: Run, kind: RegExp) =>
  run.state.toolCalls.some((call) => kind.test(call.tool) && hasChanged(run, call));
export const madeSince = (run: Run, first: number) =>
  run.state.toolCalls.slice(first).some((call) => !call.isEarlier && hasChanged(run, call));
export const madeAnything = (run: Run, first = 0) =>
  madeSince(run, first) || run.state.subtasks.some(({ ok, filesChanged }) => ok || filesChanged.length > 0);

/** What a run has made or changed on the canvas, the newest last. What it had told before it was continued is not news. */
export function nodesOf(run: Run): RunNode[] {
  const { resume } = run.input;
  const told = resume && resume.stopReason !== "interrupted" ? listOf(resume.toolCalls).length : 0;
  const own = run.state.toolCalls.slice(told).filter((call) => !call.isEarlier && hasChanged(run, call));
  return nodesOfCalls(own).map((node) => ({ ...node, seen: run.state.seen[node.id] }));
}
export const nodesOfCalls = (calls: readonly ToolCallRecord[]): RunNode[] => {
  const ids = calls.flatMap(({ node_ids, node_id }) => node_ids ?? node_id ?? []);
  return [...new Set(ids.reverse())].reverse().map((id) => ({ id }));
};

/** Whether there was work to do and nothing of it has succeeded, whatever the reply makes of it. */
export async function wasInVain(run: Run): Promise<boolean> {
  const { state, refused, limit, services } = run;
  const works = state.subtasks.map(({ ok, filesChanged }) => ok || filesChanged.length > 0);
  const paid = state.toolCalls.filter(({ sideEffect }) => sideEffect === "cost").map(({ ok }) => ok);
  // Whoever allows no credits has the run do without.
  const missing = refused.filter(
    ({ sideEffect, isExcused }) => sideEffect === "cost" && !isExcused && limit.maxCredits > 0,
  );
  const waiting = new Set(limit.maxCredits > 0 ? waitingCards(run).values() : []);
  // What was drawn for a film is not the film.
  const isFilm = (call: ToolCallRecord) =>
    call.tool === "submit_video_node" || services.registry.get(call.tool)?.leaves === "edited film";
  const lacksFilm =
    waiting.has("video") && !state.toolCalls.some((call) => isFilm(call) && hasChanged(run, call));
  const wantsFilm = lacksFilm && (await wantsMedia(run, WAITING.video));
  if (wantsFilm || state.generatedMedia.length > 0) return wantsFilm;
  // A card that stands in for the picture or the script is not what was wanted.
  const main = [...works, ...paid, ...missing.map(() => false)];
  if (main.length > 0) return !main.includes(true);
  const others = [...waiting].filter((kind) => kind !== "video" || !lacksFilm);
  if (waiting.size > 0)
    return others.length > 0 && wantsMedia(run, others.map((kind) => WAITING[kind]).join("、"));
  // Who asks back in a chat is answered there; a task has no other turn.
  const isLeft = run.left !== "none" && !(run.left === "told" && run.input.channelContext);
  const hasWork =
    refused.length > 0 || state.toolCalls.some(({ sideEffect }) => sideEffect !== "none") || isLeft;
  return hasWork && !madeAnything(run);
}

/** Whether nothing was bought or sent, nor may have been: then all of it may be done again. */
export const isFree = ({ state }: Run): boolean =>
  !state.toolCalls.some(
    ({ sideEffect, ok, credits, isUnclear }) =>
      credits > 0 || isUnclear || (ok && (sideEffect === "cost" || sideEffect === "external")),
  );

/** Whether the last thing that went wrong is what the user does not allow, or has not paid for. */
export function wasForbidden({ refused, state }: Run): boolean {
  const last = refused.at(-1);
  const failed = state.toolCalls.slice(last?.after).findLast(({ ok }) => !ok);
  return (failed ? failed.isUnpaid : last?.isForbidden) === true;
}

/** The step of a call: its id without the call's own number. */
export const stepOf = (id: string) => id.replace(/\d+$/, "");

type Failure = Pick<ToolCallRecord, "title" | "isUnclear" | "sideEffect"> & { reason?: string };

/** Calls that were to spend or to change something and failed, unless a later step has made it good. */
export function failed({ state, refused }: Run): Failure[] {
  const { toolCalls } = state;
  const broken = toolCalls.flatMap((call, index) =>
    call.ok || call.isEarlier || call.sideEffect === "none" ? [] : { ...call, after: index + 1 },
  );
  const due = refused
    .filter(({ isExcused }) => !isExcused)
    .map((call) => ({ ...call, about: "", isUnclear: false }));
  return [...broken, ...due].filter(({ id, tool, about, after }) => {
    // Another picture does not stand in for the one that is missing.
    const isSame = (call: ToolCallRecord) => !about || !call.about || call.about === about;
    const makesGood = (call: ToolCallRecord) =>
      call.ok && call.tool === tool && stepOf(call.id) !== stepOf(id) && isSame(call);
    return !toolCalls.slice(after).some(makesGood);
  });
}

/** Tools that the user has not agreed to, once for each time since the last yes. */
const declined = ({ declined, services }: Run): { title: string }[] =>
  [...declined].flatMap(([tool, times]) => {
    const title = services.registry.get(tool)?.title;
    return title ? Array(times).fill({ title }) : [];
  });

/** What waits on the canvas to be made, by its kind. */
const WAITING: Record<string, string> = { video: "视频", image: "图片", audio: "音频" };

const idsOf = ({ node_id, node_ids }: ToolCallRecord) => [node_ids ?? node_id ?? []].flat();

/** Cards that the run has laid for media and neither ordered nor taken away: their ids with their kinds. */
export function laidCards({ state }: Run): Map<string, string> {
  const done = state.toolCalls.filter(({ ok }) => ok);
  const laid = done.flatMap((call) => {
    const kind = call.tool === "generate_video" ? "video" : call.laid;
    return kind ? idsOf(call).map((id) => [id, kind] as const) : [];
  });
  const cards = new Map(laid);
  const made = done.filter(({ sideEffect }) => sideEffect === "cost").flatMap(idsOf);
  const gone = state.toolCalls.flatMap(({ deletedIds }) => deletedIds ?? []);
  for (const id of [...made, ...gone]) cards.delete(id);
  return cards;
}

function waitingCards(run: Run) {
  // The program submits films itself when the run is over.
  const isFollowed = run.input.extraSystemRules?.includes(FILMS_FOLLOW);
  const waits = ([id, kind]: [string, string]) =>
    !run.settledCards.includes(id) && !(isFollowed && kind === "video");
  return new Map([...laidCards(run)].filter(waits));
}

/** Whoever orders what is there would pay for a part of the film. */
const lacksClips = (run: Run) => made(run, /^generate_video$/) && run.flow?.isHalfDone?.() === true;

const ownCalls = ({ state }: Run) => state.toolCalls.filter(({ ok, isEarlier }) => ok && !isEarlier);
const isJoin = ({ tool }: ToolCallRecord) => tool === "video_stitch_clips";
const isFilming = ({ tool }: ToolCallRecord) => tool === "submit_video_node";

/** What was made before its prompt was changed, and not since. A new picture or sound is often another card. */
function outdatedIn(run: Run, nodes: NodeView[]): string[] {
  const calls = ownCalls(run);
  const typeOf = (id: string) => nodes.find((node) => node.id === id)?.type ?? "";
  const changeOf = (id: string) => calls.findLastIndex((call) => call.rewords && call.node_id === id);
  const film = calls.findLast(isJoin)?.node_id;
  const newest = nodes.find(({ id }) => id === film)?.shots ?? [];
  // From a phone no made clip can be replaced on its card: another one takes its place when the film is joined again.
  const isNewestOf = (shots: string[]) =>
    shots.some((shot, at) => shot === newest[at]) || shots.every((shot) => changeOf(shot) >= 0);
  const earlier = nodes.flatMap(({ shots }) => (shots && isNewestOf(shots) ? [shots] : []));
  return nodes.flatMap(({ id, type, status }) => {
    const changed = changeOf(id);
    // Another clip may also have come before it.
    const successors = newest.includes(id) ? [] : earlier.map((shots) => newest[shots.indexOf(id)]);
    const isAnew = (made: string) =>
      made === id || successors.includes(made) || (type !== "video" && typeOf(made) === type);
    const bought = calls.slice(changed).filter(({ sideEffect }) => sideEffect === "cost");
    const isOld =
      changed >= 0 && type in WAITING && status === "ready" && !bought.flatMap(idsOf).some(isAnew);
    return isOld ? id : [];
  });
}

/** Whether a film lies there that was joined from one which the run has made anew, and none was joined since. */
function hasOldJoin(run: Run, nodes: NodeView[]): boolean {
  const calls = ownCalls(run);
  const anew = calls
    .slice(calls.findLastIndex(isJoin) + 1)
    .filter(isFilming)
    .flatMap(idsOf);
  return nodes.some(({ status, shots }) => status === "ready" && shots?.some((shot) => anew.includes(shot)));
}

/** The user may have ordered or deleted some of them while the run was still at work. */
export async function lookAtCards(run: Run) {
  const { canvas, workspace } = run.context;
  const cards = laidCards(run);
  const hasMade = ({ rewords, tool }: ToolCallRecord) => rewords || tool === "submit_video_node";
  if (cards.size === 0 && !run.state.toolCalls.some(hasMade)) return;
  const listed = await canvas.call("canvas_list_nodes", { with_shots: true }).catch(() => undefined);
  if (!listed?.ok) return;
  const nodes = nodesIn(listed);
  run.outdated = outdatedIn(run, nodes).length;
  run.hasOldJoin = hasOldJoin(run, nodes);
  // On another project they would all be missing.
  const isHome = workspace === (run.input.workspace ?? "");
  run.settledCards = [...cards.keys()].filter((id) => {
    const node = nodes.find((one) => one.id === id);
    return node ? node.status !== "empty" : isHome;
  });
}

/** When nothing has succeeded that changes anything, and nothing has gone wrong either. */
export const NOTHING_DONE = "没有新增或修改内容";

/** 「画一张」「配音」没有成功; of a tool that has also done its work, how often: 「画一张」有 1 次没有成功. */
function tell({ state }: Run, calls: { title: string }[], fact: string): string[] {
  const titles = [...new Set(calls.map(({ title }) => title))];
  const hasWorked = (title: string) => state.toolCalls.some((call) => call.ok && call.title === title);
  const never = titles.filter((title) => !hasWorked(title)).map((title) => `「${title}」`);
  const times = (title: string) => calls.filter((call) => call.title === title).length;
  return [
    ...(never.length > 0 ? [never.join("") + fact] : []),
    ...titles.filter(hasWorked).map((title) => `「${title}」有 ${times(title)} 次${fact}`),
  ];
}

/** The same work on the same site: its title may be another one by the time it is sent, and a cover may stand beside it. */
const isSamePost = (post: ToolCallRecord, call: ToolCallRecord) =>
  call.tool === post.tool &&
  call.about?.split(" ")[0] === post.about?.split(" ")[0] &&
  (!post.from || !call.from || post.from.some((id) => call.from!.includes(id)));
/** Whether a later call may have sent a post that was only filled in: by its button, or as a whole. */
const maySend = (post: ToolCallRecord, call: ToolCallRecord) =>
  call.tool === "browser_act" || (isSamePost(post, call) && (call.isUnclear || (call.ok && !call.unposted)));
const lacksPost = ({ state: { toolCalls } }: Run) =>
  toolCalls.some(
    (post, at) =>
      post.unposted && !post.isEarlier && !toolCalls.slice(at).some((call) => maySend(post, call)),
  );

const NAMED = 3;
/** Files of the user's that a command has deleted, perhaps beside what it was to do, and that no later task has written. */
function deletedFiles({ state }: Run): string {
  const files = recordsOf(state.subtasks.flatMap(({ filesChanged }) => filesChanged));
  const last = new Map(files.map((file) => [file.rel, file]));
  const gone = [...last.values()].filter(({ lost }) => lost).map(({ rel }) => `「${rel}」`);
  const more = gone.length > NAMED ? `等 ${gone.length} 个文件` : "";
  return gone.length > 0 ? `文件夹里删除了${gone.slice(0, NAMED).join("")}${more}` : "";
}

/** What the user should know of the run, whatever its reply says. `underWay`: paid tools that have not answered yet. */
export function recordOf(run: Run, underWay: readonly string[] = []): string {
  const { state, leftOut, input } = run;
  const missing = failed(run);
  const calls = missing.filter(({ reason }) => !reason);
  const reasons = [...new Set(missing.flatMap(({ reason }) => reason ?? []))];
  const lost = calls.filter(({ isUnclear }) => isUnclear);
  const lostPaid = lost.filter(({ sideEffect }) => sideEffect === "cost");
  // A film's earlier run leaves its open calls to the next; they are not what that one did.
  const isOwn = (tool: string) =>
    !!input.resume ||
    underWay.includes(tool) ||
    state.toolCalls.some((call) => !call.isEarlier && call.tool === tool);
  const open = Object.entries(state.unclear).flatMap(([tool, title]) =>
    isOwn(tool) && !lostPaid.some((call) => call.title === title) ? { title } : [],
  );
  const paid = [...lostPaid, ...open];
  const isPaid = ({ title }: Failure) => paid.some((call) => call.title === title);
  const brokenTask = state.subtasks.at(-1)?.ok === false ? [{ title: "代码任务" }] : [];
  // Its film is made while the call is under way, and the program may end there.
  const mayBeOrdered = (node_id: string) => state.unclearWork.has(workOf(SUBMITS, { node_id }));
  const waiting = [...waitingCards(run)].flatMap(([id, kind]) => (mayBeOrdered(id) ? [] : kind));
  const facts = [
    ...tell(run, [...calls.filter((call) => !call.isUnclear && !isPaid(call)), ...brokenTask], "没有成功"),
    ...tell(run, paid, "结果不明，可能已经计费"),
    // A post, for instance, that nobody has confirmed.
    ...tell(
      run,
      lost.filter(({ sideEffect }) => sideEffect !== "cost"),
      "结果不明，可能已经完成",
    ),
    ...tell(run, declined(run), "没有经你同意，没有执行"),
    ...reasons.flatMap((reason) =>
      tell(
        run,
        missing.filter((call) => call.reason === reason),
        `没有执行：${reason}`,
      ),
    ),
    deletedFiles(run),
    leftOut > 0 && `还有 ${leftOut} 个步骤没有执行`,
    lacksClips(run) && "片子还有分段没有建成视频节点",
    run.flow?.isBehind?.() && "片子的视频节点还没有照新分镜更新",
    ...Object.entries(WAITING).map(([kind, name]) => {
      const count = waiting.filter((one) => one === kind).length;
      return count > 0 && `${count} 个${name}节点等待提交`;
    }),
    lacksPost(run) && "作品已填好，还没有发布",
    run.outdated > 0 && `${run.outdated} 个节点改过，还没有重新生成`,
    run.hasOldJoin && "拼好的成片还是旧的",
  ].filter(Boolean);
  return facts.join(" · ") || (madeAnything(run) ? "" : NOTHING_DONE);
}

const ABOUT_CHARS = 40;
/** What the run has done, for somebody who judges its reply. `coming`: what is still being made on the canvas. */
export function deedsOf(run: Run, coming: readonly string[] = []): string {
  const calls = run.state.toolCalls
    .slice(run.passedOn)
    .filter(({ ok, isEarlier }) => ok && !isEarlier)
    .map(({ title, about }) => title + (about ? `「${cutTo(about, ABOUT_CHARS)}」` : ""));
  const facts = [
    calls.length > 0 && `做过：${calls.join("、")}`,
    !madeAnything(run, run.passedOn) && NOTHING_DONE,
    recordOf(run),
    ...run.state.questions.map(({ question, answer }) => `问过用户「${question}」，他答「${answer}」`),
    coming.length > 0 && `画布上还在生成：${coming.join("、")}`,
  ];
  return [...new Set(facts.filter(Boolean))].join("\n");
}
