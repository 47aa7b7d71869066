import { connector } from "./blender";

export const { prepareConnector } = connector;

await connector.run(import.meta.url);
