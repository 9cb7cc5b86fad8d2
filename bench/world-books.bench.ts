import { activationInput } from "../src/main/character-worlds/activation/activation-fixture.ts";
import {
  resolveWorldBookActivation,
  type WorldBookActivationInput,
} from "../src/main/character-worlds/activation/index.ts";
import { sha256Hex } from "../src/main/character-worlds/plain-data/index.ts";
import { cpuMsOf } from "../src/shared/testing/cpu-time.ts";
import { type Figure, rounded } from "./figures.ts";

const ENTRIES = 10_000;
const MESSAGES = 8;
const CORPUS_CHARS = 250_000;

const many = <Item>(length: number, make: (index: number) => Item) =>
  Array.from({ length }, (_, index) => make(index));
const word = (index: number) => sha256Hex(String(index)).slice(0, 9);

/** The main loop stands still for as long as an activation takes. Each is timed once, as a first turn meets it. */
export function run(): Figure[] {
  return rounded([
    ...timed("10,000 entries activate over 250,000 characters (goal: under 500 ms)", largeBook()),
    ...timed("the largest key index, 4,000,000 states", bookOfLongKeys()),
  ]);
}

function timed(name: string, input: WorldBookActivationInput): Figure[] {
  const start = performance.now();
  const cpuMs = cpuMsOf(() => resolveWorldBookActivation(input));
  return [
    { name: `${name}, ms`, value: performance.now() - start },
    { name: "  processor ms, with the compiler's and the collector's threads", value: cpuMs },
  ];
}

/** Three keys an entry. About half of the entries are named in the messages; some draw, and some share a group. */
function largeBook(): WorldBookActivationInput {
  const entries = many(ENTRIES, (index) => ({
    content: `What is known of ${word(index * 3 + 3)}.`,
    activation: {
      primaryKeys: many(3, (key) => word(index * 3 + key)),
      matchWholeWords: index % 2 === 0,
      probability: index % 10 === 0 ? 50 : 100,
      inclusionGroups: index % 5 === 0 ? [`group ${index % 100}`] : [],
    },
  }));
  const words = CORPUS_CHARS / MESSAGES / 10;
  const said = many(MESSAGES, (message) =>
    many(words, (place) => `${word((message * words + place) * 6)} `).join(""),
  );
  return activationInput(entries, { said });
}

function bookOfLongKeys(): WorldBookActivationInput {
  return activationInput(
    many(3900, (index) => ({ activation: { primaryKeys: [sha256Hex(String(index)).repeat(16)] } })),
  );
}
