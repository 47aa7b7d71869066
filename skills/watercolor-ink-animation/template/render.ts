/*
 * Hands the command line and this module's location to the shared renderer.
 */
import { runAsProgram } from "../../_shared/front";
import { render, tell } from "../renderer/start";

await runAsProgram(import.meta.url, (args) => render(args, import.meta.url), tell);
