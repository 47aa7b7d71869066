// Built on its own with the form "vendor" and loaded by `loadDriver`, which keeps it out of the readable scripts.
export { launch } from "puppeteer-core";
