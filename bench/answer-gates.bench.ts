/*
 * Times the check of a finished answer against the pages it was built from, and how long that
 * check keeps the event loop from other work. Synthetic pages and a ten-line ranking that the
 * first page bears out go into measure, which checks the same turn fifteen times and returns two
 * medians. The run then varies the size of the evidence, adds a link that no page holds, and tries
 * long repetitive texts in answer and page alike.
 */
import { checked, fetched, summaryOf } from "../src/main/evidence/evidence-fixture.ts";
import { type Figure, median, rounded } from "./figures.ts";

const ROUNDS = 15;
const RANKING = "What are the top 10 companies?";

const pages = (count: number, size: number) =>
  Array.from({ length: count }, (_, page) => {
    const line = (index: number) =>
      `Company ${index} earned ${10_000 + index} last year, and much more is said of it here. `.repeat(4) +
      `See https://site${page}.example/${index}\n`;
    // With a one-digit page number line(0) has 300 characters, so a size of 30,000 gives 100
    // lines; 100,000 gives 333.33, which Array.from cuts to 333.
    const text = Array.from({ length: size / line(0).length }, (_, index) => line(index)).join("");
    return fetched(`https://site${page}.example/`, text);
  });

const answer = Array.from(
  { length: 10 },
  (_, index) => `${index + 1}. Company ${index}: ${10_000 + index} (https://site0.example/${index})`,
).join("\n");

/** The time that a check takes, and the longest that everything else waits for it. */
async function measure(assistant: string, tools: ReturnType<typeof pages>) {
  const turn = { userText: RANKING, assistant, tools, evidenceSummary: summaryOf(tools) };
  const [times, pauses]: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round += 1) {
    const start = performance.now();
    // Starting from the round's start, the first gap includes the part of the check that runs
    // before it first yields.
    let [last, pause, isOver] = [start, 0, false];
    const note = () => {
      const now = performance.now();
      pause = Math.max(pause, now - last);
      last = now;
      if (!isOver) setImmediate(note);
    };
    setImmediate(note);
    await checked(turn);
    times.push(performance.now() - start);
    // Set before the last note, so that it plans no further one. That note counts the stretch
    // since the last immediate; without it, a check that never yields would show a pause of 0.
    isOver = true;
    note();
    pauses.push(pause);
  }
  return { time: median(times), pause: median(pauses) };
}

/** What the evidence gates add to an answer that needs no judge. */
export async function run(): Promise<Figure[]> {
  const hostile: Figure[] = [];
  for (const piece of ["a", "1", " ", "https://a.example/("]) {
    // repeat drops the fraction: the link piece has 19 characters, so it is repeated 5,263 times,
    // for 99,997 characters.
    const text = piece.repeat(100_000 / piece.length);
    const tools = [...pages(1, 30_000), fetched("https://a.example", text)];
    hostile.push({
      name: `100 KB of "${piece}" in answer and page, ms`,
      value: (await measure(`${answer}\n${text}.`, tools)).time,
    });
  }
  const withLink = await measure(`${answer}\nSee also https://site0.example/made-up`, pages(20, 100_000));
  return rounded(
    [
      {
        name: "a ranking from five pages of 30 KB, ms (goal: under 50)",
        value: (await measure(answer, pages(5, 30_000))).time,
      },
      { name: "the same from 2 MB of pages, ms", value: (await measure(answer, pages(20, 100_000))).time },
      { name: "the same with a link that no page holds, ms", value: withLink.time },
      { name: "longest pause in that, ms (goal: under 50)", value: withLink.pause },
      ...hostile,
    ],
    2,
  );
}
