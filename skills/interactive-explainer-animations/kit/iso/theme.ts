/** Both palettes, and the rules that colour every class of the kit from them. */
export const ISO_CSS: string = `
.iso{
--iso-page:#0b0b0b;--iso-card:#131313;--iso-text:#a3a3a3;--iso-strong:#e6e6e6;
--iso-muted:#6e6e6e;--iso-paper:#131313;--iso-face:#1b1b1b;--iso-top:#1c1c1c;
--iso-shade-0:#0f0f0f;--iso-shade-1:#121212;--iso-shade-2:#151515;--iso-shade-3:#181818;
--iso-lit-top:#262626;--iso-lit-shade:#1d1d1d;--iso-hi:#d4d4d4;--iso-mid:#6a6a6a;
--iso-lo:#3e3e3e;--iso-faint:#2a2a2a;--iso-lit:#ffffff;--iso-halo:#050505;
--iso-halo-opacity:.9;--iso-dot:#e6e6e6;--iso-red:#ff6b6b;--iso-green:#6be0a0;
--iso-blue:#6b9bff;
--iso-weight:.6px;--iso-ease:cubic-bezier(.32,.72,0,1);--iso-mono:ui-monospace,"SF Mono",Menlo,Consolas,monospace;
--iso-lift:inset 0 1px 0 0 #ffffff0a,inset 0 0 0 1px #ffffff06,0 0 0 1px #00000026,
0 1px 1px -.5px #00000014,0 3px 3px -1.5px #00000014,0 6px 6px -3px #00000014,0 12px 12px -6px #00000014}
.iso[data-theme="light"]{
--iso-page:#f2f2ef;--iso-card:#fbfbfa;--iso-text:#57575a;--iso-strong:#18181a;
--iso-muted:#8c8c90;--iso-paper:#fbfbfa;--iso-face:#ffffff;--iso-top:#ffffff;
--iso-shade-0:#dcdcd9;--iso-shade-1:#e5e5e2;--iso-shade-2:#ededea;--iso-shade-3:#f4f4f1;
--iso-lit-top:#ffffff;--iso-lit-shade:#eeeeeb;--iso-hi:#26262a;--iso-mid:#8a8a8f;
--iso-lo:#b4b4b8;--iso-faint:#d4d4d6;--iso-lit:#000000;--iso-halo:#8a8a80;
--iso-halo-opacity:.32;--iso-dot:#3a3a3e;--iso-red:#e5484d;--iso-green:#30a46c;
--iso-blue:#3e63dd;
--iso-lift:inset 0 1px 0 0 #ffffff,0 0 0 1px #0000000f,
0 1px 1px -.5px #0000000a,0 3px 3px -1.5px #0000000a,0 6px 6px -3px #0000000a,0 12px 12px -6px #0000000a}
.iso-svg{display:block;width:100%;height:auto;overflow:visible}
.iso-svg path,.iso-svg circle{vector-effect:non-scaling-stroke}
.iso-fill{fill:var(--iso-paper);stroke:none}
.iso-solid[data-lit]>.iso-fill{fill:var(--iso-face)}
.iso-shade,.iso-top{stroke:none}
.iso-shade[data-shade="0"]{fill:var(--iso-shade-0)}
.iso-shade[data-shade="1"]{fill:var(--iso-shade-1)}
.iso-shade[data-shade="2"]{fill:var(--iso-shade-2)}
.iso-shade[data-shade="3"]{fill:var(--iso-shade-3)}
.iso-top{fill:var(--iso-top)}
.iso-solid[data-lit]>.iso-top{fill:var(--iso-lit-top)}
.iso-solid[data-lit]>.iso-shade{fill:var(--iso-lit-shade)}
.iso-solid[data-seamless]>.iso-shade,.iso-solid[data-seamless]>.iso-top{stroke-width:.4;stroke-linejoin:round}
.iso-solid[data-seamless]>.iso-shade[data-shade="0"]{stroke:var(--iso-shade-0)}
.iso-solid[data-seamless]>.iso-shade[data-shade="1"]{stroke:var(--iso-shade-1)}
.iso-solid[data-seamless]>.iso-shade[data-shade="2"]{stroke:var(--iso-shade-2)}
.iso-solid[data-seamless]>.iso-shade[data-shade="3"]{stroke:var(--iso-shade-3)}
.iso-solid[data-seamless]>.iso-top{stroke:var(--iso-top)}
.iso-solid[data-seamless][data-lit]>.iso-top{stroke:var(--iso-lit-top)}
.iso-solid[data-seamless][data-lit]>.iso-shade{stroke:var(--iso-lit-shade)}
.iso-solid[data-lit]>.iso-edge{stroke:var(--iso-lit)}
.iso-halo{fill:var(--iso-halo);stroke:none;filter:blur(9px);opacity:var(--iso-halo-opacity);transform:translateY(3px)}
.iso-line{fill:none;stroke:var(--iso-lo);stroke-width:var(--iso-weight);stroke-linecap:round;stroke-linejoin:round}
.iso-line[data-tone="hi"]{stroke:var(--iso-hi)}
.iso-line[data-tone="mid"]{stroke:var(--iso-mid)}
.iso-line[data-tone="lo"]{stroke:var(--iso-lo)}
.iso-line[data-tone="faint"]{stroke:var(--iso-faint)}
.iso-line[data-tone="lit"]{stroke:var(--iso-lit)}
.iso-line[data-tone="red"]{stroke:var(--iso-red)}
.iso-line[data-tone="green"]{stroke:var(--iso-green)}
.iso-line[data-tone="blue"]{stroke:var(--iso-blue)}
.iso-line[data-dotted]{stroke-dasharray:.01 3.5;stroke-width:1}
.iso-line[data-dashed]{stroke-dasharray:3 3}
.iso-line[data-flow]{stroke-dasharray:2 6;animation:iso-flow 1600ms linear infinite}
.iso-wire-end{fill:var(--iso-paper);stroke:var(--iso-lo);stroke-width:var(--iso-weight)}
.iso-wire[data-tone="hi"] .iso-wire-end{stroke:var(--iso-hi)}
.iso-wire[data-tone="mid"] .iso-wire-end{stroke:var(--iso-mid)}
.iso-wire[data-tone="faint"] .iso-wire-end{stroke:var(--iso-faint)}
.iso-wire[data-tone="lit"] .iso-wire-end{stroke:var(--iso-lit)}
.iso-dots circle{fill:var(--iso-dot);stroke:none;opacity:.32}
.iso-dots[data-tone="hi"] circle{opacity:.85}
.iso-dots[data-tone="mid"] circle{opacity:.45}
.iso-dots[data-tone="lo"] circle{opacity:.22}
.iso-dots[data-tone="faint"] circle{opacity:.12}
.iso-dots circle[data-pulse]{animation:iso-pulse 1600ms steps(1,end) infinite;animation-delay:var(--pulse-at,0ms)}
.iso-face-text{fill:var(--iso-mid);font-family:var(--iso-mono);letter-spacing:.04em}
.iso-face-text[data-tone="hi"]{fill:var(--iso-hi)}
.iso-face-text[data-tone="lo"]{fill:var(--iso-lo)}
.iso-face-text[data-tone="faint"]{fill:var(--iso-faint)}
.tb-body{fill:var(--iso-shade-2);stroke:none}
.tb-shine{fill:var(--iso-top);stroke:none}
.tb-shade{fill:var(--iso-shade-0);stroke:none}
.tb-ring{fill:none;stroke:var(--iso-lo);stroke-width:.45;stroke-linecap:butt;stroke-linejoin:round}
.tb-ring[data-tone="mid"]{stroke:var(--iso-mid)}
.tb-ring[data-tone="faint"]{stroke:var(--iso-faint)}
.tb-ring[data-tone="hi"]{stroke:var(--iso-hi)}
.iso-figure{margin:32px 0 36px}
.iso-plate{position:relative;padding:52px 24px;border-radius:0;background:var(--iso-card);
box-shadow:0 0 0 1px var(--iso-mid);--iso-paper:var(--iso-card)}
.iso-plate-corners{position:absolute;inset:18px 20px;pointer-events:none}
.iso-plate-corner{position:absolute;color:var(--iso-muted);font:10.5px/1 var(--iso-mono);letter-spacing:.04em;white-space:nowrap}
.iso-plate-corner[data-corner="fig"]{top:0;left:0;color:var(--iso-text)}
.iso-plate-corner[data-corner="title"]{top:0;right:0;text-transform:uppercase;letter-spacing:.1em}
.iso-plate-corner[data-corner="hint"]{bottom:0;left:0;text-transform:uppercase;letter-spacing:.1em}
.iso-plate-corner[data-corner="readout"]{bottom:0;right:0;color:var(--iso-text);font-variant-numeric:tabular-nums}
.iso-plate .iso-svg{margin-inline:auto}
.iso-legend{display:grid;gap:8px;margin-top:12px;color:var(--iso-muted);font-size:13px;line-height:1.55}
.iso-keys{display:flex;flex-wrap:wrap;gap:6px 18px}
.iso-key{display:inline-flex;align-items:center;gap:7px}
.iso-swatch{width:16px;height:10px;flex:none;overflow:visible}
.iso-swatch path{fill:none;stroke:var(--iso-hi);stroke-width:1;vector-effect:non-scaling-stroke;stroke-linejoin:round;stroke-linecap:round}
.iso-swatch[data-mark="raised"] path,.iso-swatch[data-mark="flat"] path{stroke:var(--iso-mid)}
.iso-swatch[data-mark="lit"] path{stroke:var(--iso-lit)}
.iso-swatch[data-mark="dim"] path{stroke:var(--iso-lo)}
.iso-swatch[data-mark="dotted"] path{stroke-dasharray:.01 3;stroke-width:1.4}
.iso-swatch[data-mark="dashed"] path{stroke-dasharray:3 2.5}
.iso-swatch[data-mark="red"] path{stroke:var(--iso-red)}
.iso-swatch[data-mark="green"] path{stroke:var(--iso-green)}
.iso-swatch[data-mark="blue"] path{stroke:var(--iso-blue)}
.iso-swatch[data-mark] path.iso-swatch-crease{stroke:var(--iso-lo)}
@keyframes iso-flow{to{stroke-dashoffset:-32}}
@keyframes iso-pulse{0%{opacity:.18}12%{opacity:1}40%,100%{opacity:.18}}
@media (max-width:560px){.iso-plate{padding:48px 12px 70px}.iso-plate-corner[data-corner="hint"]{bottom:18px}
.iso-plate-corner[data-corner="hint"],.iso-plate-corner[data-corner="title"]{line-height:1.3;white-space:normal;text-wrap:balance}
.iso-plate-corner[data-corner="title"]{max-width:calc(100% - 44px);text-align:right}}
@media (prefers-reduced-motion:reduce){.iso-line[data-flow],.iso-dots circle[data-pulse]{animation:none}}
`;

/**
 * The frame of a whole page, to be used together with ISO_CSS, which defines the colours read
 * here. Custom properties reach only the element that sets them and its descendants, so `body` or
 * `html` must carry the class `iso`; the light palette also needs `data-theme="light"` on that
 * same element. `__WIDTH__` has to be replaced by a bare number, because the unit follows it
 * directly; left as it is, the browser drops the width rule. With 900 put in, a window of 1200px
 * gives a column of 900px, and one of 800px gives 800 - 32 = 768px.
 */
export const PAGE_CSS: string = `*{box-sizing:border-box}
html{color-scheme:dark}
body[data-theme="light"]{color-scheme:light}
body{margin:0;background:var(--iso-page);color:var(--iso-text);
font:14px/1.6 ui-sans-serif,system-ui,-apple-system,"Segoe UI",sans-serif;-webkit-font-smoothing:antialiased}
.iso-page{width:min(__WIDTH__px,100% - 32px);margin:64px auto 96px}
`;
