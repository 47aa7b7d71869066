// What a host page imports. The host loads kit/iso.css and sets the class `iso` with `data-theme` around it.
import { Plate } from "../../kit/components/draw";
import { StretchArt } from "./art";
import { DRAG, leanText, PULLED, REST, readoutOf } from "./rig";
import "./stretch.css";

export function TestRigFigure() {
  return (
    <Plate
      fig="Fig 6"
      title="Press and pull"
      hint="Press, then pull ← →"
      readout={readoutOf(REST)}
      keys={[
        { mark: "raised", label: "The glass while it is held" },
        { mark: "dotted", label: "Where it rests" },
        { mark: "edge", label: "The pull, from where I pressed to the finger" },
      ]}
      caption={`A 120 × 32 glass button on a test rig: a carriage on two guide rods held by four springs, a finger probe on a rail behind it, and a dial gauge that reads the lean. Pulled ${DRAG} px it leans ${leanText(PULLED)}.`}
    >
      <StretchArt />
    </Plate>
  );
}
