// The attract game, in the raster's pixels. It plays itself until somebody touches the controls.
import { partOf, setAttribute, show } from "../../shared/dom";
import { isCalm } from "../../shared/loop";
import { clamp } from "../../shared/numbers";
import { SCREEN } from "../screen";
import { all } from "./figure";

const { FORMATION, SHIP_Y } = SCREEN;
const SHOT_SPEED = 220;

const [formation, ship, shot, boom, score] = ["formation", "ship", "shot", "boom", "score"].map((name) =>
  partOf(name),
);
const aliens = all("[data-alien]");

/**
 * userAt starts far in the past, so a new game does not count as played.
 */
export const newGame = () => ({
  step: 0,
  dir: 1,
  offset: 0,
  frame: 0,
  alive: FORMATION.map(() => true),
  shipX: 112,
  shot: null as { x: number; y: number } | null,
  boom: null as { x: number; y: number; left: number } | null,
  score: 0,
  cool: 1.2,
  userAt: -99,
  respawn: 0,
});
type Game = ReturnType<typeof newGame>;

function march(game: Game, dt: number) {
  game.step += dt;
  if (game.step <= 0.32) return;
  game.step = 0;
  game.offset += 2 * game.dir;
  // From the centre it takes 8 steps of 2 pixels to reach 16. The next step leads back to 14, so
  // the direction flips once at an edge.
  if (Math.abs(game.offset) >= 16) game.dir *= -1;
  game.frame = 1 - game.frame;
}

function autopilot(game: Game, dt: number, clock: number) {
  const living = FORMATION.filter((_, i) => game.alive[i]);
  // Moves on to another living alien after about 2.7 s and aims at the middle of its 10 pixels.
  // With none left the ship returns to 112.
  const aim = living.length ? living[Math.floor((0.37 * clock) % living.length)].x + 5 + game.offset : 112;
  return clamp(aim - game.shipX, -50 * dt, 50 * dt);
}

function fly(game: Game, dt: number) {
  if (!game.shot) return;
  game.shot.y -= SHOT_SPEED * dt;
  // Aliens keep their formation positions, so the march offset is taken off the shot for the test
  // and added back for the explosion.
  const [x, y] = [game.shot.x - game.offset, game.shot.y];
  // The alien's box is 10 by 8 and the shot is 5 tall: at y 99 it still hits an alien at y 92,
  // since 99 < 100 and 104 > 92.
  const hit = FORMATION.findIndex(
    (alien, i) => game.alive[i] && x >= alien.x && x <= alien.x + 10 && y < alien.y + 8 && y + 5 > alien.y,
  );
  if (hit >= 0) {
    const alien = FORMATION[hit];
    game.alive[hit] = false;
    game.boom = { x: alien.x + game.offset, y: alien.y, left: 0.22 };
    game.score += alien.kind === "eye" ? 30 : 10;
  }
  if (hit >= 0 || y < 30) game.shot = null;
}

function place(element: Element, at: { x: number; y: number } | null) {
  show(element, at !== null);
  if (at) setAttribute(element, "transform", `translate(${+at.x.toFixed(1)} ${+at.y.toFixed(1)})`);
}

let drawnScore = 0;

function draw(game: Game) {
  place(formation, { x: game.offset, y: 0 });
  for (const [i, alien] of aliens.entries()) {
    show(alien, game.alive[i]);
    // The children are frame a and frame b, in the order that screen.ts writes them.
    for (const frame of [0, 1]) show(alien.children[frame], frame === game.frame);
  }
  place(ship, { x: game.shipX, y: SHIP_Y });
  place(shot, game.shot);
  place(boom, game.boom);
  if (game.score === drawnScore) return;
  drawnScore = game.score;
  score.setAttribute("d", SCREEN.text(String(game.score).padStart(5, "0"), 16, 20));
}

/** Somebody has touched the controls a moment ago. */
export const isPlayed = (game: Game, clock: number) => clock - game.userAt < 3;

export function gameStep(game: Game, dt: number, clock: number, controls: { stick: number; fire: number }) {
  march(game, dt);
  // A calm picture stops when nobody plays, and an autopilot's shot would hang in it.
  const played = isCalm() || isPlayed(game, clock);
  game.shipX = clamp(game.shipX + (played ? 420 * controls.stick * dt : autopilot(game, dt, clock)), 14, 210);

  game.cool -= dt;
  // One shot at a time. A player can fire again as soon as the last shot is gone; the autopilot
  // also waits for cool, 0.9 to 1.7 s.
  if (!game.shot && (played ? controls.fire > 0 : game.cool < 0)) {
    game.shot = { x: Math.round(game.shipX), y: SHIP_Y - 6 };
    game.cool = 0.9 + 0.8 * Math.random();
  }
  if (game.boom) game.boom.left -= dt;
  if (game.boom && game.boom.left <= 0) game.boom = null;
  fly(game, dt);

  // Counts up while the formation is empty. Past 1.2 s the aliens return and the score stays.
  game.respawn = game.alive.includes(true) ? 0 : game.respawn + dt;
  if (game.respawn > 1.2) game.alive.fill(true);
  draw(game);
}
