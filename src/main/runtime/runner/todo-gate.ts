import { normalizeTodoStatus } from "../../../shared/turn/index.ts";
import { listOf } from "../../../shared/values/index.ts";
import { log } from "./background.ts";
import { continueTurn } from "./continuation.ts";
import type { RunningTurn } from "./running-turn.ts";
import {
  buildTodoContinuationPrompt,
  nativeTodoSnapshot,
  TODO_COMPLETION_GATE_MAX_ATTEMPTS,
  todoTitle,
} from "./todos.ts";
import type { Turn } from "./turn.ts";
import type { RunnerDonePayload } from "./types.ts";
import { isCleanEnd } from "./user-input-gate.ts";

/** Every change of the list gives the engine a fresh allowance of continuations. */
export function rememberLatestTodos(turn: Turn, todos: unknown): void {
  turn.latestTodos = listOf(todos);
  const signature = JSON.stringify(
    turn.latestTodos.map((todo, position) => [
      todoTitle(todo, position),
      normalizeTodoStatus((todo as { readonly status?: unknown } | null)?.status),
    ]),
  );
  if (signature === turn.latestTodosSignature) return;
  turn.latestTodosSignature = signature;
  turn.todoCompletionGateAttempts = 0;
}

/**
 * Sends the engine on while its own to-do list has open items, three times at most. A forgotten tick does not make an
 * answer worse: the turn ends then as it would have without the list.
 */
export function continueUnfinishedTodosBeforeCompletion(
  run: RunningTurn,
  payload: RunnerDonePayload,
): boolean {
  const { turn } = run;
  if (!isCleanEnd(payload) || !run.engine.view || turn.awaitsUser) return false;
  if (process.env.TOVIX_DISABLE_TODO_COMPLETION_GATE === "1") return false;
  const snapshot = nativeTodoSnapshot(turn.latestTodos);
  if (snapshot.unfinished.length === 0) return false;

  if (turn.todoCompletionGateAttempts >= TODO_COMPLETION_GATE_MAX_ATTEMPTS) {
    log.warn("unfinished todo completion gate reached max attempts", {
      sessionId: run.sessionId,
      unfinished: snapshot.unfinished.length,
      total: snapshot.total,
      attempts: turn.todoCompletionGateAttempts,
    });
    const output = (payload.output || turn.collectedOutput).trim();
    if (output) return false;
    run.settle({ ...payload, stalled: true, output });
    return true;
  }
  turn.todoCompletionGateAttempts += 1;
  const prompt = buildTodoContinuationPrompt(snapshot, turn.todoCompletionGateAttempts);
  continueTurn(run, prompt, "unfinished todo continuation failed: %s", () => run.settle(payload));
  return true;
}
