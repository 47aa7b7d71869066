/**
 * Holds the usage text, which render prints for --help or -h and when no mode is given. It is one
 * template literal printed as it stands, so its line breaks and column spacing reach the terminal.
 * Nothing links it to the readers of the options: whoever changes a default there, such as 3
 * columns for --sheet, 3 workers for --png or 24 fps, has to change it here by hand.
 */
export const HELP = `node render.mjs --sheet=0.5,2,4.4 [--cols=3] [--w=640] [--out=out/sheet.jpg]     a contact sheet of these times
node render.mjs --strip=2.0:2.5 [--cols=6] [--w=320] [--out=out/sheet.jpg]       a sheet of every frame of a stretch
    with either: [--crop=x,y,w,h] a rectangle of the frame, or [--crop-at=x,y,w,h] one that follows a world point
node render.mjs --stills=1.2,3.4 [--out=out/stills]                              full-size PNG stills
node render.mjs --png [--range=a:b] [--workers=3] [--out=out/png]                a PNG sequence
node render.mjs --frames [--range=a:b] [--workers=1]                             JPEG frames in out/frames; run it again to go on
node render.mjs --encode [--audio=file] [--out=out/video.mp4]                    out/frames into an MP4
node render.mjs --clip[=a:b] [--audio=file] [--out=out/clip.mp4]                 frames straight into an MP4
node render.mjs --sample[=20] or --sample=10.4:30.4 [--out=out/sample.mp4]       the first seconds or a stretch; never starts the full render

--loop=<name> goes with every mode that draws: a loop of the page in place of the video.
The music (--audio, else PROJECT.audio; --audio=none for none) is muxed into --clip and --encode.
Further: --fps=24, --chrome=<path> (or CHROME_PATH), --ffmpeg=<path> (or FFMPEG_PATH), --soft-gl, --gpu-angle=vulkan|gl-egl.

Run these from a project folder (made by scripts/new_project.mjs). Exit codes: 0 ok, 1 usage error, 2 missing dependency.`;
