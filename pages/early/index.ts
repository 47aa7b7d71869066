// Runs before anything is drawn, so that a dark page never flashes white.
import { readStored } from "../shell/storage";

const system = window.matchMedia("(prefers-color-scheme: dark)").matches ? "dark" : "light";
document.documentElement.dataset.theme =
  (readStored("kelvo-ui-theme") ?? system) === "dark" ? "dark" : "light";
