/*
 * Holds small SVG figures and picks one for a prompt. A figure is a function that returns bare
 * markup around the origin, in units that don't depend on the frame, so whoever places it has to
 * wrap it in a translation and a scale. Heights are negative because y grows downwards in SVG, and
 * within a figure later shapes cover earlier ones. Some figures take random numbers and others
 * none, so the choice also affects what is drawn after them.
 */
import type { Palette } from "./palettes";
import type { Random } from "./random";

/** A figure stands on the point 0, 0 and is about 100 high. */
type Figure = (palette: Palette, random: Random) => string;

/**
 * Skin and hair come from fixed lists and not from the palette, so people keep natural colours
 * even in a neon scene.
 */
const SKIN = ["#f3cfb3", "#e0ac86", "#b97f58", "#8a5a3c"];
const HAIR = ["#2b2025", "#4a2f23", "#7a4a2a", "#c9a15b"];

/**
 * Makes the figure for long or short hair. Both variants take the same two random numbers, first
 * skin and then hair, so this choice alone doesn't disturb the scene that follows.
 */
const person =
  (long: boolean): Figure =>
  ({ accent, layers }, random) => {
    const [skin, hair] = [random.pick(SKIN), random.pick(HAIR)];
    // The long hair comes first so that the body and face cover it, while the fringe comes after
    // the head to lie on top. In path data a minus sign also separates numbers: M-15-84 means x
    // -15 and y -84.
    return `${long ? `<path d="M-15-84C-20-60-17-50-19-40H19C17-50 20-60 15-84z" fill="${hair}"/>` : ""}
    <path d="M-30 0C-30-32-18-46 0-46S30-32 30 0z" fill="${accent}"/><path d="M-6-58h12v14a6 6 0 0 1-12 0z" fill="${skin}"/>
    <path d="M-9-45 0-33 9-45 14-42 0-24-14-42z" fill="${layers[0]}"/>
    <ellipse cy="-70" rx="13" ry="16" fill="${skin}"/><path d="M-15-68C-17-92 17-92 15-68C12-78 4-80-3-79S-12-76-15-68z" fill="${hair}"/>
    <circle cx="-5" cy="-69" r="1.3" fill="#2b2025"/><circle cx="6" cy="-69" r="1.3" fill="#2b2025"/>
    <path d="M-3-61q3.500 2.500 7 0" fill="none" stroke="#a4523f" stroke-width="1.300" stroke-linecap="round"/>`;
  };

const cat: Figure = ({ layers, accent, light }, random) => {
  const fur = random.pick(["#e59a4f", "#5b5a66", "#f2ead9", "#2f2c36"]);
  // The tail is drawn before the body, which hides its root. Each eye is a wide ellipse in the
  // light colour with a narrow dark one on top, so the order of the two pairs matters.
  return `<path d="M22-8C48-8 44-40 34-42" fill="none" stroke="${fur}" stroke-width="8" stroke-linecap="round"/>
    <path d="M-26 0C-28-34-16-48 0-48S28-34 26 0z" fill="${fur}"/><path d="M-19-78l2-18 14 10h6l14-10 2 18z" fill="${fur}"/>
    <ellipse cy="-66" rx="22" ry="19" fill="${fur}"/><path d="M-10 0C-12-20-6-30 0-30S12-20 10 0z" fill="#fff" opacity=".35"/>
    <ellipse cx="-8" cy="-68" rx="3.200" ry="4.200" fill="${light}"/><ellipse cx="8" cy="-68" rx="3.200" ry="4.200" fill="${light}"/>
    <ellipse cx="-8" cy="-68" rx="1.300" ry="3.600" fill="#15131a"/><ellipse cx="8" cy="-68" rx="1.300" ry="3.600" fill="#15131a"/>
    <path d="M-2-60h4l-2 2.500z" fill="${accent}"/><path d="M-20-44C-10-38 10-38 20-44L19-40C10-34-10-34-19-40z" fill="${accent}"/>
    <circle cy="-35" r="3.500" fill="${layers[0]}"/>`;
};

const dog: Figure = ({ accent }, random) => {
  const fur = random.pick(["#c98a4b", "#8d6247", "#efe4d0", "#4b4650"]);
  // The ears are one dark brown at three quarters opacity, so the chosen fur shines through and
  // tints them. The collar is the only part that follows the palette.
  return `<path d="M24-14C40-20 42-34 38-42" fill="none" stroke="${fur}" stroke-width="8" stroke-linecap="round"/>
    <path d="M-24 0C-28-34-16-50 0-50S28-34 24 0z" fill="${fur}"/><ellipse cy="-68" rx="21" ry="20" fill="${fur}"/>
    <path d="M-18-84C-34-82-34-58-26-52-20-56-18-66-14-78z" fill="#3b2a25" opacity=".75"/><path d="M18-84C34-82 34-58 26-52 20-56 18-66 14-78z" fill="#3b2a25" opacity=".75"/>
    <ellipse cy="-60" rx="11" ry="8.500" fill="#fff" opacity=".8"/><ellipse cy="-64" rx="4" ry="3" fill="#1d171a"/>
    <circle cx="-8" cy="-72" r="2.200" fill="#1d171a"/><circle cx="8" cy="-72" r="2.200" fill="#1d171a"/>
    <path d="M-20-46C-10-40 10-40 20-46L19-41C10-35-10-35-19-41z" fill="${accent}"/>`;
};

const bird: Figure = ({ layers, accent }) =>
  `<path d="M-4 0V-34M5 0V-34" stroke="${layers[3]}" stroke-width="2"/>
    <path d="M-38-50C-20-36 10-28 24-44 34-56 24-70 8-66-10-62-24-52-38-50z" fill="#fff"/><path d="M-34-50C-20-44-6-44 6-52-8-60-22-54-34-50z" fill="${layers[2]}"/>
    <path d="M14-62C26-74 14-84 20-94" fill="none" stroke="#fff" stroke-width="7" stroke-linecap="round"/><circle cx="21" cy="-95" r="6" fill="#fff"/>
    <path d="M26-97l18 3-18 3z" fill="${accent}"/><path d="M15-99a7 7 0 0 1 12 0z" fill="${accent}"/><circle cx="22" cy="-95" r="1.200" fill="#15131a"/>`;

/**
 * The handle comes before the cup, whose side covers both its ends. The steam is the highest part
 * and rises to -92, which keeps the whole near the usual height.
 */
const cup: Figure = ({ accent, layers, light }) =>
  `<ellipse cy="-3" rx="48" ry="7" fill="${layers[1]}"/><path d="M28-46c22-4 22 26-2 26" fill="none" stroke="${accent}" stroke-width="6"/>
    <path d="M-32-54h64c0 30-8 48-20 50h-24c-12-2-20-20-20-50z" fill="${accent}"/><ellipse cy="-54" rx="32" ry="7" fill="#fff"/><ellipse cy="-54" rx="27" ry="5" fill="#5a3425"/>
    <path d="M-10-66c-8-10 8-14 0-26M8-66c-8-10 8-14 0-26" fill="none" stroke="${light}" stroke-width="3.500" stroke-linecap="round" opacity=".8"/>`;

/**
 * Body, neck and cap overlap by one unit each, the neck reaching from -76 to -65 while the body
 * begins at -66, so no gap shows at any scale.
 */
const bottle: Figure = ({ accent, layers, light }) =>
  `<rect x="-20" y="-66" width="40" height="66" rx="7" fill="${accent}"/><rect x="-9" y="-76" width="18" height="11" fill="${light}"/><rect x="-12" y="-96" width="24" height="21" rx="3" fill="${layers[3]}"/>
    <rect x="-14" y="-48" width="28" height="30" rx="2" fill="#fff" opacity=".9"/><path d="M-8-38h16M-8-32h16M-5-26h10" stroke="${layers[2]}" stroke-width="2"/>
    <rect x="-16" y="-62" width="4" height="56" rx="2" fill="#fff" opacity=".4"/>`;

const flowers: Figure = ({ accent, layers, light }, random) => {
  const stems = [-24, -11, 2, 14, 27].map((x, index) => {
    // Every second flower stands 16 higher, and chance adds up to 8: the first head lies between
    // -74 and -82, the second between -90 and -98.
    const y = -74 - (index % 2) * 16 - random.between(0, 8);
    // One petal is placed above the flower's centre and repeated six times, turned by 60 degrees
    // around that centre, which makes a full circle.
    const petals = Array.from(
      { length: 6 },
      (_, petal) =>
        `<ellipse cx="${x}" cy="${y - 6}" rx="4" ry="7" transform="rotate(${petal * 60} ${x} ${y})"/>`,
    );
    const colour = random.pick([accent, light, "#f4b6c2", "#fff"]);
    return `<path d="M0-34Q${x / 2}-50 ${x} ${y}" fill="none" stroke="${layers[2]}" stroke-width="2.200"/><g fill="${colour}">${petals.join("")}</g><circle cx="${x}" cy="${y}" r="3.200" fill="#f2c14e"/>`;
  });
  // The vase is drawn last because the stems begin at -34, inside it, and its rim at -40 has to
  // hide their lower ends.
  return `${stems.join("")}<path d="M-15-40h30c-4 10 8 16 8 26S14 0 0 0-23-4-23-14s12-16 8-26z" fill="${layers[1]}"/><path d="M-17-18q17 8 34 0" fill="none" stroke="#fff" stroke-width="2" opacity=".6"/>`;
};

/**
 * The car is 120 units wide but only 57 high, so it looks flatter than the others at the same
 * scale. The wheels have their centre at -12 and a radius of 12, which puts them exactly on the
 * ground at 0.
 */
const car: Figure = ({ accent, layers, light }) =>
  `<path d="M-60-14c0-16 8-20 20-21l14-17c3-4 6-5 11-5h21c6 0 10 2 14 6l15 16c16 2 25 6 25 21z" fill="${accent}"/>
    <path d="M-32-35l10-13c2-3 4-3 7-3h10v16zM0-51h7c4 0 6 1 9 4l11 12H0z" fill="${light}" opacity=".85"/>
    ${[-34, 34].map((x) => `<circle cx="${x}" cy="-12" r="12" fill="${layers[3]}"/><circle cx="${x}" cy="-12" r="5" fill="#d9dde3"/>`).join("")}`;

/**
 * The fruit is drawn before the bowl, so the bowl hides the lower part and the fruit seems to lie
 * in it.
 */
const bowl: Figure = ({ accent, layers, light }) =>
  `<ellipse cy="-3" rx="40" ry="5" fill="${layers[3]}" opacity=".3"/><circle cx="-18" cy="-48" r="15" fill="${accent}"/><circle cx="10" cy="-52" r="17" fill="#f2b33d"/><circle cx="30" cy="-44" r="11" fill="#8fb254"/>
    <path d="M10-69q3-9 10-8M-18-63q0-8 5-9" stroke="#4f6b34" stroke-width="2.500" fill="none"/><path d="M-46-42h92c0 26-20 40-34 42h-24c-14-2-34-16-34-42z" fill="${light}"/>
    <path d="M-45-34q45 10 90 0" fill="none" stroke="${layers[1]}" stroke-width="3"/>`;

/**
 * The roof's lower edge at -44 overlaps the top of the wall at -46, which leaves no gap. The
 * windows keep a fixed yellow, so they look lit in any palette.
 */
const house: Figure = ({ accent, layers, light }) =>
  `<rect x="-34" y="-46" width="68" height="46" fill="${light}"/><path d="M-44-44 0-84 44-44z" fill="${accent}"/><rect x="18" y="-80" width="9" height="20" fill="${layers[3]}"/>
    <rect x="-8" y="-26" width="16" height="26" fill="${layers[2]}"/><rect x="-27" y="-36" width="13" height="13" fill="#f2c14e"/><rect x="14" y="-36" width="13" height="13" fill="#f2c14e"/>`;

/**
 * The first match wins, so women are tested before the general word for people, which would
 * otherwise catch them too. The word boundaries keep short English words from matching inside
 * longer ones: "card" is no car, and "cupcake" passes the cup and reaches the bowl through "cake".
 * Chinese characters don't count as word characters here, so "cat" is still found right beside
 * them.
 */
const FIGURES: [RegExp, Figure][] = [
  [/猫|喵|\bcats?\b|kitten/i, cat],
  [/狗|犬|柴|\bdogs?\b|puppy/i, dog],
  [/女|姑娘|妈妈|奶奶|\bgirl|woman|lady/i, person(true)],
  [/人|男|少年|爸爸|爷爷|模特|肖像|主播|老师|孩子|\bboy|\bman\b|portrait/i, person(false)],
  [/鸟|鹤|雀|鹰|\bbirds?\b|crane/i, bird],
  [/咖啡|茶|杯|奶茶|coffee|\bcup\b|\btea\b/i, cup],
  [/产品|商品|瓶|香水|护肤|口红|化妆|酒|饮料|包装|product|bottle|perfume/i, bottle],
  [/水果|苹果|美食|食物|蛋糕|面条|饭|菜|fruit|food|cake/i, bowl],
  [/汽车|跑车|轿车|\bcars?\b/i, car],
  [/花束|玫瑰|花瓶|鲜花|向日葵|flower|rose|bouquet/i, flowers],
  [/小屋|木屋|房子|别墅|农舍|house|cabin/i, house],
];

/** The thing that the prompt is about, when it is one of those that can be drawn. */
export function figureFor(prompt: string, palette: Palette, random: Random): string | null {
  // Only the matching figure is run, so the others take no random numbers. Without a match the
  // optional chain skips the call as well, and the result is null, which the scene painter takes
  // as a sign to draw the place alone.
  return FIGURES.find(([words]) => words.test(prompt))?.[1](palette, random) ?? null;
}
