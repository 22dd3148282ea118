// A way past places that lie around a centre, and so between them: all around if they do, else to and fro as far
// as they go.
import { Quat, Vec3 } from 'playcanvas';

const widest = 60; // degrees to either side, where it goes to and fro: no faster than all around
const degrees = 180 / Math.PI;
const bell = (x: number) => Math.exp(-x * x);

export interface Way {
  reach: number; // degrees, 360 all around
  at(part: number): { turn: Quat; scale: number }; // what leads from its first place to any other, 0 to 1
}

// All places as seen from the centre, the one where it begins and ends first. What lies more degrees apart has
// nothing in common.
export function find_way(first: Vec3, others: Vec3[], apart: number): Way {
  const places = [first, ...others].map((place) => ({
    turn: Math.atan2(place.x * first.z - place.z * first.x, place.x * first.x + place.z * first.z) * degrees,
    height: Math.asin(place.y / place.length()) * degrees,
    away: Math.log(place.length() / first.length()),
  }));
  const start = places[0]!;
  const along = Math.cos(start.height / degrees); // far above the centre a turn is no long way

  // How high and how far away the places are there, above all those like the first.
  const usual = (turn: number) => {
    let [all, height, away] = [0, 0, 0];
    for (const place of places) {
      const aside = (((place.turn - turn + 900) % 360) - 180) * along;
      const alike = bell((place.height - start.height) / 25) * bell(place.away / 0.5) + 1e-9;
      const weight = alike / (aside * aside + 25) ** 2;
      all += weight;
      height += weight * place.height;
      away += weight * place.away;
    }
    return { height: height / all, away: away / all };
  };
  const here = usual(0);

  const near = places.filter(({ height }) => Math.abs(height - start.height) < 45);
  const reach_to = (side: number) => {
    let reach = 0;
    for (const turn of near.map(({ turn }) => (side * turn + 360) % 360).sort((a, b) => a - b)) {
      if ((turn - reach) * along > apart) break;
      reach = turn;
    }
    return reach;
  };
  const right = reach_to(1);
  const goes_round = (360 - right) * along <= apart;
  const [least, most] = [-Math.min(reach_to(-1), widest), Math.min(right, widest)];
  const [middle, half] = [(least + most) / 2, Math.max((most - least) / 2, 5)];
  const begin = Math.asin(-middle / half);

  const upward = new Vec3().cross(first, Vec3.UP).normalize();
  return {
    reach: goes_round ? 360 : 2 * half,
    at(part) {
      const turn = goes_round ? 360 * part : middle + half * Math.sin(begin + 2 * Math.PI * part);
      const { height, away } = usual(turn);
      const raise = new Quat().setFromAxisAngle(upward, height - here.height);
      return { turn: new Quat().setFromAxisAngle(Vec3.UP, turn).mul(raise), scale: Math.exp((away - here.away) / 2) };
    },
  };
}
