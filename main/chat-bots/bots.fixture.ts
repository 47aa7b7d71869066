/*
 * Sets up a chat bot manager for tests, with practice services in place of the real platforms and
 * a temporary folder for its files. The agent's run is a mock, and the canvas is a plain list of
 * nodes that `make` adds to and `land` completes. Other helpers link a channel, let a sender in,
 * restart the manager or wait until messages have gone out. Most waiting is done by polling, since
 * the manager works in the background. Everything is stopped and removed when the test ends.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, vi } from "vitest";
import type { AgentRunSummary } from "../../common/records/agent";
import { NODE_MISSING, type NodeView } from "../../common/records/node-view";
import { startGateway } from "../../practice/server";
import type { MadeNode } from "../agent/canvas-bridge";
import { createSecretStore } from "../base/secret-store";
import { createMediaFolder } from "../gateway/media-folder";
import { botServices } from "../settings";
import { createKnowledgeBase } from "../stores/knowledge-base";
import { type ChannelManagerOptions, createChannelManager } from "./manager";

/**
 * A run that went well, with one step and a short reply; a test passes only the fields it cares
 * about.
 */
export const summary = (more: Partial<AgentRunSummary> = {}) =>
  ({
    steps: 1,
    stopReason: "reply",
    reply: "好了",
    generatedMedia: [],
    toolCalls: [],
    workspace: "微信对话",
    ...more,
  }) as AgentRunSummary;

/**
 * Reversing twice gives the bytes back, so one function both encrypts and decrypts. The copy
 * matters, because `reverse` works in place and would change the caller's bytes.
 */
const turned = (bytes: Uint8Array) => Buffer.from(bytes).reverse();

/** The manager with the practice services around it, and the agent in the test's hands. */
export async function startBots(stored?: string) {
  const folder = mkdtempSync(join(tmpdir(), "kelvo-bots-"));
  const [userData, root] = [join(folder, "data"), join(folder, "root")];
  const mediaDir = join(userData, "media");
  for (const one of [mediaDir, root]) mkdirSync(one, { recursive: true });
  // Must be written before the manager is opened, so that it starts from these settings.
  if (stored) writeFileSync(join(userData, "channels.json"), stored);
  const gateway = await startGateway({ dir: join(folder, "practice") });
  const { control } = gateway;
  const runTask = vi.fn<ChannelManagerOptions["runTask"]>(async () => summary());
  const places = () => ({ mediaDir, userDataDir: userData, allowedRoots: [root] });
  const nodes: (Partial<NodeView> & { id: string; project: string })[] = [];
  // Does nothing until a manager registers its listener. After a restart the new manager's
  // listener replaces the old one.
  let made: (node: MadeNode) => void = () => {};
  const canvas: ChannelManagerOptions["canvas"] = {
    onMade: (listener) => void (made = listener),
    async call(_, { id } = {}, { workspace } = {}) {
      if (!id) return { ok: true, error: "" };
      // A node is found only under the project it is in now, so asking in the wrong project gives
      // the same error as a node that is gone.
      const node = nodes.find((one) => one.id === id && one.project === workspace);
      return { ok: Boolean(node), error: node ? "" : NODE_MISSING, data: node };
    },
  };
  /** Called in place of each pause while somebody else works on a project. */
  const whileBusy = vi.fn();
  const account = { name: "anna" };
  const prepareProject = vi.fn(async (_: string, __: boolean) => true);
  const open = () =>
    createChannelManager({
      userData,
      runTask,
      places,
      appVersion: "1.0.0",
      log: () => {},
      wait: async () => whileBusy(),
      secrets: createSecretStore({
        available: () => true,
        encrypt: (text) => turned(Buffer.from(text)),
        decrypt: (bytes) => turned(bytes).toString(),
      }),
      services: botServices(gateway.origin),
      canvas,
      prepareProject,
      onlyCosts: (tool) => tool === "generate_image",
      payer: () => account.name,
      arrived: async () => undefined,
      saveMedia: createMediaFolder(mediaDir).saveMedia,
      knowledge: createKnowledgeBase({ userData }),
    });
  const manager = open();
  manager.start();
  // Follows restarts, so that cleanup stops the manager now at work. The returned `manager` and
  // the helpers that use it stay with the first one.
  let running = manager;
  onTestFinished(async () => {
    // The manager stops before the gateway it talks to closes, and the folder goes last, when
    // nothing writes to it any more.
    await running.stop();
    await gateway.close();
    rmSync(folder, { recursive: true, force: true });
  });

  const online = (channel: "weixin" | "qqbot") =>
    expect.poll(() => manager.snapshot()[channel].runtime.state).toBe("connected");
  return {
    manager,
    control,
    runTask,
    places,
    userData,
    mediaDir,
    root,
    online,
    whileBusy,
    account,
    prepareProject,
    /** A run puts a picture on the canvas of the project to which it has gone over. */
    make(runId: string, name: string, isAgents = true, project = "海报", status = "ready") {
      const path = join(mediaDir, `${name}.png`);
      // Written even for a node that is not ready, since `land` later points to this same path.
      // The content comes from the name, so different pictures have different bytes.
      writeFileSync(path, name.repeat(9));
      const isMade = status === "ready";
      const type = isMade ? "image" : "video";
      // An unfinished node has no path and does not count as the agent's yet, whatever the caller
      // passed; `land` sets both.
      nodes.push({ id: name, type, isAgents: isAgents && isMade, project, status, ...(isMade && { path }) });
      made({ runId, nodeId: name, workspace: project });
    },
    /** What was still being made is there. */
    land(name: string, project?: string) {
      // Changes the listed node itself, so the canvas shows the new state at the next call. A name
      // that was never made throws.
      Object.assign(nodes.find(({ id }) => id === name)!, {
        ...(project && { project }),
        status: "ready",
        isAgents: true,
        path: join(mediaDir, `${name}.png`),
      });
    },
    /** As the next start of the program finds it. */
    async restart(meanwhile = () => {}) {
      // The old manager has to finish before a new one opens the same folder. `meanwhile` runs
      // after the new one is created and before it starts.
      await running.stop();
      running = open();
      meanwhile();
      running.start();
    },
    async bindWeixin() {
      await manager.login.start();
      control.botScan();
      await online("weixin");
      manager.updateRemote({ enabled: true });
    },
    async connectQq() {
      await manager.saveQq({ appId: "1024", secret: "practice" });
      await manager.toggle("qqbot", true);
      await online("qqbot");
      manager.updateRemote({ enabled: true });
    },
    /** Somebody writes for the first time, and is let in. */
    async approve(channel: "weixin" | "qqbot", from: string, group?: string) {
      control.botSay({ channel, from, group, text: "你好" });
      // Looks only at the first in the queue, so an earlier sender still waiting would make this
      // time out.
      await expect.poll(() => manager.snapshot().pendingSenders[0]?.senderId).toBe(from);
      manager.approve(channel, from);
    },
    /** Nobody but so many waits for an answer any more. */
    settled: (left = 0) =>
      expect
        .poll(() => JSON.parse(readFileSync(join(userData, "channel-orders.json"), "utf8")))
        .toHaveLength(left),
    async sent(count: number) {
      // Waits for at least so many but returns everything sent so far, which may be more.
      await expect.poll(() => control.botSent().length).toBeGreaterThanOrEqual(count);
      return control.botSent();
    },
  };
}
