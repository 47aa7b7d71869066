import { createConnector } from "../../_shared/desktop/connector";
import { createHost } from "../../_shared/desktop/host";
import { repairWindowsDependencies } from "./windows-dependencies";

export const host = createHost({
  vendor: "Blender Foundation",
  exe: "blender.exe",
  macName: "blender",
  launchVariable: "WEXO_BLENDER_LAUNCH_APP",
});

export const connector = createConnector({
  connectorId: "blender",
  name: "Blender",
  control: "add-on",
  closingHelp:
    "Read the actual scene through the current conversation before editing. This prepares the community Blender connector and does not switch providers.",
  repair: repairWindowsDependencies,
});
