// The sparks that fly when the pod breaks off, in world coordinates.
import type { Flat, Point3 } from "../../kit/iso-kit";
import { mix } from "../shared/numbers";

export const SPARKS = 24;
const GRAVITY = 98;
/** A streak shows this many seconds of travel. */
const STREAK = 0.05;

interface Spark {
  p: Point3;
  v: Point3;
  /** Below 0 it waits. */
  age: number;
  life: number;
}

const after = ({ p, v }: Spark, seconds: number) => p.map((x, axis) => x + v[axis] * seconds) as Point3;

/** They die at the height `floor`. */
export function sparksOver(floor: number) {
  let sparks: Spark[] = [];
  let seed = 7;
  function between(low: number, high: number) {
    seed = (seed * 16807) % 2147483647;
    return mix(low, high, seed / 2147483647);
  }

  return {
    alive: () => sparks.length > 0,
    /** A fan from `p`, around the plan direction `heading` in radians. */
    ignite(p: Point3, heading: number) {
      sparks = Array.from({ length: SPARKS }, () => {
        const [angle, speed] = [heading + between(-1.5, 1.5), between(10, 34)];
        const v: Point3 = [speed * Math.cos(angle), speed * Math.sin(angle), between(12, 40)];
        return { p, v, age: -between(0, 0.12), life: between(0.45, 0.95) };
      });
    },
    step(dt: number) {
      sparks = sparks.filter((spark) => {
        spark.age += dt;
        if (spark.age < 0) return true;
        spark.v[2] -= GRAVITY * dt;
        spark.p = after(spark, dt);
        return spark.age <= spark.life && spark.p[2] >= floor;
      });
    },
    uniforms(project: (point: Point3) => Flat) {
      const [uSpark, uSparkHeat] = [new Float32Array(4 * SPARKS), new Float32Array(SPARKS)];
      for (const [slot, spark] of sparks.entries()) {
        if (spark.age < 0) continue;
        uSpark.set([...project(spark.p), ...project(after(spark, -STREAK))], 4 * slot);
        uSparkHeat[slot] = 1 - spark.age / spark.life;
      }
      return { uSpark, uSparkHeat };
    },
  };
}
