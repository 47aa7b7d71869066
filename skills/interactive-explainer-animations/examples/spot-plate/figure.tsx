// What a host page imports. The host loads kit/iso.css and sets the class `iso` with `data-theme` around it.
import { Plate } from "../../kit/components/draw";
import { LiquidArt } from "./art";
import { bladesOutOf, GAPS, joinedListOf, MERGE, RA, RB, ROWS, readoutOf } from "./rig";
import "./spot-plate.css";

/**
 * The numbers in the texts come from the rig, so they follow a change there. The caption's range
 * reads the first and last entries of `GAPS`, which therefore have to be the smallest and the
 * largest. The word "six" is typed out and must be edited by hand if the number of channels
 * changes.
 */
export function SpotPlateFigure() {
  return (
    <Plate
      fig="Fig 7"
      title="Spot plate"
      hint="Slide across to open the fan"
      readout={readoutOf(MERGE)}
      keys={[
        { mark: "raised", label: `Joined: one piece of glass, R${RA} + R${RB}` },
        { mark: "edge", label: "The neck, where a pair runs together" },
        { mark: "lit", label: "The merge blade" },
      ]}
      caption={`A spot plate with six channels, each holding a pair of glass drops at gaps from ${GAPS[0]} to ${GAPS[ROWS - 1]} px. Each pair is drawn from one distance field, so a pair closer than merge runs together into one piece of glass. The fan sets merge: each feeler blade stops at its own gap. At ${MERGE} px the ${joinedListOf(MERGE)} pairs have joined, so ${bladesOutOf(MERGE)}.`}
    >
      <LiquidArt />
    </Plate>
  );
}
