/*
 * Looks for a Chromium-based browser by handing findBrowser the user's OM_CHROME, then macOS app
 * paths, then command names.
 */
import { findBrowser, thisMachine } from "../../../../../_shared/programs";

const APPS = ["Google Chrome", "Chromium", "Microsoft Edge"].map(
  (app) => `/Applications/${app}.app/Contents/MacOS/${app}`,
);
const NAMES = ["google-chrome", "chromium", "chromium-browser", "microsoft-edge"];

export const findChrome = (machine = thisMachine()) =>
  findBrowser([machine.env.OM_CHROME, ...APPS, ...NAMES], machine);
