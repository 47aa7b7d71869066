/*
 * Builds a connector from the shared factory with TouchDesigner's settings, exports its
 * `prepareConnector`, and then awaits its `run` with this module's URL.
 */
import { createConnector } from "../../_shared/desktop/connector";

const connector = createConnector({
  connectorId: "touchdesigner",
  name: "TouchDesigner",
  control: "network control",
  closingHelp:
    "Read the actual project and target network through the current conversation before editing. This prepares the registered TouchDesigner connector; it neither installs TouchDesigner nor imports its in-project connection component.",
});

export const { prepareConnector } = connector;

await connector.run(import.meta.url);
