import { nouns, type Subject, type Wish } from './read-prompt.js';
import { findShape } from './shapes.js';
import type { Stage } from './stage.js';

/** A subject with what it carries: all of that moves and mirrors together. */
export interface Actor extends Subject {
  load?: { subject: Subject; x: number; y: number; size: number; isInFront?: boolean };
}

export interface PlacedActor extends Actor {
  x: number;
  y: number;
  size: number;
}

const setOf = (names: string) => new Set(names.split(' '));
const alive = setOf(
  'girl woman man boy elder traveller wizard astronaut robot cat dog fox rabbit bear panda tiger lion penguin owl',
);
const handy = setOf(
  'book tea coffee phone camera gift flower tulip candle laptop cake fruit iceCream noodles heart bread',
);
export const floating = setOf('moon planet star kite plane airBalloon rocket dragon flyingBird butterfly heart');
export const swimming = setOf('paperBoat sailboat ship lantern lotus whale fish candle lighthouse bridge');
export const shining = setOf('lantern candle lighthouse campfire house sailboat');
/** People in company are not all the same. */
const company: Record<string, string[]> = { man: ['man', 'woman', 'girl', 'boy'], boy: ['boy', 'girl'] };

/** Where a rider sits, in the units of the drawing. */
const seats: Record<string, [x: number, y: number]> = {
  horse: [-4, -42],
  unicorn: [-4, -42],
  deer: [-4, -42],
  whale: [8, -72],
  dragon: [-8, -90],
  moon: [0, -93],
  sailboat: [-26, -14],
  paperBoat: [-36, -24],
  ship: [62, -40],
  bicycle: [-24, -62],
  car: [-6, -62],
  bridge: [0, -58],
  roof: [-8, -65],
  lotus: [0, -34],
  chair: [0, -44],
  airBalloon: [0, -8],
};

/** Where a hat sits on those that are seen from the side, and its size. */
const heads: Record<string, [x: number, y: number, size: number]> = {
  horse: [42, -88, 0.42],
  deer: [42, -86, 0.42],
  elephant: [30, -90, 0.6],
  duck: [28, -74, 0.5],
  turtle: [54, -42, 0.35],
  bird: [34, -74, 0.5],
  mouse: [36, -35, 0.32],
  squirrel: [16, -79, 0.45],
  dinosaur: [50, -110, 0.4],
  pig: [32, -62, 0.42],
  frog: [0, -61, 0.6],
};

/** Puts riders on horses, umbrellas over people, books into hands and candles into boats. */
export function joinActors({ subjects, isRiding }: Wish): Actor[] {
  const [first, ...company] = subjects;
  // A hat is worn, and an umbrella held, whatever else is there.
  const second = company.find(({ shape }) => /hat|umbrella/.test(shape)) ?? company[0];
  const others = company.filter((subject) => subject !== second);
  if (!first || !second || first.count > 1 || second.count > 1) return subjects;
  const carry = (carrier: Subject, load: Actor['load']): Actor[] => [{ ...carrier, load }, ...others];
  const hold = (x: number, y: number, size: number) => carry(first, { subject: second, x, y, size, isInFront: true });
  if (alive.has(first.shape)) {
    if (second.shape === 'umbrella') return carry(first, { subject: second, x: 17, y: -38, size: 0.95 });
    if (second.shape === 'hat') return hold(0, -81, 0.74);
    if (second.shape === 'lantern') return hold(33, -8, 0.34);
    if (second.shape === 'guitar') return hold(4, -13, 0.5);
    if (handy.has(second.shape)) return hold(0, -13, 0.36);
  }
  const head = second.shape === 'hat' && heads[first.shape];
  if (head) return hold(...head);
  const [boat, light] = /boat/i.test(first.shape) ? [first, second] : [second, first];
  const isLit = /boat/i.test(boat.shape) && /lantern|candle/.test(light.shape);
  // 屋顶上的猫 names the roof first.
  const [seat, sitter] = seats[second.shape] ? [second, first] : [first, second];
  const [carrier, rider, size] = isLit
    ? [boat, light, 0.5]
    : [seat, sitter, /bridge|ship/.test(seat.shape) ? 0.5 : 0.62];
  const [x, y] = seats[carrier.shape] ?? [];
  return (isLit || isRiding) && x !== undefined && y !== undefined
    ? carry(carrier, { subject: rider, x, y, size })
    : subjects;
}

const sizeOf = (shape: string) => nouns.find((noun) => noun.shape === shape)!.size;

export interface Layout {
  ground: number;
  scale: number;
  /** Nothing stands: all swim or fly. */
  isAfloat: boolean;
  /** A single subject stands in the middle. */
  isCentered: boolean;
  /** The share of the width in which they stand. */
  clearing: number;
}

/** Where everything stands: one near the middle, more side by side, the smaller the more there are. */
export function arrange(
  actors: Actor[],
  stage: Stage,
  { ground, scale, isAfloat, isCentered, clearing }: Layout,
): PlacedActor[] {
  const random = stage.random('arrangement');
  const members = (actor: Actor) =>
    Array.from({ length: actor.count }, (_, index) => {
      const kin = company[actor.shape];
      return kin ? { ...actor, shape: kin[index % kin.length]! } : actor;
    });
  const all = actors.flatMap(members).slice(0, 12);
  const largest = Math.max(...all.map(({ shape }) => sizeOf(shape)));
  // Nature's sizes, but a cup beside a castle should still be seen.
  const ratioOf = (shape: string) => Math.max(0.45, (sizeOf(shape) / largest) ** 0.75);
  const total = all.reduce((sum, { shape }) => sum + findShape(shape).width * ratioOf(shape), 0);
  const isAlone = all.length === 1;
  const crowd = isAlone ? 1 : (actors.length > 1 ? 1.25 : 1.15) / all.length ** 0.36;
  const usual = (stage.height > stage.width * 1.3 ? 58 : 46) * scale * crowd;
  const [wide, high] = [stage.width / stage.unit, stage.height / stage.unit];
  let passed = 0;
  const placed = all.map((actor) => {
    const { width, height } = findShape(actor.shape);
    const { load } = actor;
    const tallest = load ? Math.max(height, load.size * findShape(load.subject.shape).height - load.y) : height;
    const share = (width * ratioOf(actor.shape)) / total;
    const back = all.length > 2 ? random() : 0;
    const y = isAfloat || floating.has(actor.shape) ? ground * 0.78 - back * 0.3 : ground - back * 0.08;
    const room = Math.min((wide * (isAlone ? 0.84 : 1.3 * share) * 100) / width, ((y - 0.07) * high * 100) / tallest);
    const size = Math.min(usual * ratioOf(actor.shape) * (1 - back * 0.4), room);
    const half = Math.min(0.5, (size * width) / 200 / wide + 0.01);
    const jitter = isAlone ? (isCentered ? 0 : 0.3 * (1 - half * 1.8)) : 0.2 / all.length;
    const x = 0.5 + (passed + share / 2 - 0.5) * clearing + (random() - 0.5) * jitter;
    passed += share;
    return { ...actor, size, x: Math.min(1 - half, Math.max(half, x)), y };
  });
  return placed.sort((one, other) => one.y - other.y);
}
