import type { KelvoDesktop } from "../../common/channels";

const nothing = async () => undefined;

/** A bridge of which a test gives what it needs; all else answers nothing. */
export const wholeBridge = (given: object): KelvoDesktop =>
  new Proxy(given as KelvoDesktop, {
    get(groups, name) {
      const member = Reflect.get(groups, name);
      if (!["object", "undefined"].includes(typeof member) || typeof name === "symbol") return member;
      // What was not given may be a group or an operation of the bridge itself.
      return new Proxy(member ?? nothing, {
        get: (members, name) => Reflect.get(members, name) ?? nothing,
      });
    },
  });
