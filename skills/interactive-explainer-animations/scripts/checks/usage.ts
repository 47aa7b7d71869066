/**
 * Holds the help text of the turn checks as one plain string. The first form takes a build script
 * and needs no browser, and the second takes a page and chooses its checks by switches. Nothing is
 * filled in from the code: the 24 angles, the 3 runs of 240 frames, the limits of 4 and 1000
 * pixels and the nudge of 0.02° are constants in the checks, so whoever changes one there must
 * change it here as well.
 */
export const USAGE = `node scripts/turn-check.mjs <build.mjs> --fidelity [--angles 7,37,...]
node scripts/turn-check.mjs <page> [--order] [--pops] [--lines] [--perf] [--step 1] [--states <file>]
    [--width 1440] [--height 1100] [--scale <n>] [--throttle 1] [--no-webgl] [--out <folder>]

--fidelity  No browser. The build exports T and P. Every live prism (within 0.06 px), round and lathe (outline
            0.05 px, band boundaries 0.5 px) and tube (0.05 px) must lie where the static kit draws it from a turned
            camera. Control: one prism drawn 2° off.
--order     The page, built with --verify, against a depth buffer at twice its size. A live pair that is out of order
            on 4 or more interior pixels fails. Control: every live layer reversed must give 1000 pixels.
--pops      Two pictures 0.02° apart must differ on no region that survives two erosions, and three pictures 0.1° apart
            must have no core of 6 or more pixels in their second difference. Control: one part hidden for a frame.
            Only SVG layers are seen, so add --no-webgl; the tool holds the page's tour. A full turn draws 3600 pictures.
--lines     No texture line may end in the air at any of 24 angles. Control: a planted line. Run it on the light and on
            the dark page.
--perf      The cost of a frame: the median of 3 runs of 240 frames. It never fails.
--states    A JSON list to visit instead of the sweep: angles, or records of group values. --pops compares an angle with
            itself plus 0.02°, a record with the next entry, and takes no second differences.

An angle is that of the figure's first turn group.`;
