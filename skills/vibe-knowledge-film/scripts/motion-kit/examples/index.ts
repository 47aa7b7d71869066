// Two scenes made with the motion kit. In each, one thing keeps its identity while its meaning changes.

export { brake, naiveBrakeCamera } from "./brake";
export { coin } from "./coin";
