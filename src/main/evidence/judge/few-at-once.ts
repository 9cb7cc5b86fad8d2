import type { JudgeGateway } from "./semantic-judge.ts";

type Ask = JudgeGateway["ask"];

const MOST_AT_ONCE = 3;

interface Line {
  atWork: number;
  /** Each goes on when its turn has come, or ends with the answer that nobody need wait for any more. */
  waiting: ((late?: Awaited<ReturnType<Ask>>) => void)[];
}

/**
 * A model on the user's own computer answers one question after another, and those of a dozen cards would all run out of time together. So
 * the time of each counts from when it is sent, and leaves room for those that were sent with it.
 */
export function fewAtOnce(ask: Ask): Ask {
  const lines = new Map<string, Line>();
  return async (sessionId, question) => {
    const line = lines.get(sessionId) ?? { atWork: 0, waiting: [] };
    lines.set(sessionId, line);
    if (line.atWork < MOST_AT_ONCE) line.atWork += 1;
    else {
      const late = await new Promise<Parameters<Line["waiting"][number]>[0]>((go) => line.waiting.push(go));
      if (late) return late;
    }
    try {
      const answer = await ask(sessionId, { ...question, timeoutMs: question.timeoutMs * MOST_AT_ONCE });
      // The others would wait in vain, one after another.
      if (!answer.ok && answer.timedOut) for (const end of line.waiting.splice(0)) end(answer);
      return answer;
    } finally {
      const next = line.waiting.shift();
      if (next) next();
      else line.atWork -= 1;
      if (line.atWork === 0) lines.delete(sessionId);
    }
  };
}
