/*
 * Sets up a desktop connector for Photoshop, exports its prepare function for other modules, and
 * passes the module's own URL to the connector's run.
 */
import { createConnector } from "../../_shared/desktop/connector";

const connector = createConnector({
  connectorId: "photoshop",
  name: "Photoshop",
  control: "document control",
  closingHelp:
    "Read the actual document list through the current conversation before editing. This prepares the registered Photoshop connector and loads no application plug-ins.",
});

export const { prepareConnector } = connector;

await connector.run(import.meta.url);
