// The three layers that stand still. They are made once: the glass and the blades are painted between them.
import { Dots, FaceText, Line, Solid } from "../../kit/components/draw";
import { Solids } from "../shared/solids";
import { BASE_ART, BOTTLE_ART, DECK_ART, LABEL, TRAY_ART } from "./geometry";
import { LiquidLive } from "./live";

/**
 * Everything here lies behind the glass and the blades. SVG paints in document order, so the list
 * runs from the bench upward: halo, feet, slab, then the tray on top of it. Within a well the
 * floor fills the whole opening first, the far wall then covers part of that floor, and the rim
 * line comes last so that neither fill eats into it.
 */
const BACK = (
  <>
    <g data-part="frame">
      <path className="iso-halo" d={BASE_ART.halo} />
      {BASE_ART.feet.map(({ post, flange }) => (
        <g key={post.fill}>
          <Solid paths={post} tone="lo" />
          <Solid paths={flange} tone="mid" />
        </g>
      ))}
      <Solid paths={BASE_ART.slab} tone="mid" />
      <Line d={BASE_ART.groove} />
      <Line d={BASE_ART.inlay} tone="faint" />
      <Line d={BASE_ART.screwRings} />
      <Dots points={BASE_ART.screws} />
      <Solid paths={TRAY_ART.slab} className="ml-plate" crease="lo" />
      <Line d={TRAY_ART.groove} />
      <Line d={TRAY_ART.inlay} tone="faint" />
      {TRAY_ART.wells.map(({ opening, wall, foot }) => (
        <g key={opening}>
          <path className="ml-floor" d={opening} />
          <path className="ml-wall" d={wall} />
          <Line d={foot} tone="faint" />
          <Line d={opening} tone="mid" />
        </g>
      ))}
      <Dots points={TRAY_ART.counts} size={0.55} />
      <Line d={TRAY_ART.screwRings} />
      <Dots points={TRAY_ART.screws} />
    </g>
    <g data-part="apart">
      <Line d={TRAY_ART.minor} />
      <Line d={TRAY_ART.major} tone="mid" />
      <Line d={TRAY_ART.datum} tone="mid" free />
      <Dots points={TRAY_ART.gapMarks} size={0.6} tone="hi" />
    </g>
  </>
);

/**
 * The bottle is listed from the coaster up to the bulb, because each part has to cover the top
 * face of the one below it. The fan group follows, so it paints over the bottle where the two
 * overlap. It holds only what the blades must cover: guide, stops, the far half of the band and
 * the washer under the stack.
 */
const DECK = (
  <>
    <g data-part="frame">
      <Solid paths={DECK_ART.slab} tone="mid" />
      <Line d={DECK_ART.inlay} tone="faint" />
      <Line d={DECK_ART.screwRings} />
      <Dots points={DECK_ART.screws} size={0.45} />
      <Solid paths={BOTTLE_ART.coaster} tone="mid" />
      <Line d={BOTTLE_ART.coasterRing} tone="faint" />
      <Dots points={BOTTLE_ART.coasterDots} size={0.45} />
      <Solid paths={BOTTLE_ART.body} className="ml-bottle" />
      <Line d={BOTTLE_ART.foot} tone="faint" />
      <Line d={BOTTLE_ART.level} />
      <Line d={BOTTLE_ART.shine} tone="mid" free />
      <Solid paths={BOTTLE_ART.shoulder} className="ml-bottle" />
      <Solids of={[BOTTLE_ART.neck, BOTTLE_ART.collar]} />
      <Solid paths={BOTTLE_ART.cap} crease="lo" />
      <Line d={BOTTLE_ART.capKnurl} />
      <Line d={BOTTLE_ART.capRing} tone="faint" />
      <Solid paths={BOTTLE_ART.bulb} tone="mid" />
      <Line d={BOTTLE_ART.bulbShine} free />
      <Line d={BOTTLE_ART.bulbRing} tone="faint" />
      <Dots points={BOTTLE_ART.tip} size={0.45} />
    </g>
    <g data-part="fan">
      <Line d={DECK_ART.guide} tone="faint" dashed free />
      <Solids of={DECK_ART.stops} />
      <Dots points={DECK_ART.stopTops} size={0.45} tone="hi" />
      <Solid paths={DECK_ART.bandBack} tone="mid" />
      <FaceText transform={DECK_ART.label} size={4.2} tone="lo">
        merge
      </FaceText>
      <Solid paths={DECK_ART.washer} tone="lo" />
    </g>
  </>
);

/**
 * The near half of the band, painted over the blades, with `bandBack` in the deck layer as its
 * other half. The ticks and dots lie on the band's top face and must follow it. Cap, nut and pin
 * then rise over the pivot in that order.
 */
const FRONT = (
  <g data-part="fan">
    <Solid paths={DECK_ART.bandFront} tone="mid" />
    <Line d={DECK_ART.bandLine} tone="faint" free />
    <Line d={DECK_ART.minor} />
    <Line d={DECK_ART.major} tone="mid" />
    <Dots points={DECK_ART.gapDots} size={0.55} tone="hi" />
    <Dots points={[...DECK_ART.ends, ...DECK_ART.seam]} size={0.45} />
    <Solid paths={DECK_ART.cap} tone="mid" />
    <Solid paths={DECK_ART.nut} crease="lo" />
    <Line d={DECK_ART.nutKnurl} />
    <Line d={DECK_ART.nutRing} tone="faint" />
    <Dots points={DECK_ART.pin} size={0.6} tone="hi" />
  </g>
);

/**
 * The three layers are module constants, so a new render passes on the very same element objects
 * and React can skip their subtrees.
 */
export function LiquidArt() {
  return <LiquidLive label={LABEL} back={BACK} deck={DECK} front={FRONT} />;
}
