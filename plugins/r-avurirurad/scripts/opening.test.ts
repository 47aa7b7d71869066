// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { mount } from "./index";

// The list of models is a promise that never settles, so the test passes only if registration does
// not wait for it.
test("the agent is let in while the gateway's list of models is still on its way", async () => {
  const register = vi.fn();
  window.KELVO_AGENT = { register } as never;
  const nothing = async () => undefined;
  const store = { get: nothing, set: nothing, onChange: () => () => {} };
  const sdk = {
    locale: "zh",
    storage: store,
    config: store,
    models: { list: () => new Promise(() => {}) },
    warn: () => () => {},
    on: () => () => {},
    emit: nothing,
  };
  const panel = mount(document.createElement("div"), sdk as never);
  // Polled because registration may come some time after mount returns.
  await expect.poll(() => register.mock.calls.length, { timeout: 3000 }).toBe(1);
  panel.unmount();
});
