/*
 * Streams a 50 KB answer and a 200 KB one in pieces of equal size and compares their cost to the
 * main process. Work that goes over the whole answer again at each piece would make the longer one
 * dearer per piece; linear work keeps the figures level. Each answer gets a new conversation, so
 * neither carries the other's history.
 */
import { type Figure, rounded } from "./figures.ts";
import { costOf } from "./process-figures.ts";
import { converse, createConversation, untilEngineRests, withWorkbench } from "./workbench.ts";

/** 50 bytes. */
const PIECE = "Fifty bytes of an answer, in the plainest words.\n\n";
/**
 * 1000 / 50 = 20, so 50 KB make 1,000 pieces and 200 KB make 4,000.
 */
const PIECES_PER_KB = 1000 / PIECE.length;

/** What an answer costs the main process, at two lengths: the last piece must cost what the first did. */
export function run(): Promise<Figure[]> {
  return withWorkbench(async (app, gateway) => {
    const answer = async (kilobytes: number) => {
      const sessionId = await createConversation(app);
      const pieces = kilobytes * PIECES_PER_KB;
      const text = PIECE.repeat(pieces);
      // Queued before `converse` sends the message that it answers.
      gateway.reply([{ text, pieces, everyMs: 5 }]);
      const { processorTime, written, result } = await costOf(app.process.pid, () =>
        converse(app, { [sessionId]: ["Write."] }),
      );
      if (result[0]?.answer.trim() !== text.trim()) throw new Error("The answer did not arrive whole.");
      // Both are rates, so the lengths can be compared: 4,000 pieces that took 800 ms give 200 ms
      // for 1,000.
      return { time: processorTime / (pieces / 1000), written: written / 1000 / kilobytes };
    };
    await untilEngineRests(app);
    // The first turn of a run loads and compiles what all later ones use.
    await answer(5);
    const short = await answer(50);
    const long = await answer(200);
    return rounded(
      [
        { name: "50 KB in 1,000 pieces: KB written for each KB of answer", value: short.written },
        { name: "200 KB in 4,000 pieces: KB written for each KB of answer", value: long.written },
        {
          name: "  times that of 50 KB (goal: about 1, which is linear)",
          value: long.written / short.written,
        },
        {
          name: "50 KB: main process for 1,000 pieces, ms of processor time (goal: at most 300)",
          value: short.time,
        },
        { name: "200 KB: the same (goal: at most 300)", value: long.time },
      ],
      2,
    );
  });
}
