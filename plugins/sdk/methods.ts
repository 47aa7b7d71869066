/*
 * Keeps the functions a panel offers by name and runs them when the host asks. Each request gets
 * one result or error under its own id, and the panel's state is published after methods that may
 * have changed it. Registering, and finding the host again, publishes the state and then the list
 * of names.
 */
import { HOST_FOUND_AGAIN, isReadOnlyMethod, METHOD_REQUEST } from "../../common/plugins/records";
import { asText, type Fields, fieldsOf, isRecord, reasonOf } from "../../common/values";
import type { Bridge } from "./bridge";

export type Methods = Record<string, (args: Fields) => unknown>;

/** The methods through which the agent works a panel. */
export function createMethodRegistry({ call, on }: Bridge) {
  const methods = new Map<string, Methods[string]>();

  async function publishState() {
    const names = [...methods.keys()];
    // The exact names are tried in this order; failing them, the first registered name ending in
    // ".get" serves as the state.
    const name =
      ["state.get", "state", "get"].find((one) => methods.has(one)) ??
      names.find((one) => one.endsWith(".get"));
    const read = async () => methods.get(name ?? "")?.({});
    await call("plugin.state", { state: await read().catch(() => null) });
  }

  async function answer({ id, method, args }: Fields) {
    try {
      const run = methods.get(asText(method));
      if (!run) throw new Error(`面板没有实现方法 ${method}`);
      const data = await run(fieldsOf(args));
      // Before the answer, so that whoever reads on sees what was done.
      if (!isReadOnlyMethod(asText(method))) await publishState();
      await call("plugin.response", { id, ok: true, data });
    } catch (error) {
      await call("plugin.response", { id, ok: false, error: reasonOf(error) });
    }
  }
  const register = () =>
    void publishState().finally(() => call("plugin.ready", { methods: [...methods.keys()] }));
  on(({ event, data }) => event === METHOD_REQUEST && answer(fieldsOf(data)));
  on(({ event }) => event === HOST_FOUND_AGAIN && methods.size > 0 && register());

  return {
    // May be called repeatedly: names add up, and a later function replaces an earlier one of the
    // same name. Entries that are not functions are skipped.
    handle(more: Methods): boolean {
      if (!isRecord(more)) return false;
      for (const [name, run] of Object.entries(more)) if (typeof run === "function") methods.set(name, run);
      register();
      return true;
    },
  };
}
