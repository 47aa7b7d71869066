import { execFileSync } from "node:child_process";

/** Ten seconds with sound: a still, a pan from 4.1 s, a still from 7 s. */
export function makeStudyFilm(file: string): void {
  const graph = [
    "smptebars=s=640x360:r=10:d=4.1[a]",
    "color=white:s=1280x360:r=10:d=2.9,drawgrid=w=160:h=120:t=30:c=orange,crop=640:360:x='t*100':y=0[b]",
    "color=navy:s=640x360:r=10:d=3[c]",
    "[a][b][c]concat=n=3,format=yuv420p",
    "sine=d=10",
  ];
  execFileSync("ffmpeg", ["-v", "error", "-filter_complex", graph.join(";"), "-preset", "ultrafast", file]);
}
