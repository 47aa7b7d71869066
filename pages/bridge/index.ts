/*
 * Builds the frozen object that the page uses as window.kelvoDesktop from the channel table. An
 * event entry becomes a function that subscribes, a notice one that sends without waiting, and a
 * remaining entry one that awaits the reply. Top-level members sit on the object itself, the
 * others under their group's name.
 */
import { channels, type KelvoDesktop, topLevel } from "../../common/channels";
import type { Member } from "../../common/channels/define";
import { unwrapIpcResult } from "./unwrap";
import type { HostWire } from "./wire";

const same = (value: unknown) => value;

/** Builds `kelvoDesktop` from the channel table. Without the host (a plain preview) the page has no bridge. */
function method(wire: HostWire, member: Member): unknown {
  if (member.kind === "event")
    return (listener: (payload: unknown) => void) => wire.listen(member.channel, listener);
  if (member.kind === "notice") return (payload: unknown) => wire.notify(member.channel, payload);
  const { channel, unwrap, pack = same, unpack = same } = member;
  return async (request?: unknown) => {
    const answer = await wire.call(channel, pack(request as never));
    // Without an unwrap entry the reply is handed on whole, so even one with ok false resolves
    // instead of throwing.
    return unpack((unwrap === undefined ? answer : unwrapIpcResult(answer, unwrap)) as never);
  };
}

/**
 * Each group is frozen here because the freeze of the whole bridge is shallow.
 */
const group = (wire: HostWire, members: Record<string, Member>) =>
  Object.freeze(
    Object.fromEntries(Object.entries(members).map(([name, member]) => [name, method(wire, member)])),
  );

const wire = window.hostWire;
if (wire) {
  const bridge = {
    isDesktop: true,
    pathForFile: wire.pathForFile,
    scriptsFollow: wire.scriptsFollow,
    beforeClose: wire.beforeClose,
    ...group(wire, topLevel),
    ...Object.fromEntries(Object.entries(channels).map(([name, members]) => [name, group(wire, members)])),
  };
  window.kelvoDesktop = Object.freeze(bridge) as unknown as KelvoDesktop;
}
