import type { CanvasModule } from "../core/canvas";
import { installImageToolTable } from "./tools";

/** The tools of finished pictures. Each adds itself; a new one is one more line here. */
export const imageToolModules: CanvasModule[] = [installImageToolTable];
