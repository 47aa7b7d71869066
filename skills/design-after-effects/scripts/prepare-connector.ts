/*
 * Sets up the shared connector for After Effects, exports its preparation function and passes it
 * this module's URL to run.
 */
import { createConnector } from "../../_shared/desktop/connector";

const connector = createConnector({
  connectorId: "after-effects",
  name: "AE",
  control: "bridge",
  closingHelp:
    "Pass packageDir to ae-host.mjs inspect even when startupSupported is false: that flag describes a launcher declared by the package, not the compatibility adapters of this skill.",
});

export const { prepareConnector } = connector;

await connector.run(import.meta.url);
