// The first script of a page that stands in a frame: it gets no channels, only the guards. Its address says `own`
// when the window around it is the host's.
import { installFrameGuards } from "./guards";

installFrameGuards(new URLSearchParams(location.search).has("own"));
