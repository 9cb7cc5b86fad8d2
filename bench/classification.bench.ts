/*
 * Measures how long it takes to derive the contract and the policy of a turn from its message, for
 * short messages and for pasted text of a million characters. Both timed functions build the
 * contract inside the measured stretch, so its cost is part of each figure.
 */
import { contractOf } from "../src/main/tasks/contract/contract-fixture.ts";
import { withTaskContractPrefix } from "../src/main/tasks/index.ts";
import { buildTurnPolicy } from "../src/main/turn/model/index.ts";
import { type Figure, median, rounded } from "./figures.ts";

const MEGABYTE = 2 ** 20;
const ROUNDS = 15;
const PASTES = {
  English: "The committee did not review what this quarter brought, and will remove it from the list. ",
  Chinese: "这个季度里面哪个部门不是最好而是最差，当前还需要解决。",
  "one unbroken word": "a",
  blanks: "this not          \t         ",
};

function classify(text: string): number {
  const start = performance.now();
  buildTurnPolicy({ text, taskContract: contractOf(text) });
  return performance.now() - start;
}

function writeBlock(text: string): number {
  const start = performance.now();
  withTaskContractPrefix(text, contractOf(text));
  return performance.now() - start;
}

const usually = (measure: () => number) => median(Array.from({ length: ROUNDS }, measure));

/** What it costs a send to find out what kind of task its message is. */
export async function run(): Promise<Figure[]> {
  // Has to run before everything else here: the word lists are compiled on first use, and any
  // earlier call would take that cost out of this figure. One message in each language reaches the
  // lists of both.
  const first = classify("hello") + classify("你好");
  const pastes = Object.entries(PASTES).map(([name, piece]) => {
    // The length counts characters, not bytes: the Chinese paste also has about 2 ** 20 of them,
    // at three bytes each in UTF-8.
    const text = `Summarize: ${piece.repeat(MEGABYTE / piece.length)}.`;
    return {
      name: `1 MB of pasted text, ${name}, ms (goal: under 100)`,
      value: usually(() => classify(text)),
    };
  });
  return rounded(
    [
      { name: "compiling the word lists, once after the start, ms", value: first },
      { name: "a plain message, ms", value: usually(() => classify("What is the capital of France?")) },
      { name: "a task with its block for the engine, ms", value: usually(() => writeBlock("Fix this code")) },
      ...pastes,
    ],
    2,
  );
}
