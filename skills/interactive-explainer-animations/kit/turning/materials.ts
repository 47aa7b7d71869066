/** The custom properties that a material sets, in three rows: surfaces, lines, tubes. */
export const MATERIAL_PROPERTIES = [
  ..."paper face top shade-0 shade-1 shade-2 shade-3 lit-top lit-shade"
    .split(" ")
    .map((key) => `--iso-${key}`),
  ..."hi mid lo faint dot lit".split(" ").map((key) => `--iso-${key}`),
  ..."body shine shade edge".split(" ").map((key) => `--mat-${key}`),
];

/**
 * Colours by material and theme. The three strings of a theme follow the three rows of
 * MATERIAL_PROPERTIES: nine surface colours, six line colours, four tube colours, parted by single
 * spaces. A colour has no key of its own and is known by its place, so adding, dropping or
 * swapping one shifts the meaning of those after it, and a new property needs a colour at the same
 * place in both themes of every material. In light gold the first colour, #d3bb88, belongs to
 * --iso-paper, and the last, #4b3920, to --mat-edge.
 */
export const MATERIALS: Record<string, { light: string[]; dark: string[] }> = {
  gold: {
    light: [
      "#d3bb88 #e4d2a8 #f1e5c6 #a1844f #bc9f69 #d3bb88 #e4d2a8 #f8efd8 #dfcb9c",
      "#4b3920 #86693f #a98c5b #c1a676 #4a381f #2a1d0c",
      "#cdb07a #f3e8cc #8e7044 #4b3920",
    ],
    dark: [
      "#3f3521 #4b3f28 #5a4c31 #2b2416 #352c1b #3f3521 #4b3f28 #6a5a3b #4f4329",
      "#e6d2a3 #8a7550 #5e4e33 #463a26 #e6d2a3 #fff3d6",
      "#4a3e27 #8c7853 #251f13 #e6d2a3",
    ],
  },
  chrome: {
    light: [
      "#8e959c #c3c8cd #f7f8f9 #a2a9b0 #6f767d #454b52 #cacfd4 #ffffff #bcc2c8",
      "#202428 #585e65 #878d94 #a9afb5 #2a2e33 #000000",
      "#8b9299 #fbfcfd #3c4248 #202428",
    ],
    dark: [
      "#2a2e32 #4a5056 #6e757c #2e3236 #24272b #1a1d20 #4a5056 #848b92 #3a3f44",
      "#dfe3e7 #7c838a #4d5359 #363b40 #e4e7ea #ffffff",
      "#34393e #9aa1a8 #16191b #dfe3e7",
    ],
  },
  steel: {
    light: [
      "#b8bdc1 #cdd1d4 #e5e8ea #8f959b #a4aaaf #b8bdc1 #cdd1d4 #f1f3f4 #c6cacd",
      "#2b2f33 #6b7177 #959ba1 #aeb3b8 #33373b #000000",
      "#b3b8bd #eef0f2 #7d8389 #2b2f33",
    ],
    dark: [
      "#2c3034 #34393d #3e4348 #1f2225 #25292c #2c3034 #34393d #4a5056 #33383c",
      "#d0d4d8 #727980 #4a5056 #33383d #d8dce0 #ffffff",
      "#30353a #5c6369 #1a1d20 #d0d4d8",
    ],
  },
  gunmetal: {
    light: [
      "#444a51 #50575e #5f666e #2f3439 #393f45 #444a51 #50575e #6d757d #4b5258",
      "#0f1113 #1d2125 #272b30 #30353a #b0b5ba #000000",
      "#3d4349 #6e757c #24282c #0f1113",
    ],
    dark: [
      "#1d2125 #22272b #2a2f34 #15181b #191c20 #1d2125 #22272b #323840 #20252a",
      "#a9b0b7 #5c636a #3a4046 #2a2f34 #b8bec4 #ffffff",
      "#1f2327 #3a4046 #111316 #a9b0b7",
    ],
  },
  rubber: {
    light: [
      "#2a2b2e #34363a #46484d #1b1c1e #222326 #2a2b2e #34363a #55575c #2f3134",
      "#070708 #111214 #18191b #1f2023 #6a6c70 #000000",
      "#27282b #5b5d62 #121314 #050506",
    ],
    dark: [
      "#121213 #161618 #1c1c1f #0c0c0d #0f0f10 #121213 #161618 #232327 #141416",
      "#8c8e92 #4a4c50 #2c2d30 #1f2023 #9a9ca0 #ffffff",
      "#131315 #2b2c30 #0a0a0b #8c8e92",
    ],
  },
  brass: {
    light: [
      "#bd9646 #d2ad5b #e6c87e #8a6a2c #a47f38 #bd9646 #d2ad5b #f0d796 #c8a252",
      "#3f2e0e #765a24 #9a7a3c #b08c46 #3a2a0c #1f1606",
      "#b8913f #efd795 #7d5f26 #3f2e0e",
    ],
    dark: [
      "#3d3017 #49391c #574523 #2a210f #332813 #3d3017 #49391c #66522b #45371b",
      "#e9cf8a #8e7438 #5e4c25 #44371c #e9cf8a #fff0c8",
      "#433419 #8a6f36 #21190b #e9cf8a",
    ],
  },
  copper: {
    light: [
      "#b3633e #c9784f #df9670 #7c4128 #9a5132 #b3633e #c9784f #eaa985 #be6d46",
      "#3a1a0c #6e3820 #925037 #a65d3f #3a1a0c #1c0b04",
      "#ad5f3b #f0b896 #6e3720 #3a1a0c",
    ],
    dark: [
      "#3d1f13 #492617 #582e1c #2a160d #331a10 #3d1f13 #492617 #673722 #432215",
      "#eaa985 #8f5236 #5f3624 #45271a #eaa985 #ffe0cc",
      "#42221a #8a4c31 #1f0f08 #eaa985",
    ],
  },
};
