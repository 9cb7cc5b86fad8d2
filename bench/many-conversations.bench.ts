/*
 * Lets twenty conversations answer at the same time and checks both the cost and that no answer
 * goes astray. Each message carries a unique mark, and the gateway answers with that mark
 * repeated, so an answer shows which message it belongs to. The long answers run twice, once with
 * the page's waits watched and once without, for a cost free of the watch's requests. The queued
 * messages then run watched, and the faults of the three runs are added up.
 */
import type { RunningApplication } from "../test/bench/application.ts";
import type { ModelRequest, ScriptedGateway } from "../test/bench/gateway.ts";
import { type Figure, rounded } from "./figures.ts";
import { longestWaitDuring } from "./main-loop.ts";
import { costOf } from "./process-figures.ts";
import { converse, createConversation, untilEngineRests, withWorkbench } from "./workbench.ts";

const CONVERSATIONS = 20;

interface Load {
  readonly messagesEach: number;
  readonly pieces: number;
}

const LONG_ANSWERS: Load = { messagesEach: 1, pieces: 600 };
/**
 * 20 conversations with 5 messages each make the 100 messages of the figures.
 */
const QUEUED_MESSAGES: Load = { messagesEach: 5, pieces: 100 };

/** Twenty conversations of one workspace answer at once: first long answers, then five short ones in a row. */
export function run(): Promise<Figure[]> {
  return withWorkbench(async (app, gateway) => {
    const ids: string[] = [];
    for (let count = 0; count < CONVERSATIONS; count += 1) ids.push(await createConversation(app));
    await untilEngineRests(app);
    const watch = <Result>(work: () => Promise<Result>) => longestWaitDuring(app.page, work);
    const first = await watch(() => answerAll(app, gateway, ids, LONG_ANSWERS));
    // Not watched: the watch's own requests would count as the cost of the pieces.
    const long = await answerAll(app, gateway, ids, LONG_ANSWERS);
    const queued = await watch(() => answerAll(app, gateway, ids, QUEUED_MESSAGES));
    const runs = [first.result, long, queued.result];
    const total = (fault: "wrong" | "astray") => runs.reduce((sum, one) => sum + one[fault], 0);
    // The long run streams 20 × 600 = 12,000 pieces, so its processor time is divided by 12.
    return rounded([
      {
        name: "20 answers of 600 pieces: main process for 1,000 pieces, ms of processor time (goal: at most 300)",
        value: long.processorTime / ((CONVERSATIONS * LONG_ANSWERS.pieces) / 1000),
      },
      { name: "  written by the main process, MB", value: long.written / 1e6 },
      { name: "  longest wait of the page, from the sends on, ms (goal: under 50)", value: first.longest },
      { name: "100 messages queued in 20 conversations, ms", value: queued.result.took },
      { name: "  longest wait of the page, from the sends on, ms (goal: under 50)", value: queued.longest },
      { name: "answers that are not their own message's, whole (goal: 0)", value: total("wrong") },
      {
        name: "messages that reached the model twice or never (goal: 0)",
        value: total("astray"),
      },
    ]);
  });
}

async function answerAll(
  app: RunningApplication,
  gateway: ScriptedGateway,
  ids: readonly string[],
  { messagesEach, pieces }: Load,
) {
  // Serves twice: it marks where this run's turns begin, and it keeps the marks of successive runs
  // apart. After 20 turns the first mark is `mark-20-0-0`.
  const earlier = gateway.turns().length;
  const marksOf = (_: string, conversation: number) =>
    Array.from({ length: messagesEach }, (_, message) => `mark-${earlier}-${conversation}-${message}`);
  // Takes the last mark, in case the text holds earlier ones too. A request without any gets
  // "none", an answer that no conversation expects.
  const markOf = ({ userText }: ModelRequest) => userText.match(/mark(?:-\d+){3}/g)?.at(-1) ?? "none";
  const answerTo = (mark: string) => `${mark} `.repeat(pieces);
  const messages = Object.fromEntries(ids.map((id, index) => [id, marksOf(id, index)]));
  const marks = Object.values(messages).flat();
  const script = (request: ModelRequest) => [{ text: answerTo(markOf(request)), pieces, everyMs: 20 }];
  // The same function is queued once for each message. The text is worked out from the request
  // that arrives, so the order in which the conversations reach the gateway does not matter.
  gateway.reply(...marks.map(() => script));

  const started = performance.now();
  const { result, ...cost } = await costOf(app.process.pid, () => converse(app, messages));
  const asked = gateway.turns().slice(earlier).map(markOf);
  // Any mark of the same conversation will do, but the text must be complete; a cut or mixed
  // answer counts as wrong.
  const isOwn = ({ sessionId, answer }: { sessionId: string; answer: string }) =>
    messages[sessionId]?.some((mark) => answer.trim() === answerTo(mark).trim());
  // If marks a, b and c were asked for as a, a, c, then `astray` is 2: a came twice and b never.
  return {
    ...cost,
    took: performance.now() - started,
    wrong: result.filter((end) => !isOwn(end)).length,
    astray: marks.filter((mark) => asked.filter((one) => one === mark).length !== 1).length,
  };
}
