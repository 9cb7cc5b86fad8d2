import { setTimeout as pause } from "node:timers/promises";
import { errorMessage, getLogger } from "../../base/index.ts";
import { mayReachOthers } from "../../evidence/index.ts";
import { inUserLanguage } from "../../preferences/index.ts";
import type { TurnCore, TurnState } from "../model/index.ts";
import { cancelTurnStart } from "../start/index.ts";
import { keepUserMessage } from "./lost-turns.ts";

const CLOSED = { code: "APPLICATION_CLOSED", text: "Stopped when Tovix closed" } as const;
const STEP_CUT_OFF = {
  code: "STEP_CUT_OFF",
  text: "Something was still running. It may have sent, ordered or paid for something already, so check before you try again.",
} as const;
/** The page leaves it out as soon as the steps say of each mail whether it went out. */
const MAIL_CUT_OFF = {
  code: "MAIL_CUT_OFF",
  text: "Not every mail is confirmed as sent, so check before you send one again.",
} as const;
/** Nobody needs to open the steps to learn that a mail has not left. */
const STEP_NOT_ALLOWED = {
  code: "STEP_NOT_ALLOWED",
  text: "What was still waiting was not done or sent.",
} as const;

/** Less than the life-cycle gives to one stop. */
const SETTLE_MS = 1500;
/** The part of it in which a turn that the engine is done with may complete. */
const FINISH_MS = 500;
const LOOK_EVERY_MS = 20;

const log = getLogger("turn-orchestrator");

/**
 * Ends every open turn as stopped, with what it has said so far. One that the engine is done with completes. Waiting
 * messages stay in the ledger and run after the next start.
 */
export async function stopTurnsForQuit(core: TurnCore): Promise<void> {
  core.isClosed = true;
  const states = [...core.states.values()];
  const done = new Set(states.filter((state) => isEngineDone(core, state)));
  for (const state of states) if (!done.has(state)) stopForQuit(core, state);
  let waited = await untilComplete([...done]);
  for (const state of done) stopForQuit(core, state);
  // The engine stores a half-said answer when it is stopped; an answer may be under its check, a rewind half done.
  const isSettling = ({ sessionId, finalizing, historyReservation }: TurnState) =>
    finalizing || historyReservation !== null || core.services.runnerPool.get(sessionId)?.isBusy();
  for (; waited < SETTLE_MS && states.some(isSettling); waited += LOOK_EVERY_MS) await pause(LOOK_EVERY_MS);
}

/** Such a turn completes in a moment, unless its work is not complete: then it goes on. */
export function isEngineDone(core: TurnCore, { sessionId, isEndReported }: TurnState): boolean {
  return isEndReported || core.services.runnerPool.get(sessionId)?.finishWithoutDelay() === true;
}

/** Gives these turns the time to complete, and says how much they took. */
export async function untilComplete(states: readonly TurnState[]): Promise<number> {
  const turnIds = states.map(({ turnId }) => turnId);
  const areOpen = () => states.some((state, index) => isOpen(state) && state.turnId === turnIds[index]);
  let waited = 0;
  for (; waited < FINISH_MS && areOpen(); waited += LOOK_EVERY_MS) await pause(LOOK_EVERY_MS);
  return waited;
}

const isOpen = ({ turnId, terminalEmitted, finalizing }: TurnState): boolean =>
  Boolean(turnId) && !terminalEmitted && !finalizing;

function stopForQuit(core: TurnCore, state: TurnState): void {
  state.withdrawals += 1;
  cancelTurnStart(core, state.sessionId);
  try {
    stopOpenTurn(core, state);
  } catch (error) {
    log.warn("turn not stopped for the quit: session=%s %s", state.sessionId, errorMessage(error));
  }
}

/** The calls that have done nothing yet: they wait for their card or, as a mail does before and after that, for a look at them. */
function waitingCalls({ services }: TurnCore, { turnId, tools, pendingPermissions }: TurnState) {
  const mails = [...tools.values()].filter(
    ({ name, input, status }) =>
      status === "running" && name === "mail_send_mail" && !services.mail.hasBegun(input, turnId ?? ""),
  );
  return new Set([
    ...[...pendingPermissions.values()].map(({ callId }) => callId),
    ...mails.map(({ id }) => id),
  ]);
}

/** What to say of calls that run and may have reached others by now. */
function notesOnCutOff({ tools, offlineCalls }: TurnState, waiting: ReadonlySet<string | undefined>) {
  const harmless = new Set([...offlineCalls, ...waiting]);
  const reaching = [...tools.values()].filter(
    (tool) => tool.status === "running" && !harmless.has(tool.id) && mayReachOthers(tool),
  );
  if (reaching.length === 0) return [];
  return [reaching.every(({ name }) => name === "mail_send_mail") ? MAIL_CUT_OFF : STEP_CUT_OFF];
}

function stopOpenTurn(core: TurnCore, state: TurnState): void {
  const { sessionId, admittedTurnInput } = state;
  if (state.finalizing) state.answerCheck.abort();
  if (!isOpen(state)) return;
  if (admittedTurnInput) keepUserMessage(core, admittedTurnInput);
  const waiting = waitingCalls(core, state);
  // Before the runner hears of it: its own report would end the turn as one that the user stopped.
  const told = [CLOSED, ...notesOnCutOff(state, waiting), ...(waiting.size > 0 ? [STEP_NOT_ALLOWED] : [])];
  const notes = told.map((note) => ({
    ...note,
    text: inUserLanguage(note.text, note),
  }));
  void core._finalize(sessionId, "turn.interrupted", {
    interrupted: true,
    assistant: [state.assistantText.trim(), ...notes.map(({ text }) => text)].filter(Boolean).join("\n\n"),
    errorCode: CLOSED.code,
    notes,
  });
  core.services.runnerPool.get(sessionId)?.interrupt();
  core.services.sessionManager.markCutOff(sessionId);
}
